import { Listeners } from '@/base/listeners'
import type { LateMessage, ReadCursorRow } from '../schema'
import type { ChatTables } from '../db/tables'

/** Begins a cursor's message id if the user has read on this device. */
export const READ_ON_SCREEN = 'viewport-'

export const readCursorId = (chatId: string, avatarDid: string): string => `${chatId}:${avatarDid}`

export const getReadCursor = (
  db: ChatTables,
  chatId: string,
  avatarDid: string,
): Promise<ReadCursorRow | undefined> => db.readCursors.get(readCursorId(chatId, avatarDid))

/** Moves the read cursor forward to an order key. Returns false if it is already at or past it. */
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

/** With more late messages than this, the others count as read. */
const MAX_LATE = 100

/**
 * Keeps a message unread that arrived after later ones had been read, because its sender was offline.
 * Returns false if the cursor is not past it.
 */
export const addLateMessage = (
  db: ChatTables,
  chatId: string,
  avatarDid: string,
  message: LateMessage,
): Promise<boolean> =>
  db.transaction('rw', db.readCursors, async () => {
    const cursor = await getReadCursor(db, chatId, avatarDid)
    const late = cursor?.late ?? []
    if (!cursor || message.pos > cursor.lastReadTs || late.length >= MAX_LATE) return false
    if (late.every(({ id }) => id !== message.id))
      await db.readCursors.put({ ...cursor, late: [...late, message] })
    return true
  })

// Notifications that unread counts are stale

type RecountListener = (chatIds: string[]) => void

const recountListeners = new Listeners<[chatIds: string[]]>('[Database] A recount listener failed:')

/** Calls the listener with the chats whose unread count is stale, for example after deletions. */
export function onChatsNeedRecount(listener: RecountListener): () => void {
  return recountListeners.add(listener)
}

/** Notifies the `onChatsNeedRecount` listeners. Call it after the transaction has committed. */
export function emitChatsNeedRecount(chatIds: string[]): void {
  if (!chatIds.length) return
  recountListeners.emit(chatIds)
}
