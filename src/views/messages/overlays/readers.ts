import type { ReceiptStatus } from '@/chat/signals/caches'
import type { ChatRow } from '@/client/contract/types'

export type Reader = ReceiptStatus['readers'][number]

/**
 * Whether the user learns who has read a message. In an end-to-end encrypted chat, receipts are encrypted for
 * the message's author only, so the readers of other messages would be the user alone.
 */
export const knowsReaders = (chat: ChatRow | undefined, isOwn: boolean): boolean =>
  isOwn || chat?.encryptionMode !== 'enhanced'

/** Returns the most recent readers of a message, and the number of those left out. */
export function orderReaders(
  readers: readonly Reader[],
  limit = 7,
): { shown: Reader[]; rest: number } {
  const shown = readers
    .toSorted((a, b) => Number(b.readAt) - Number(a.readAt) || a.name.localeCompare(b.name))
    .slice(0, limit)
  return { shown, rest: readers.length - shown.length }
}
