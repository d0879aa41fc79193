import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { orderKeyOf } from '@/storage/messages/order'
import { latestOrderKey } from '@/storage/messages/relay-clock'
import { isPersonBlocked } from '@/stores/blocked-list'
import { messageKindOf } from './message-kinds'
import type { OwnIds } from './timeline-slots'

// Read positions in this file are order keys, in microseconds. 0 means unknown.

export interface OpeningVerdictInput {
  /** The number of loaded rows. */
  messages: number
  /** The index of the first unread row, or -1. */
  dividerIndex: number
  /** The unread count from the chat list. Undefined until it is known. */
  expectedUnread: number | undefined
  /** Whether the chat's read position is known. */
  snapshotTaken: boolean
  /** Time waited so far. In milliseconds, like `limit`. */
  waited: number
  limit: number
}

/**
 * Decides where a chat opens: at its first unread row ("place"), at the newest ("bottom"), or not
 * yet ("wait").
 */
export function openingVerdict(facts: OpeningVerdictInput): 'wait' | 'place' | 'bottom' {
  const { messages, dividerIndex, expectedUnread, snapshotTaken, waited, limit } = facts
  const canWait = waited < limit
  if (canWait && (!snapshotTaken || !messages)) return 'wait'
  if (messages && dividerIndex >= 0) return 'place'
  return canWait && expectedUnread !== 0 ? 'wait' : 'bottom'
}

/**
 * Returns the index of the row below the "New messages" divider, or -1. `hasLeft` tells that the user has
 * left the chat. What the members encrypt only for each other from then on is not announced as new.
 */
export const unreadDividerIndex = (
  rows: readonly MessageRow[],
  snapshot: number,
  ownIds: OwnIds,
  hasLeft = false,
): number => (snapshot ? firstUnreadIndex(rows, snapshot, ownIds, hasLeft) : -1)

/** Skips future-dated messages: no read position can reach them, so they would always look new. */
const firstUnreadIndex = (
  rows: readonly MessageRow[],
  mark: number,
  ownIds: OwnIds,
  hasLeft = false,
): number =>
  rows.findIndex((row) => {
    if (!isMessageOfOthers(row, ownIds) || (hasLeft && row.undecrypted)) return false
    const key = row.unreadKey ?? orderKeyOf(row)
    return key > mark && key <= latestOrderKey(row.chatId)
  })

/**
 * False for what never counts as unread: system lines, such as "Anna joined the chat", what blocked people
 * write, and calls that the user was in or has declined, although the last to leave sends their end.
 */
const isMessageOfOthers = ({ senderAvatarId, type, call }: MessageRow, ownIds: OwnIds): boolean =>
  !ownIds.has(senderAvatarId) &&
  !isPersonBlocked(senderAvatarId) &&
  messageKindOf(type) === 'chat' &&
  ![...(call?.participants ?? []), ...(call?.rejectedBy ?? [])].some((did) => ownIds.has(did))

/**
 * Derives a read position from an unread count: just before the last `unreadCount` messages from
 * others.
 */
export function openSnapshotFromUnread(
  rows: readonly MessageRow[],
  unreadCount: number,
  ownIds: OwnIds,
): number | undefined {
  if (!(unreadCount > 0)) return undefined
  const [first] = rows.filter((row) => isMessageOfOthers(row, ownIds)).slice(-unreadCount)
  return first && Math.max(1, orderKeyOf(first) - 1)
}

/**
 * Whether there is an unread message above the first visible row. `topRowIndex` is -1 if no row is
 * visible.
 */
export function unreadAboveView(
  rows: readonly MessageRow[],
  readMark: number,
  topRowIndex: number,
  ownIds: OwnIds,
): boolean {
  const unread = firstUnreadIndex(rows, readMark, ownIds)
  return unread >= 0 && (topRowIndex < 0 || unread < topRowIndex)
}
