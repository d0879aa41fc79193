/*
 * Checks where a chat opens and which rows count as unread, then when a burst stops the view from
 * following and how malformed stored scroll positions are rejected. Rows carry small order keys,
 * so marks, indices and expected results can be compared by hand.
 */
import { expect, test, vi } from 'vitest'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { arrivalUnsticks } from './arrival-burst'
import { loadScrollMemory } from './scroll-memory'
import {
  type OpeningVerdictInput,
  openingVerdict,
  openSnapshotFromUnread,
  unreadAboveView,
  unreadDividerIndex,
} from './initial-position'

// Vitest hoists this call above the imports, so the rules already see the stub; spreading the
// original keeps the module's other exports.
vi.mock(import('@/stores/blocked-list'), async (original) => ({
  ...(await original()),
  isPersonBlocked: (did) => did === 'mallory',
}))

const me = new Set(['avatar-me', 'did:me'])
/** Builds messages with these timestamps. A negative value makes it our own message. */
const rowsAt = (...seconds: number[]) =>
  seconds.map((second) => ({
    id: `m${second}`,
    chatId: 'tea',
    senderAvatarId: second < 0 ? (second % 2 ? 'avatar-me' : 'did:me') : 'boris',
    ts: Math.abs(second),
  })) as MessageRow[]

test.each<[string, Partial<OpeningVerdictInput>, string]>([
  ['opens at the first unread row', { dividerIndex: 3 }, 'place'],
  ['opens at the newest row when all is read', { expectedUnread: 0 }, 'bottom'],
  ['waits for the read position', { snapshotTaken: false, dividerIndex: 3 }, 'wait'],
  ['waits for rows', { messages: 0 }, 'wait'],
  ['waits for the unread count', { expectedUnread: undefined }, 'wait'],
  ['waits for the unread rows', { expectedUnread: 2 }, 'wait'],
  ['opens at the bottom after the timeout', { snapshotTaken: false, waited: 3000 }, 'bottom'],
  ['opens an empty chat after the timeout', { messages: 0, waited: 3000 }, 'bottom'],
])('openingVerdict %s', (_, facts, verdict) => {
  // Unchanged, these facts give 'wait', since two unread rows are expected but no divider is
  // found. Waiting ends as soon as `waited` equals `limit`.
  const usual = { messages: 9, dividerIndex: -1, expectedUnread: 2, snapshotTaken: true }
  expect(openingVerdict({ ...usual, waited: 0, limit: 3000, ...facts })).toBe(verdict)
})

test('places the unread divider above the first unread message from someone else', () => {
  const rows = rowsAt(1, 2, -3, -4, 5, 6)
  // Mark 0 is unknown and gives no divider. Mark 2 passes over our own rows 3 and 4 and stops at
  // index 4, whose key is 5.
  expect([0, 1, 2, 4, 6].map((mark) => unreadDividerIndex(rows, mark, me))).toEqual([
    -1, 1, 4, 4, -1,
  ])
  // Order keys are in microseconds, hence the factor 1000 on a time 365 days ahead in
  // milliseconds.
  const nextYear = (Date.now() + 31_536_000_000) * 1000
  expect(unreadDividerIndex(rowsAt(1, nextYear), 1, me)).toBe(-1)
  // Without a read position, the divider is derived from the unread count.
  expect([0, 1, 3, 99].map((count) => openSnapshotFromUnread(rows, count, me))).toEqual([
    undefined,
    5,
    1,
    1,
  ])
  expect(openSnapshotFromUnread(rowsAt(-1, -2), 1, me)).toBe(undefined)

  const [read, unread, left] = rowsAt(1, 2, 3) as [MessageRow, MessageRow, MessageRow]
  left.type = 'leave'
  expect(unreadDividerIndex([read, left], 1, me)).toBe(-1)
  // The leave line is not counted, so the mark falls just before the message with key 2.
  expect(openSnapshotFromUnread([read, unread, left], 1, me)).toBe(1)

  const closed: MessageRow = { ...unread, undecrypted: true }
  const rowsAfterLeaving = [read, closed, { ...left, type: 'text' }] as MessageRow[]
  // The undecrypted row takes the divider until the user has left; then the next readable one
  // does.
  expect(
    [false, true].map((hasLeft) => unreadDividerIndex(rowsAfterLeaving, 1, me, hasLeft)),
  ).toEqual([1, 2])

  // The list of chats does not count what is blurred.
  const blurred = { ...unread, senderAvatarId: 'mallory' }
  expect(unreadDividerIndex([read, blurred, { ...unread, id: 'm3' }], 1, me)).toBe(2)

  const callOf = (...participants: string[]) =>
    ({ ...unread, type: 'call', call: { participants } }) as MessageRow
  expect(unreadDividerIndex([read, callOf('boris', 'did:me')], 1, me)).toBe(-1)
  const call = callOf('boris', 'vera')
  expect(unreadDividerIndex([read, call], 1, me)).toBe(1)
  // This changes the same call that has just counted as unread, so only the refusal makes the
  // difference.
  call.call!.rejectedBy = ['did:me']
  expect(unreadDividerIndex([read, call], 1, me)).toBe(-1)
})

test('unreadAboveView is true only for unread messages above the viewport', () => {
  const rows = rowsAt(1, 2, -3, 4)
  const isMissed = (mark: number, top: number) => unreadAboveView(rows, mark, top, me)
  // With mark 2 the first unread row is index 3, which is not above a top row of 3 or 2. With mark
  // 1 it is index 1, and a top of -1 needs no comparison.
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
  ['our own message', { own: true, added: 2, sinceLast: 0 }, false],
  ['history that is already read', { own: false, added: 0, sinceLast: 0 }, false],
])('stops following the newest row only for a burst: %s', (_, arrival, unsticks) => {
  expect(arrivalUnsticks(arrival)).toBe(unsticks)
})

test.each(['{"messageId":5,"offset":0}', '{"messageId":"m"}', 'null', '{'])(
  'loadScrollMemory ignores the malformed value %s',
  (text) => {
    // Whatever key is asked for, the stub returns the malformed text.
    vi.stubGlobal('localStorage', { getItem: () => text })
    expect(loadScrollMemory('tea')).toBe(undefined)
    vi.unstubAllGlobals()
  },
)
