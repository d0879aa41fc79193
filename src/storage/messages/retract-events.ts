import type { ChatTables } from '../db/tables'
import { previewTables, refreshChatPreview } from './chat-preview'
import { emitChatsNeedRecount } from './read-cursors'

/** Applied events of one chat, and the rows that were built from them. */
export interface Retraction {
  eventIds: string[]
  messageIds: string[]
  reactionIds: string[]
}

/**
 * Deletes the rows and marks the events as pending, so that the next sweep judges them again.
 * `writeSeats` runs in the same transaction.
 */
export async function retractEvents(
  db: ChatTables,
  chatId: string,
  { eventIds, messageIds, reactionIds }: Retraction,
  writeSeats = async (): Promise<void> => {},
): Promise<void> {
  const isInChat = (row: { chatId: string }) => row.chatId === chatId
  await db.transaction('rw', [db.rawEvents, db.reactionsView, ...previewTables(db)], async () => {
    await db.rawEvents
      .where(':id')
      .anyOf(eventIds)
      .modify((event) => {
        event.materialized = false
        delete event.parked
      })
    await db.messagesView.where(':id').anyOf(messageIds).filter(isInChat).delete()
    await db.reactionsView.where(':id').anyOf(reactionIds).filter(isInChat).delete()
    await db.chats.update(chatId, { unreadStaleAt: Date.now() })
    await writeSeats()
  })
  await refreshChatPreview(db, chatId)
  emitChatsNeedRecount([chatId])
}
