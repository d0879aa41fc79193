import type { ReceiptStatus } from '@/chat/signals/caches'

export type Reader = ReceiptStatus['readers'][number]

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
