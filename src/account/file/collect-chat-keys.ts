import { type ChatKeyPair, exportCurrentRows } from '@/keys/epochs/chat-key-records'
import type { ChatDatabase } from '@/storage/database'
import { chatIsLeft } from '@/storage/log/events'
import type { ChatKeyRow, ChatRow } from '@/storage/schema'

export interface CollectedChat extends ChatKeyPair<string> {
  chat: ChatRow
}

export interface CollectOptions {
  includeLeft?: boolean
  /** Called with each chat whose keys are stored but cannot be read. */
  onUnexportable?: (chatId: string, error: unknown) => void
}

/**
 * Exports the current keys of all chats for the user's own use. Chats without a current pair are
 * left out. All rows are read at once, because a read for each chat is slow on a large account.
 */
export async function collectChatKeys(
  db: Pick<ChatDatabase, 'chats' | 'chatKeys'>,
  { includeLeft = false, onUnexportable }: CollectOptions = {},
): Promise<{ exported: CollectedChat[]; unexportable: string[] }> {
  const [chats, keys] = await Promise.all([db.chats.toArray(), db.chatKeys.toArray()])
  const keysOf = new Map<string, ChatKeyRow[]>()
  for (const key of keys) {
    const known = keysOf.get(key.chatId)
    if (known) known.push(key)
    else keysOf.set(key.chatId, [key])
  }

  const exported: CollectedChat[] = []
  const unexportable: string[] = []
  for (const chat of chats) {
    if (!includeLeft && chatIsLeft(chat)) continue
    try {
      const pair = exportCurrentRows(keysOf.get(chat.id) ?? [])
      if (pair) exported.push({ chat, ...pair })
    } catch (error) {
      unexportable.push(chat.id)
      onUnexportable?.(chat.id, error)
    }
  }
  return { exported, unexportable }
}
