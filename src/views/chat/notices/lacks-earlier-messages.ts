import type { ChatRow } from '@/client/contract/types'
import { sentAtOf } from '@/storage/messages/order'
import type { LoadedMessages } from '@/stores/chat/loaded-messages'
import { hasContentMessages } from '@/stores/knocks/knock-notes'

/** Whether messages from before the chat was restored on this device have still to arrive. */
export function lacksEarlierMessages(
  { restoredAt = 0, activeUntil = 0 }: Pick<ChatRow, 'restoredAt' | 'activeUntil'>,
  { items, bounds }: LoadedMessages,
): boolean {
  const earlier = items.filter(({ createdAt }) => createdAt.getTime() < restoredAt)
  if (!bounds?.olderBeyond && !hasContentMessages(earlier)) return true
  if (!earlier.length || bounds?.newerBeyond) return false
  // A member who was away when the latest were written sends only the older ones.
  return earlier.every((row) => sentAtOf(row).getTime() < activeUntil)
}
