/** What the order of a chat's history reads from a message or an event. Times are microseconds. */
export interface Ordered {
  id: string
  type?: string | undefined
  /** The sender's own clock. */
  ts?: number | undefined
  createdAt?: Date | undefined
  /** How far the sender's clock was ahead of the relay's. */
  clockOffset?: number | undefined
  orderKey?: number | undefined
  replyToId?: string | undefined
}

export const applyClockOffset = (ts: number, offset: number | undefined): number =>
  Number.isFinite(offset) ? ts - offset! : ts

/** The relay's time at which the sender believed to send: the place in the history. */
export function orderKeyOf(row: Omit<Ordered, 'id'>): number {
  if (typeof row.orderKey === 'number') return row.orderKey
  if (row.type === 'genesis') return 0
  const sent = typeof row.ts === 'number' ? row.ts : Number(row.createdAt?.getTime()) * 1000
  return applyClockOffset(sent, row.clockOffset)
}

export function compareByOrderKey(a: Ordered, b: Ordered): number {
  return orderKeyOf(a) - orderKeyOf(b) || (a.id < b.id ? -1 : Number(a.id > b.id))
}

/** Sorts in place; true when a reply had to move behind its target. */
export function sortByOrderKey(list: Ordered[]): boolean {
  return placeRepliesAfterTargets(list.sort(compareByOrderKey))
}

/** Moves replies that stand before the message they answer to right after it. Takes a sorted list. */
export function placeRepliesAfterTargets<T extends Ordered>(list: T[]): boolean {
  const ahead = new Set(list.map((row) => row.id))
  const waiting = new Map<string, T[]>()
  const placed: T[] = []

  for (const next of list) {
    const target = next.replyToId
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

  // What still waits answers itself in a circle.
  for (const row of [...waiting.values()].flat().sort(compareByOrderKey)) placed.push(row)
  if (placed.every((row, index) => row === list[index])) return false
  for (const [index, row] of placed.entries()) list[index] = row
  return true
}
