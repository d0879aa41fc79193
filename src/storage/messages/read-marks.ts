import type { ReadCursorRow } from '../schema'
import type { ChatTables } from '../db/tables'

export const readCursorId = (chatId: string, avatarDid: string): string => `${chatId}:${avatarDid}`

export const getReadCursor = (
  db: ChatTables,
  chatId: string,
  avatarDid: string,
): Promise<ReadCursorRow | undefined> => db.readCursors.get(readCursorId(chatId, avatarDid))

/** Moves the read mark forward to an order key; false when it stands there or further already. */
export const advanceReadCursor = (
  db: ChatTables,
  chatId: string,
  avatarDid: string,
  lastReadTs: number,
  lastReadMsgId: string,
): Promise<boolean> =>
  db.transaction('rw', db.readCursors, async () => {
    const stored = await getReadCursor(db, chatId, avatarDid)
    if (!(lastReadTs > (stored?.lastReadTs ?? -Infinity))) return false
    await db.readCursors.put({
      id: readCursorId(chatId, avatarDid),
      chatId,
      avatarDid,
      lastReadTs,
      lastReadMsgId,
      updatedAt: Date.now(),
    })
    return true
  })

// Who must count again

type RecountListener = (chatIds: string[]) => void

const recountListeners = new Set<RecountListener>()

/** Calls the listener with the chats whose messages were deleted. */
export function onChatsNeedRecount(listener: RecountListener): () => void {
  recountListeners.add(listener)
  return () => void recountListeners.delete(listener)
}

/** Call it after the commit. */
export function tellRecount(chatIds: string[]): void {
  if (!chatIds.length) return
  for (const listener of recountListeners) {
    try {
      listener(chatIds)
    } catch (error) {
      console.error('[Database] A recount listener failed:', error)
    }
  }
}
