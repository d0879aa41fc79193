import { logError } from '@/base/errors'
import type { ChatDatabase } from '@/storage/database'
import { watchTable } from '@/storage/db/watch-table'
import type { MessageCache } from './message-cache'
import type { RenderedChats } from './rendered-chats'

interface ClosedChatsDeps {
  db: Pick<ChatDatabase, 'isOpen' | 'messagesView'>
  state: { messageListRegistry: MessageCache; renderedChats: RenderedChats }
}

/**
 * Takes edits and deletions into the lists of closed chats. A chat that is opened again first shows its old list,
 * until its window has been read, and the user would see the old or deleted text for a moment. Returns an
 * unsubscribe function.
 */
export function updateClosedChats({ db, state }: ClosedChatsDeps): () => void {
  const { messageListRegistry: lists, renderedChats } = state
  const isKept = (id: string): boolean => {
    const row = lists.findMessage(id)
    return row !== undefined && !renderedChats.isRendered(row.chatId)
  }
  async function update(changed: readonly string[]): Promise<void> {
    const kept = changed.filter(isKept)
    if (!kept.length || !db.isOpen()) return
    for (const stored of await db.messagesView.bulkGet(kept)) {
      // The chat may have been opened meanwhile, and its window decides what is shown there.
      if (!stored || !isKept(stored.id)) continue
      if (stored.isDeleted) lists.get(stored.chatId)?.remove([stored.id])
      else if (stored.isEdited) lists.get(stored.chatId)?.merge([stored])
    }
  }
  return watchTable('messagesView', (changed = []) => {
    update(changed).catch(logError('[ChatService] The list of a closed chat was not updated:'))
  })
}
