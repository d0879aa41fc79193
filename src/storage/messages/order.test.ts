/*
 * Checks the two stages of ordering a chat: computing and comparing order keys, then moving early
 * replies behind their targets. The table runs both through sortByOrderKey, which changes the list
 * in place, while the last test calls the second stage directly.
 */
import { expect, test } from 'vitest'
import { compareByOrderKey, orderKeyOf, placeRepliesAfterTargets, sortByOrderKey } from './order'
import type { OrderFields } from './order'

const ids = (rows: OrderFields[]) => rows.map((row) => row.id).join(' ')

// A negative offset means a slow clock, so 2000 - (-4900) gives 6900. A createdAt of 5 ms becomes
// 5000 µs, less 1. A stored orderKey wins even over the fixed 0 of a genesis row. Equal keys fall
// back to comparing ids, where 'B' sorts before 'a'.
test("computes the order key as the sender's estimate of relay time", () => {
  const createdAt = new Date(5)
  expect(orderKeyOf({ ts: 2000, clockOffset: -4900 })).toBe(6900)
  expect(orderKeyOf({ ts: 2000, clockOffset: Number.NaN })).toBe(2000)
  expect(orderKeyOf({ createdAt, clockOffset: 1 })).toBe(4999)
  expect(orderKeyOf({ type: 'genesis', ts: 9e15 })).toBe(0)
  expect(orderKeyOf({ type: 'genesis', orderKey: 7 })).toBe(7)
  expect(compareByOrderKey({ id: 'B', ts: 1 }, { id: 'a', ts: 1 })).toBeLessThan(0)
})

test.each<[string, OrderFields[], string]>([
  [
    'leaves a reply that already follows its target in place',
    [
      { id: 'a', ts: 1 },
      { id: 'b', ts: 2 },
      { id: 'c', ts: 3, replyToId: 'a' },
    ],
    'a b c',
  ],
  [
    'moves an early reply and its replies to just after the target',
    [
      { id: 'answer', ts: 1, replyToId: 'target' },
      { id: 'deeper', ts: 2, replyToId: 'answer' },
      { id: 'second', ts: 3, replyToId: 'target' },
      { id: 'target', ts: 4 },
      { id: 'last', ts: 5 },
    ],
    'target answer deeper second last',
  ],
  [
    'leaves messages that answer each other, or themselves, in their places',
    [
      { id: 'y', ts: 2, replyToId: 'x' },
      { id: 'x', ts: 1, replyToId: 'y' },
      { id: 'z', ts: 4 },
      { id: 'self', ts: 3, replyToId: 'self' },
    ],
    'x y self z',
  ],
  [
    'does not move a reply whose target is missing',
    [
      { id: 'b', ts: 2 },
      { id: 'a', ts: 1, replyToId: 'gone' },
    ],
    'a b',
  ],
])('ordering messages: %s', (_, rows, order) => {
  sortByOrderKey(rows)
  expect(ids(rows)).toBe(order)
})

// Every row waits for the next until the last, whose target is absent, releases them all.
// Recursion this deep could overflow the call stack.
test('reorders a very long reversed chain of replies', () => {
  const chain = Array.from({ length: 100_000 }, (_, n) => ({ id: `${n}`, replyToId: `${n + 1}` }))
  expect(placeRepliesAfterTargets(chain)).toBe(true)
  expect(chain[0]?.id).toBe('99999')
  expect(placeRepliesAfterTargets(chain)).toBe(false)
})
