import { Listeners } from '@/base/listeners'
import type { LateMessage, ReadCursorRow } from '../schema'
import { rowOrderKey } from '../db/row-rules'
import type { ChatTables } from '../db/tables'

/** Begins a cursor's message id if the user has read on this device. */
export const READ_ON_SCREEN = 'viewport-'

/** Whether the user has read on this device last, and not on another one. */
export const isReadOnScreen = (cursor: Pick<ReadCursorRow, 'lastReadMsgId'> | undefined): boolean =>
  cursor?.lastReadMsgId.startsWith(READ_ON_SCREEN) ?? false

export const readCursorId = (chatId: string, avatarDid: string): string => `${chatId}:${avatarDid}`

export const getReadCursor = (
  db: ChatTables,
  chatId: string,
  avatarDid: string,
): Promise<ReadCursorRow | undefined> => db.readCursors.get(readCursorId(chatId, avatarDid))

/**
 * Moves the read cursor forward to an order key. Returns false if it is already at or past it. Of the
 * messages that have come late, those in `lateRead` then count as read. By default, all do.
 */
export const advanceReadCursor = (
  db: ChatTables,
  chatId: string,
  avatarDid: string,
  lastReadTs: number,
  lastReadMsgId: string,
  lateRead?: readonly string[],
): Promise<boolean> =>
  db.transaction('rw', db.readCursors, async () => {
    const stored = await getReadCursor(db, chatId, avatarDid)
    if (!(lastReadTs > (stored?.lastReadTs ?? -Infinity))) return false
    const late = lateRead && stored?.late?.filter(({ id }) => !lateRead.includes(id))
    const readHere = isReadOnScreen(stored) ? stored : stored?.readHere
    await db.readCursors.put({
      id: readCursorId(chatId, avatarDid),
      chatId,
      avatarDid,
      lastReadTs,
      lastReadMsgId,
      updatedAt: Date.now(),
      ...(late?.length && { late }),
      ...(readHere && !isReadOnScreen({ lastReadMsgId }) && { readHere }),
    })
    return true
  })

/** With more late messages than this, the others count as read, so that the cursor stays small. */
export const MAX_LATE = 1000

/**
 * Keeps messages unread that arrived after later ones had been read, because their sender was offline.
 * Returns false if the cursor is not past any of them.
 */
export const addLateMessages = (
  db: ChatTables,
  chatId: string,
  avatarDid: string,
  messages: readonly LateMessage[],
): Promise<boolean> =>
  db.transaction('rw', db.readCursors, async () => {
    const cursor = await getReadCursor(db, chatId, avatarDid)
    const added = messages.filter(({ pos }) => cursor && pos <= cursor.lastReadTs)
    if (!cursor || !added.length) return false
    const known = cursor.late ?? []
    const late = [...new Map([...known, ...added].map((each) => [each.id, each])).values()]
    if (late.length > known.length)
      await db.readCursors.put({ ...cursor, late: late.slice(0, MAX_LATE) })
    return true
  })

/** Returns those of a chat's stored messages that the user has not read on this device. */
export async function notReadHere(
  db: ChatTables,
  { chatId, readHere }: ReadCursorRow,
  ids: readonly string[],
): Promise<LateMessage[]> {
  const [messages, events] = await Promise.all([
    db.messagesView.bulkGet([...ids]),
    db.rawEvents.bulkGet([...ids]),
  ])
  const { lastReadTs = 0, updatedAt = 0, late = [] } = readHere ?? {}
  return messages.flatMap((message, at) => {
    if (message?.chatId !== chatId) return []
    const { id } = message
    const pos = rowOrderKey(message)
    const cameLater = Number(events[at]?.syncedAt) > updatedAt
    return pos > lastReadTs || cameLater || late.some((each) => each.id === id) ? { id, pos } : []
  })
}

/** Stops counting messages as late. If they were kept, the others could not all be seen. */
export const removeLateMessages = (
  db: ChatTables,
  chatId: string,
  avatarDid: string,
  ids: readonly string[],
): Promise<number> =>
  db.readCursors
    .where(':id')
    .equals(readCursorId(chatId, avatarDid))
    .modify((cursor) => {
      const late = cursor.late?.filter(({ id }) => !ids.includes(id))
      if (late?.length) cursor.late = late
      else delete cursor.late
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
