import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { orderKeyOf } from '@/storage/messages/order'
import { isPersonBlocked } from '../../people/blocked-list'
import { messageKindOf } from './message-kinds'
import type { OwnIds } from './timeline-slots'

/**
 * Whether we send a read receipt for a row: it is somebody else's message, and not deleted. Those of
 * blocked people are blurred, so the user has not read them.
 */
export const takesReceipt = (row: MessageRow, ownIds: OwnIds): boolean =>
  !ownIds.has(row.senderAvatarId) &&
  !isPersonBlocked(row.senderAvatarId) &&
  !row.isDeleted &&
  !row.undecrypted &&
  messageKindOf(row.type) === 'chat'

export interface UnreadTargetInput {
  ownIds: OwnIds
  /** The index of the row below the "New messages" divider, or -1. */
  dividerIndex: number
  /** The order key up to which the chat is read, except for messages that have come late. */
  readMark: number
  /** Whether a message waits for our read receipt or, in a chat without receipts, has come late. */
  lacksReceipt: (messageId: string) => boolean
}

/** Returns the index of the row that "Jump to unread" leads to, or -1. */
export function unreadTargetIndex(rows: readonly MessageRow[], input: UnreadTargetInput): number {
  const { ownIds, dividerIndex, readMark, lacksReceipt } = input
  const isSeen = (row: MessageRow) => takesReceipt(row, ownIds) && !lacksReceipt(row.id)
  const [firstSeen, lastSeen] = [rows.findIndex(isSeen), rows.findLastIndex(isSeen)]
  // A message written offline comes late, and takes its place among those that have been read since.
  const isAmongSeen = (at: number) => firstSeen >= 0 && firstSeen < at && at < lastSeen
  const missed = rows.findIndex(
    (row, at) =>
      (orderKeyOf(row) > readMark || isAmongSeen(at)) &&
      takesReceipt(row, ownIds) &&
      lacksReceipt(row.id),
  )
  return dividerIndex >= 0 && (missed < 0 || dividerIndex <= missed) ? dividerIndex : missed
}
