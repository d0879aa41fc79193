/*
 * Checks how loaded messages become the rows of a timeline: which are hidden, which joins are
 * merged, how neighbours are spaced and labelled, and where a jump to unread leads. The slot tests
 * run in two stages, `displayRows` to choose the rows and `timelineSlots` to turn them into slots,
 * with the full list passed to the second stage as well. Dates are built from local parts because
 * days are compared in local time.
 */
import { describe, expect, it, test } from 'vitest'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { dayLabel, previousDayStart } from './days'
import { displayRows, getMessageSpacing, shouldShowUsername, timelineSlots } from './timeline-slots'
import { unreadTargetIndex } from './unread-target'

/**
 * Noon leaves twelve hours to midnight, so `at(719)` is 23:59 and `at(720)` starts the next day.
 */
const NOON = new Date(2026, 0, 31, 12)
const at = (minutes: number) => new Date(NOON.getTime() + minutes * 60_000)

const row = (id: string, facts: Partial<MessageRow> = {}): MessageRow => ({
  id,
  chatId: 'tea',
  senderAvatarId: 'anna',
  senderName: 'Anna',
  type: 'text',
  content: id,
  createdAt: NOON,
  ts: 1,
  status: 'sent',
  ...facts,
})
const join = (id: string, avatarName: string): MessageRow =>
  row(id, {
    type: 'avatar_introduction',
    senderAvatarId: avatarName,
    technicalData: { avatarName },
  })

// The 10-minute bound is exclusive: exactly 10 minutes already starts a new group. In the clock
// case, 3.6e9 microseconds is one hour, which cancels the 60 minutes between the two times.
test.each<[string, Partial<MessageRow>, Partial<MessageRow>, string, boolean]>([
  ['within 3 minutes', {}, { createdAt: at(2.99) }, 'msg-grouped-tight', false],
  ['by a fast clock', {}, { createdAt: at(60), clockOffset: 3.6e9 }, 'msg-grouped-tight', false],
  ['within 10 minutes', {}, { createdAt: at(9) }, 'msg-grouped-medium', false],
  ['10 minutes later', {}, { createdAt: at(10) }, '', true],
  ['by somebody else', {}, { senderAvatarId: 'boris' }, '', true],
  ['after midnight', { createdAt: at(719) }, { createdAt: at(720) }, '', true],
  ['after a system line', { type: 'join' }, {}, '', true],
  ['after a deleted one', { isDeleted: true }, {}, '', true],
  ['and then deleted', {}, { isDeleted: true }, '', false],
])(
  'chooses the spacing and sender name for a message sent %s',
  (_, before, facts, spacing, showsName) => {
    const [previous, message] = [row('a', before), row('b', facts)]
    expect(getMessageSpacing(message, previous)).toBe(spacing)
    expect(shouldShowUsername(message, previous)).toBe(showsName)
  },
)

test.each([
  [new Date(2027, 0, 1, 0, 5), 'Today'],
  [new Date(2026, 11, 31, 23, 59), 'Yesterday'],
  [new Date(2026, 11, 30), 'December 30, 2026'],
  [new Date(2027, 4, 3), 'May 3'],
])('dayLabel labels %s as "%s"', (date, label) => {
  const words = { today: 'Today', yesterday: 'Yesterday' }
  // Now is 1 January 2027, so yesterday lies in the previous year. December 30 shows its year
  // because it differs from the current one; May 3 does not need it.
  expect(dayLabel(date, 'en', words, new Date(2027, 0, 1, 12))).toBe(label)
})

it('finds the first row of the nearest earlier day that has rows', () => {
  const rows = [1, 1, 3, 3, 7, 7].map((day) => ({ createdAt: new Date(2026, 4, day) }))
  // Days 2 and 4 to 6 have no rows. From day 7 the search goes to index 2, where day 3 begins, and
  // from day 1 there is nothing earlier.
  expect(rows.map((_, index) => previousDayStart(rows, index))).toEqual([-1, -1, 0, 0, 2, 2])
})

it('hides a message without text once all of its files are deleted', () => {
  const list = [
    row('gone', { content: ' ', fileRefs: ['a'] }),
    row('one left', { content: '', fileRefs: ['a', 'b'] }),
    row('captioned', { fileRefs: ['a'] }),
  ]
  // `new Set('a')` holds the single id 'a'. The second message still has file 'b' and the third
  // has text, so only the first, whose content is blank, is dropped.
  expect(displayRows(list, false, new Set('a'))).toEqual(list.slice(1))
  expect(displayRows(list, true, new Set('a'))).toEqual(list)
})

it.each([
  { readMark: 0, dividerIndex: -1, target: 2 },
  { readMark: 0, dividerIndex: 0, target: 0 },
  { readMark: 3, dividerIndex: -1, target: 3 },
  { readMark: 4, dividerIndex: -1, target: -1 },
])(
  '"Jump to unread" leads to row $target with the read mark at $readMark and the divider at $dividerIndex',
  ({ target, ...position }) => {
    const own = row('own', { senderAvatarId: 'me', ts: 2 })
    // The join has ts 1 and our own row ts 2, both past a read mark of 0, yet the jump skips them
    // for index 2. A divider at index 0 takes precedence over that search.
    const rows = [join('a', 'Anna'), own, row('b', { ts: 3 }), row('c', { ts: 4 })]
    const input = { ...position, ownIds: new Set(['me']), isLate: () => false }
    expect(unreadTargetIndex(rows, input)).toBe(target)
  },
)

it('"Jump to unread" leads to a message that came late, among others that have been read', () => {
  const rows = ['before joining', 'read', 'late', 'read too', 'unconfirmed'].map((id, at) =>
    row(id, { ts: at }),
  )
  const isLate = (id: string) => id === 'late'
  // The mark 9 lies beyond every ts from 0 to 4, so only `isLate` can yield a target.
  const input = { ownIds: new Set(['me']), dividerIndex: -1, readMark: 9, isLate }
  expect(unreadTargetIndex(rows, input)).toBe(2)
  expect(unreadTargetIndex(rows.toSpliced(2, 1), input)).toBe(-1)
})

describe('timelineSlots', () => {
  const list = [join('a', 'Anna'), join('b', 'Boris'), row('c'), join('d', 'Dora'), row('e')]
  const names = {
    getUserName: (_: string, fallback = '') => fallback,
    getUserImage: () => undefined,
  }

  it('merges consecutive joins into one row', () => {
    const slots = timelineSlots(displayRows(list), { list, ...names })
    expect(slots.map(({ message }) => message.id)).toEqual(['a', 'c', 'd', 'e'])
    expect(slots.map(({ joinGroup }) => joinGroup?.map(({ avatarName }) => avatarName))).toEqual([
      ['Anna', 'Boris'],
      undefined,
      ['Dora'],
      undefined,
    ])
    // The deleted row is hidden but still parts the joins, so 'd' does not merge into the group of
    // 'a'.
    const withoutC = list.with(2, row('c', { isDeleted: true }))
    expect(displayRows(withoutC).map(({ id }) => id)).toEqual(['a', 'd', 'e'])
    expect(displayRows(withoutC, true)).toHaveLength(4)
    expect(displayRows(withoutC, false, undefined, (id) => id === 'c')).toHaveLength(4)
  })

  it('lists the joins of each day apart', () => {
    const nextDay = { createdAt: at(24 * 60) }
    const joins = [join('a', 'Anna'), join('b', 'Boris'), { ...join('d', 'Dora'), ...nextDay }]
    const slots = timelineSlots(displayRows(joins), { list: joins, ...names })
    expect(slots.map(({ joinGroup }) => joinGroup?.length)).toEqual([2, 1])
    expect(slots[1]!.startsDay).toBe(true)
  })

  it('tells once of a co-author whom two devices have appointed', () => {
    const invite = (id: string, avatarDid: string, role: string) =>
      row(id, { type: 'invite', technicalData: { avatarDid, role } })
    const roles = [
      invite('a', 'boris', 'admin'),
      invite('b', 'boris', 'admin'),
      invite('c', 'clara', 'admin'),
      invite('d', 'clara', 'reader'),
    ]
    // Only the same person in the same role is a repeat; a second role for 'clara' stays a line of
    // its own.
    expect(displayRows(roles).map(({ id }) => id)).toEqual(['a', 'c', 'd'])
  })

  it('shows no join that the members have not accepted', () => {
    // `with` returns a copy, so the shared `list` stays intact for the tests that follow.
    const waiting = list.with(1, { ...join('b', 'Boris'), unaccepted: true })
    const slots = timelineSlots(displayRows(waiting), { list: waiting, ...names })
    expect(slots.map(({ message }) => message.id)).toEqual(['a', 'c', 'd', 'e'])
    expect(slots[0]!.joinGroup).toMatchObject([{ avatarName: 'Anna' }])
  })

  it('shows no repeated join, and does not let it hide the one after it', () => {
    // The hidden repeat directly precedes another join, which must then begin the group itself.
    const again = { ...join('b2', 'Boris'), repeated: true } as const
    const rows = displayRows([row('c'), again, join('d', 'Dora')])
    expect(rows.map(({ id }) => id)).toEqual(['c', 'd'])
  })

  it('reuses the slot objects of unchanged rows', () => {
    const before = timelineSlots(displayRows(list), { list, ...names })
    // An unchanged list returns the very same array, not just equal slots.
    expect(timelineSlots(displayRows(list), { list, ...names, before })).toBe(before)
    const next = [...list, row('f', { senderAvatarId: 'somebody else' })]
    const slots = timelineSlots(displayRows(next), { list: next, ...names, before })
    expect(slots.slice(0, -1).every((slot, place) => slot === before[place])).toBe(true)
    // The new join extends the group of 'a', so its slot must be rebuilt although its first
    // message is the same.
    const third = next.toSpliced(2, 0, join('b2', 'Boris II'))
    const [joined] = timelineSlots(displayRows(third), { list: third, ...names, before: slots })
    expect(joined!.joinGroup).toHaveLength(3)
  })
})
