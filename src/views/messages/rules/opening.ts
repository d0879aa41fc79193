import type { MessageRow } from '@/chat/lists/list'
import { orderKeyOf } from '@/storage/messages/order'
import type { OwnIds } from './rows'

// How far a chat is read is told by order keys, in microseconds; 0 is not known.

export interface OpeningFacts {
  /** How many rows there are. */
  messages: number
  /** The first unread row, or -1. */
  dividerIndex: number
  /** Nothing while the chat list does not tell. */
  expectedUnread: number | undefined
  /** It is known how far the chat is read. */
  snapshotTaken: boolean
  /** Milliseconds, as is the limit. */
  waited: number
  limit: number
}

/** Whether a chat can be opened: at its first unread row, or at the newest one. */
export function openingVerdict(facts: OpeningFacts): 'wait' | 'place' | 'bottom' {
  const { messages, dividerIndex, expectedUnread, snapshotTaken, waited, limit } = facts
  const canWait = waited < limit
  if (canWait && (!snapshotTaken || !messages)) return 'wait'
  if (messages && dividerIndex >= 0) return 'place'
  return canWait && expectedUnread !== 0 ? 'wait' : 'bottom'
}

/** Where the line above new messages stands, or -1. */
export const unreadDividerIndex = (
  rows: readonly MessageRow[],
  snapshot: number,
  ownIds: OwnIds,
): number => (snapshot ? firstUnreadIndex(rows, snapshot, ownIds) : -1)

const firstUnreadIndex = (rows: readonly MessageRow[], mark: number, ownIds: OwnIds): number =>
  rows.findIndex((row) => !ownIds.has(row.senderAvatarId) && orderKeyOf(row) > mark)

/** The read position after which so many rows of others follow. */
export function openSnapshotFromUnread(
  rows: readonly MessageRow[],
  unreadCount: number,
  ownIds: OwnIds,
): number | undefined {
  if (!(unreadCount > 0)) return undefined
  const [first] = rows.filter((row) => !ownIds.has(row.senderAvatarId)).slice(-unreadCount)
  return first && Math.max(1, orderKeyOf(first) - 1)
}

/** Whether something unread lies above the first row in view; -1 when no row is. */
export function unreadAboveView(
  rows: readonly MessageRow[],
  readMark: number,
  topRowIndex: number,
  ownIds: OwnIds,
): boolean {
  const unread = firstUnreadIndex(rows, readMark, ownIds)
  return unread >= 0 && (topRowIndex < 0 || unread < topRowIndex)
}
