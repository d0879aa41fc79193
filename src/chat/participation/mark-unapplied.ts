import type { StreamType } from '@/protocol/types'
import type { ChatContext } from '../chat-context'

/** Makes the next sweep of the chat's log apply its events again, or those of one stream. */
export async function markUnapplied(
  { db }: Pick<ChatContext, 'db'>,
  chatId: string,
  streamType?: StreamType,
): Promise<number> {
  const log = streamType
    ? db.rawEvents.where('[chatId+streamType]').equals([chatId, streamType])
    : db.rawEvents.where({ chatId })
  // Applying one of our own unsent messages again would mark it as sent, and it would never leave.
  const unsent = new Set(await db.messagesView.where({ sending: 1 }).primaryKeys())
  const ids = (await log.primaryKeys()).filter((id) => !unsent.has(id))
  await db.rawEvents.bulkUpdate(ids.map((key) => ({ key, changes: { materialized: false } })))
  return ids.length
}
