/**
 * The fields of a message or event that determine its position in a chat. Times are microseconds.
 */
export interface OrderFields {
  id: string
  type?: string | undefined
  /** Send time according to the sender's clock. */
  ts?: number | undefined
  createdAt?: Date | undefined
  /** How far the sender's clock was ahead of the relay's. */
  clockOffset?: number | undefined
  orderKey?: number | undefined
  replyToId?: string | undefined
}

export interface SentAtFields {
  /** Send time according to the sender's clock. */
  createdAt: Date
  clockOffset?: number | undefined
  orderKey?: number | undefined
}

export const applyClockOffset = (ts: number, offset: number | undefined): number =>
  Number.isFinite(offset) ? ts - offset! : ts

/**
 * Returns the key that chat history is sorted by: the send time (µs), corrected to the relay's
 * clock.
 */
export function orderKeyOf(row: Omit<OrderFields, 'id'>): number {
  if (typeof row.orderKey === 'number') return row.orderKey
  if (row.type === 'genesis') return 0
  const sent = typeof row.ts === 'number' ? row.ts : Number(row.createdAt?.getTime()) * 1000
  return applyClockOffset(sent, row.clockOffset)
}

/**
 * Returns the time to show for a message: when it was sent, even if its sender's clock is wrong, or when it took
 * effect.
 */
export function sentAtOf({ createdAt, clockOffset, orderKey }: SentAtFields): Date {
  if (orderKey !== undefined) return new Date(orderKey / 1000)
  if (!clockOffset) return createdAt
  return new Date(applyClockOffset(Number(createdAt) * 1000, clockOffset) / 1000)
}

export function compareByOrderKey(a: OrderFields, b: OrderFields): number {
  return orderKeyOf(a) - orderKeyOf(b) || (a.id < b.id ? -1 : Number(a.id > b.id))
}

/** Sorts in place. Returns true if a reply had to be moved after the message it replies to. */
export function sortByOrderKey(list: OrderFields[]): boolean {
  return placeRepliesAfterTargets(list.sort(compareByOrderKey))
}

/**
 * Moves each reply that precedes its target to just after it, in a list already sorted by order
 * key. Returns whether anything moved.
 */
export function placeRepliesAfterTargets<T extends OrderFields>(list: T[]): boolean {
  let { placed, stuck } = placeReplies(list)
  // Messages that answer each other in a circle keep their own places. At the end of the list, they
  // would stay below everything that is written later.
  if (stuck.size) placed = placeReplies(list, stuck).placed
  if (placed.every((row, index) => row === list[index])) return false
  for (const [index, row] of placed.entries()) list[index] = row
  return true
}

/** Returns the rows in their new order, and those whose targets never came. */
function placeReplies<T extends OrderFields>(list: readonly T[], circular?: ReadonlySet<T>) {
  const ahead = new Set(list.map((row) => row.id))
  const waiting = new Map<string, T[]>()
  const placed: T[] = []

  for (const next of list) {
    const target = circular?.has(next) ? undefined : next.replyToId
    if (target !== undefined && ahead.has(target)) {
      const others = waiting.get(target)
      if (others) others.push(next)
      else waiting.set(target, [next])
      continue
    }
    const stack = [next]
    for (let row = stack.pop(); row; row = stack.pop()) {
      placed.push(row)
      ahead.delete(row.id)
      const replies = waiting.get(row.id) ?? []
      waiting.delete(row.id)
      for (const reply of replies.reverse()) stack.push(reply)
    }
  }
  return { placed, stuck: new Set([...waiting.values()].flat()) }
}
