import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { orderKeyOf } from '@/storage/messages/order'
import { latestOrderKey } from '@/storage/messages/relay-clock'
import { isPersonBlocked } from '@/stores/blocked-list'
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
  /** Whether a message is unread because it has come late. */
  isLate: (messageId: string) => boolean
}

/** Returns the index of the row that "Jump to unread" leads to, or -1. */
export function unreadTargetIndex(rows: readonly MessageRow[], input: UnreadTargetInput): number {
  const { ownIds, dividerIndex, readMark, isLate } = input
  const isAfterMark = (row: MessageRow | undefined): boolean =>
    row !== undefined && orderKeyOf(row) > readMark && orderKeyOf(row) <= latestOrderKey(row.chatId)
  const unread = rows.findIndex(
    (row) => takesReceipt(row, ownIds) && (isLate(row.id) || isAfterMark(row)),
  )
  // The divider stays where it was when the chat was opened, while the user reads on.
  const isDividerFirst = dividerIndex <= unread && isAfterMark(rows[dividerIndex])
  return unread < 0 || isDividerFirst ? dividerIndex : unread
}
