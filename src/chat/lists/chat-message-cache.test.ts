/*
 * Exercises the in-memory message list through its public methods, without a database. Rows are
 * built from a number of seconds that also serves as their id, so a joined string of ids shows
 * both which rows are held and their order. Windows passed to applyWindow stand for database
 * reads, while insert and update stand for what the user does in between. Many tests carry one
 * list through several steps, so each expectation depends on the calls before it.
 */
import { expect, test, vi } from 'vitest'
import { ChatMessageCache, type MessageRow } from './chat-message-cache'

/** Builds a message created at second `at`. */
const row = (at: number, more: Partial<MessageRow> = {}): MessageRow => ({
  id: String(at),
  chatId: 'tea',
  senderAvatarId: 'did:anna',
  type: 'text',
  content: '',
  createdAt: new Date(at * 1000),
  ts: at * 1_000_000,
  status: 'sent',
  ...more,
})
/**
 * Both ends are included: rows(10, 12) gives 10, 11 and 12.
 */
const rows = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, at) => row(from + at))
const ids = (list: ChatMessageCache) => list.items.map(({ id }) => id).join(' ')

/**
 * No max is given, so applyWindow keeps the list's previous limit, or the default if there is
 * none.
 */
const newest = { olderBeyond: true, newerBeyond: false }
const middle = { olderBeyond: true, newerBeyond: true }

/**
 * An empty list yields one empty ordering, which ends the recursion and gives the outer levels
 * something to prepend to. Items are told apart by identity, so the five distinct rows used below
 * give 120 orderings.
 */
function permutations<Item>(items: readonly Item[]): Item[][] {
  if (!items.length) return [[]]
  return items.flatMap((item) =>
    permutations(items.filter((other) => other !== item)).map((rest) => [item, ...rest]),
  )
}

test('sorts messages by order key, with replies after their targets, in any arrival order', () => {
  const messages = [
    row(50, { id: 'genesis', type: 'genesis' }),
    row(10),
    // This sender's clock was running fast.
    row(40, { id: '20', clockOffset: 20_000_000 }),
    row(15, { id: 'reply', replyToId: '30' }),
    row(30),
  ]
  // The genesis row comes first despite its time of 50. The fast clock's 40 less its offset of 20
  // sorts as 20, and the reply made at 15 waits until after its target, 30.
  const expected = 'genesis 10 20 30 reply'
  for (const arrival of permutations(messages)) {
    const single = new ChatMessageCache()
    // The second pass must change nothing, since insert refuses an id that is already listed.
    for (const each of [...arrival, ...arrival]) single.insert(each)
    expect(ids(single)).toBe(expected)
    expect(single.items.map(({ id }) => single.getIndex(id))).toEqual([0, 1, 2, 3, 4])

    const bulk = new ChatMessageCache()
    bulk.insert(arrival[0]!)
    // Of the ten rows passed, the two copies of the listed one are filtered out, and the other
    // eight collapse by id to 4 new rows.
    expect(bulk.insertBulk([...arrival, ...arrival])).toBe(4)
    expect(ids(bulk)).toBe(expected)
  }
})

// The columns are a label, the second of the received row, the bounds, whether it is admitted, the
// ids afterwards and the final olderBeyond. With max 2, admitting 25 pushes out 10, while 5 is
// refused; both set olderBeyond, because the list now lacks an older message.
test.each([
  ['a newer one', 25, { ...newest, max: 5 }, true, '10 20 25', true],
  ['a newer one, where newer ones are missing', 25, { ...middle, max: 5 }, false, '10 20', true],
  ['an older one, where older ones are missing', 5, { ...newest, max: 5 }, false, '10 20', true],
  ['an older one', 5, { ...newest, olderBeyond: false, max: 5 }, true, '5 10 20', false],
  [
    'an older one in a full list',
    5,
    { ...newest, olderBeyond: false, max: 2 },
    false,
    '10 20',
    true,
  ],
  [
    'a newer one in a full list',
    25,
    { ...newest, olderBeyond: false, max: 2 },
    true,
    '20 25',
    true,
  ],
  ['one between', 15, { ...middle, max: 5 }, true, '10 15 20', true],
])('admit leaves no gap in the list: %s', (_, at, bounds, admitted, expected, olderBeyond) => {
  const list = new ChatMessageCache()
  list.applyWindow([row(10), row(20)], bounds)
  expect(list.admit(row(at))).toBe(admitted)
  expect(ids(list)).toBe(expected)
  expect(list.bounds).toEqual({ ...bounds, olderBeyond })
})

test('a bounded list keeps the newest received messages and all pending ones', () => {
  const list = new ChatMessageCache()
  list.insertBulk(rows(1, 8))
  list.setBounds({ olderBeyond: false, newerBeyond: false, max: 5 })
  // Lowering the limit trims at once, and dropping 1 to 3 turns olderBeyond true although false
  // was passed.
  expect([ids(list), list.bounds?.olderBeyond]).toEqual(['4 5 6 7 8', true])

  for (const at of [9, 10]) list.insert(row(at, { status: 'pending' }))
  for (const each of rows(11, 13)) list.admit(each)
  // Pending rows take no room: the five counted ones are 7, 8, 11, 12 and 13, and 9 and 10 stay on
  // top of them.
  expect(ids(list)).toBe('7 8 9 10 11 12 13')

  // This window contains 9 and 10 as sent, so they lose their exemption and count towards the
  // limit of 5 carried over from before.
  list.applyWindow(rows(1, 13), newest)
  expect(ids(list)).toBe('9 10 11 12 13')
})

test('the list follows its window to older messages and back without a gap', () => {
  const list = new ChatMessageCache()
  list.applyWindow(rows(80, 100), newest)
  list.applyWindow(rows(10, 12), middle)
  expect(ids(list)).toBe('10 11 12')

  const own = row(101, { status: 'pending' })
  list.insert(own)
  // insert ignores the bounds, so the user's own message shows even though 13 to 100 are not
  // loaded.
  expect(ids(list)).toBe('10 11 12 101')
  // This message sorts before the pending one, but is far outside the window.
  expect(list.admit(row(100))).toBe(false)

  list.applyWindow([row(11), row(12)], middle)
  expect(ids(list)).toBe('11 12 101')
  // The window holds the user's message still as pending, which does not end its protection. That
  // is why it survives the next windows, which lack it.
  list.applyWindow([...rows(98, 100), own], newest)
  expect(ids(list)).toBe('98 99 100 101')
  // Messages 98 and 100 were erased from the database.
  list.applyWindow([row(99)], newest)
  expect(ids(list)).toBe('99 101')
  // An empty window has no oldest row to compare with, so no pending message is too old to keep.
  list.applyWindow([], { olderBeyond: false, newerBeyond: false })
  expect(ids(list)).toBe('101')
})

test('shows an outgoing message until a window contains it, and then only what windows contain', () => {
  const list = new ChatMessageCache()
  list.applyWindow([row(10)], newest)
  list.insert(row(20, { status: 'pending' }))
  list.update('20', { status: 'sent' })
  // These were read before the message was stored, and from another part of the history.
  list.applyWindow([row(10)], newest)
  // Being marked as sent locally is not enough to release the row; a window must contain it as
  // sent.
  expect(ids(list)).toBe('10 20')
  list.applyWindow([row(5)], middle)
  expect(ids(list)).toBe('5 20')
  // With hasMoved and newer messages beyond the window, a sent message is left behind. A pending
  // one would have stayed.
  list.applyWindow([row(5), row(6)], { ...middle, hasMoved: true })
  expect(ids(list)).toBe('5 6')

  // Once a window has contained 20 as sent, the list stops protecting it, so the next window
  // without it removes it.
  list.applyWindow([row(10), row(20)], newest)
  list.applyWindow([row(10)], newest)
  expect(ids(list)).toBe('10')
  // A pending message older than the window is dropped until older rows are loaded.
  list.insert(row(5, { status: 'pending' }))
  list.applyWindow([row(10)], newest)
  expect(ids(list)).toBe('10')
})

test("keeps the user's changes to a message until a window contains them or later ones", () => {
  const list = new ChatMessageCache()
  const pending = row(10, { status: 'pending', content: 'Tea?' })
  const sent = { ...pending, status: 'sent' } as const
  const edited = (content: string, second: number) =>
    ({ content, isEdited: true, lastEditedAt: new Date(second * 1000) }) as const
  // Applies one stored version as the whole window and returns what the list then displays for it.
  const shown = (stored: MessageRow) => {
    list.applyWindow([stored], newest)
    const { status, content, isDeleted } = list.items[0]!
    return isDeleted ? 'deleted' : `${status} ${content}`
  }
  list.insert(pending)
  list.update('10', { status: 'sent' })
  list.update('10', edited('Coffee?', 20))
  // The stored row is still pending and unedited, so both changes are laid over it again.
  expect(shown(pending)).toBe('sent Coffee?')
  // The members have refused the message.
  list.markUnsent('10')
  expect(shown(pending)).toBe('pending Coffee?')
  list.update('10', { status: 'sent' })
  expect(shown(sent)).toBe('sent Coffee?')
  // Another device has edited the message since.
  expect(shown({ ...sent, ...edited('Water?', 30) })).toBe('sent Water?')
  // The edit made at 30 outdated the one made at 20, which was then forgotten. An older stored row
  // therefore no longer brings "Coffee?" back.
  expect(shown(sent)).toBe('sent Tea?')

  list.update('10', { isDeleted: true })
  // A later edit does not cancel a deletion; that change is kept until a stored row is itself
  // deleted.
  for (const stored of [pending, { ...sent, ...edited('Water?', 30) }])
    expect(shown(stored)).toBe('deleted')
  expect(shown({ ...sent, isDeleted: true })).toBe('deleted')
  expect(shown(sent)).toBe('sent Tea?')
})

test('replaces only the rows that changed, and notifies once per call', () => {
  const changed = vi.fn()
  const list = new ChatMessageCache(changed)
  const file = row(2, { technicalData: { role: 'admin' }, fileRefs: ['a', 'b'] })
  list.applyWindow([row(1), file, row(3)], newest)
  const before = list.items
  changed.mockClear()

  // Storage-only fields do not count as a change.
  const stored = row(3, { pos: 3, terms: ['tea'], sending: 1, editCount: 0 })
  // The clones are new objects with equal content, so this passes only if rows are compared by
  // value and the old ones reused.
  list.applyWindow(structuredClone([row(1), file, stored]), newest)
  expect(changed).not.toHaveBeenCalled()
  expect(list.items).toBe(before)

  const next = [row(1), { ...file, fileRefs: ['a', 'c'] }, row(3)]
  list.applyWindow(next, newest)
  expect(list.items.map(({ _v }) => _v)).toEqual([undefined, 1, undefined])
  expect(list.items[0]).toBe(before[0])
  // Row 2 gets its old fileRefs back, but that still counts as a change from what is listed, so
  // its version rises to 2.
  expect(list.merge([file, row(3, { content: 'Tea?' })])).toEqual({ inserted: 0, updated: 2 })
  expect(list.items.map(({ _v }) => _v)).toEqual([undefined, 2, 1])
  expect(list.update('3', { content: 'Tea!', fileRefs: undefined })).toBe(true)
  expect(list.update('4', { content: 'Tea!' })).toBe(false)
  expect(list.get('3')).toMatchObject({ content: 'Tea!', _v: 2 })
  // One call each for the window, the merge and the successful update; the update of the unknown
  // id 4 stays silent.
  expect(changed).toHaveBeenCalledTimes(3)
  expect(before[2]).toMatchObject({ content: '' })
})

test('moves a row when its clock offset or reply target changes', () => {
  const list = new ChatMessageCache()
  list.insertBulk(rows(1, 4))
  // The offset puts message 4 at 4 - 2.5 = 1.5 seconds, between 1 and 2.
  list.merge([row(4, { clockOffset: 2_500_000 }), row(5)])
  expect(ids(list)).toBe('1 4 2 3 5')
  list.update('1', { replyToId: '2' })
  expect([ids(list), list.getIndex('1')]).toEqual(['4 2 1 3 5', 2])
})

test('trimUnseen caps a list that is not displayed, keeping its newest rows', () => {
  const list = new ChatMessageCache()
  for (const each of rows(1, 2100)) {
    list.admit(each)
    list.trimUnseen()
  }
  // Trimming starts above 1000 rows and cuts back to 500, so the length swings between the two.
  // The last cut comes at row 2003, which leaves 597 rows at the end.
  expect(list.length).toBeLessThanOrEqual(1000)
  expect(list.items.at(-1)?.id).toBe('2100')
  list.setBounds({ ...newest, max: 3000 })
  list.insertBulk(rows(2101, 3200))
  const { length } = list
  // The list now holds 597 + 1100 = 1697 rows, above the threshold, but having bounds exempts it
  // from this trimming.
  list.trimUnseen()
  expect(list.length).toBe(length)
})

test('trimStart and trimEnd drop rows from either end', () => {
  const list = new ChatMessageCache()
  list.insertBulk(rows(1, 6))
  // The elements are evaluated in order, so the ids are read after both trims. Index 0 for message
  // 3 shows that the positions were rebuilt.
  expect([list.trimStart(2), list.trimEnd(1), ids(list), list.getIndex('3')]).toEqual([
    2,
    1,
    '3 4 5',
    0,
  ])
  // After trimming, a new row must still be appended in the right place.
  list.insert(row(6))
  // Asking for nine of four rows clamps the start to 0, and the result is the number actually
  // dropped.
  expect([ids(list), list.trimEnd(9), list.length]).toEqual(['3 4 5 6', 4, 0])
})
