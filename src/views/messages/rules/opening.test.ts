/*
 * Covers the opening decision, the unread line, the burst rule and the loading of a remembered
 * position. The first two belong together: the index that `unreadDividerIndex` finds has the form
 * of the `dividerIndex` fact that `openingVerdict` takes, and `openSnapshotFromUnread` derives a
 * mark when only a count is known.
 */
import { expect, test, vi } from 'vitest'
import type { MessageRow } from '@/chat/lists/list'
import { arrivalUnsticks } from './following'
import { loadScrollMemory } from './memory'
import {
  type OpeningFacts,
  openingVerdict,
  openSnapshotFromUnread,
  unreadAboveView,
  unreadDividerIndex,
} from './opening'

/**
 * Own rows may carry either id, so `rowsAt` gives odd negative numbers the first and even ones the
 * second.
 */
const me = new Set(['avatar-me', 'did:me'])
/** Messages of these seconds; those of the person are negative. */
const rowsAt = (...seconds: number[]) =>
  seconds.map((second) => ({
    id: `m${second}`,
    senderAvatarId: second < 0 ? (second % 2 ? 'avatar-me' : 'did:me') : 'boris',
    ts: Math.abs(second),
  })) as MessageRow[]

test.each<[string, Partial<OpeningFacts>, string]>([
  ['at its first unread row', { dividerIndex: 3 }, 'place'],
  ['at its newest row when all is read', { expectedUnread: 0 }, 'bottom'],
  ['not before it is known how far it is read', { snapshotTaken: false, dividerIndex: 3 }, 'wait'],
  ['not before there are rows', { messages: 0 }, 'wait'],
  ['not before it is known whether something is unread', { expectedUnread: undefined }, 'wait'],
  ['not before the unread rows are there', { expectedUnread: 2 }, 'wait'],
  ['in the end, whatever is missing', { snapshotTaken: false, waited: 3000 }, 'bottom'],
  ['in the end, even when it is empty', { messages: 0, waited: 3000 }, 'bottom'],
])('a chat opens %s', (_, facts, verdict) => {
  // With these facts alone the chat waits for two unread rows. At `waited` 3000 the limit is
  // reached, so missing facts no longer hold it back.
  const usual = { messages: 9, dividerIndex: -1, expectedUnread: 2, snapshotTaken: true }
  expect(openingVerdict({ ...usual, waited: 0, limit: 3000, ...facts })).toBe(verdict)
})

test('the line stands above the first unread row of somebody else', () => {
  const rows = rowsAt(1, 2, -3, -4, 5, 6)
  // The comparison is strict: mark 1 skips key 1 and finds key 2 at index 1, while mark 6 equals
  // the newest key and finds nothing.
  expect([0, 1, 2, 4, 6].map((mark) => unreadDividerIndex(rows, mark, me))).toEqual([
    -1, 1, 4, 4, -1,
  ])
  // Without a read mark, the unread count tells where it stands.
  expect([0, 1, 3, 99].map((count) => openSnapshotFromUnread(rows, count, me))).toEqual([
    undefined,
    5,
    1,
    1,
  ])
  expect(openSnapshotFromUnread(rowsAt(-1, -2), 1, me)).toBe(undefined)
})

test('only unread rows above the view count as missed', () => {
  const rows = rowsAt(1, 2, -3, 4)
  const isMissed = (mark: number, top: number) => unreadAboveView(rows, mark, top, me)
  expect([
    isMissed(2, 3),
    isMissed(2, 2),
    isMissed(1, 2),
    isMissed(1, -1),
    isMissed(4, -1),
  ]).toEqual([false, false, true, true, false])
})

test.each([
  ['a single row', { own: false, added: 1, sinceLast: 1500 }, false],
  ['two at once', { own: false, added: 2, sinceLast: 1500 }, true],
  ['one right after another', { own: false, added: 1, sinceLast: 900 }, true],
  ['an own row', { own: true, added: 2, sinceLast: 0 }, false],
  ['history that was read before', { own: false, added: 0, sinceLast: 0 }, false],
])('the view leaves the newest row for a burst: %s', (_, arrival, unsticks) => {
  // For a single added row the limit is 1000 ms: 900 counts as a burst, 1500 does not.
  expect(arrivalUnsticks(arrival)).toBe(unsticks)
})

test.each(['{"messageId":5,"offset":0}', '{"messageId":"m"}', 'null', '{'])(
  'a remembered place that is none counts for nothing: %s',
  (text) => {
    vi.stubGlobal('localStorage', { getItem: () => text })
    expect(loadScrollMemory('tea')).toBe(undefined)
    vi.unstubAllGlobals()
  },
)
