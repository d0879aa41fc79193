/*
 * Checks what the timeline, reactions and receipts views deliver, by running them through
 * LocalClient on a new database for each test. A test fills the tables, starts a watch with the
 * shared helper and then repeats a check on the latest value until it holds, since reads and
 * change notices are asynchronous. Later writes to the same tables drive the next values. By
 * default a message id carries the second of sending, so m5 comes between m4 and m6. Spies on
 * database methods show which rows are read again.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { until } from '@test/support/until'
import { sleep } from '@/base/sleep'
import { foldMembershipPeriods, readMembershipEvents } from '@/chat/rosters/periods'
import type { MessageView } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import type { AvatarRow, RawEventRow, SeatRow } from '@/storage/schema'
import { seatIdOf } from '@/storage/user/identities'
import { setMissingHistory } from '@/sync/missing-history'
import type { TimelineValue, ViewName, ViewParams, ViewValues } from '../../contract/types'
import { LocalClient } from '../local-client'

const CHAT = 'tea:1'
const DAY = Date.UTC(2026, 4, 5)
const BORIS = 'did:boris'

let db: ChatDatabase
const stops: (() => void)[] = []
beforeEach(() => {
  db = new ChatDatabase(`timeline-${Math.random()}`)
})
afterEach(() => {
  // splice(0) empties the shared list as it hands out the stops, so no later test calls them
  // again.
  for (const stop of stops.splice(0)) stop()
  // This mark is set without naming a database, so a new database for the next test would not
  // clear it.
  setMissingHistory(CHAT, null)
})

/**
 * Microseconds, while DAY is in milliseconds: second 5 gives (DAY + 5000) * 1000.
 */
const micros = (second: number) => (DAY + second * 1000) * 1000

/** Creates a message sent at the given second of the day. */
const message = (second: number, more: Partial<MessageView> = {}): MessageView => ({
  id: `m${second}`,
  chatId: CHAT,
  senderAvatarId: BORIS,
  type: 'text',
  content: '',
  createdAt: new Date(DAY + second * 1000),
  ts: micros(second),
  status: 'sent',
  ...more,
})

/** Creates the log row of an event. */
const event = (id: string, second: number, more: Partial<RawEventRow> = {}): RawEventRow => ({
  id,
  chatId: CHAT,
  streamType: 'messages',
  envelopeType: 'M',
  timestamp: micros(second),
  wallClockTime: new Date(DAY + second * 1000),
  envelope: '',
  chunkId: '',
  materialized: true,
  ...more,
})

/**
 * Starts a view on a new client whose three sources share the test's database, and collects each
 * delivered value. Checks passed to expectSoon get the latest value, which is undefined until the
 * first delivery, so they must fail on undefined if they are to wait for one.
 */
function watch<Name extends ViewName>(view: Name, params: ViewParams[Name]) {
  const values: ViewValues[Name][] = []
  const stays = async (chat: string) => foldMembershipPeriods(await readMembershipEvents(chat, db))
  const source = { db, stays }
  const client = new LocalClient({ timeline: source, reactions: source, receipts: source })
  const stop = client.watch(view, params, (value) => values.push(value))
  stops.push(stop)
  const expectSoon = (check: (value: ViewValues[Name] | undefined) => void) =>
    until(() => check(values.at(-1)))
  return { values, expectSoon, stop }
}

const idsOf = (value: TimelineValue | undefined) => value?.messages.map(({ id }) => id)

test('a timeline window holds the newest messages, or those around a given message or time', async () => {
  // Messages m1 to m9, and one from another chat at the same second as m5, which must not appear
  // in a window of this chat.
  await db.messagesView.bulkPut([
    ...Array.from({ length: 9 }, (_, at) => message(at + 1)),
    message(5, { id: 'elsewhere', chatId: 'tea:2' }),
  ])
  const newest = ['m7', 'm8', 'm9']
  // Around m4, a limit of 4 gives two messages on each side plus m4 itself, five in all. Around a
  // time it gives two before it and two from it on. The extra 999 microseconds are less than a
  // millisecond, and m5 still counts as being at that time, so the result is m3 to m6; counted
  // strictly after m5 it would be m4 to m7. An anchor that is in another chat or does not exist
  // gives the newest messages.
  const cases: [Partial<ViewParams['timeline']>, string[], older: boolean, newer: boolean][] = [
    [{ limit: 3, win: 3 }, newest, true, false],
    [{ limit: 4, around: 'm4' }, ['m2', 'm3', 'm4', 'm5', 'm6'], true, true],
    [{ limit: 4, aroundTs: micros(5) + 999 }, ['m3', 'm4', 'm5', 'm6'], true, true],
    [{ limit: 3, around: 'elsewhere' }, newest, true, false],
    [{ limit: 3, around: 'gone' }, newest, true, false],
    [{ limit: 9 }, Array.from({ length: 9 }, (_, at) => `m${at + 1}`), false, false],
  ]
  for (const [window, ids, hasOlder, hasNewer] of cases) {
    const { expectSoon } = watch('timeline', { chat: CHAT, limit: 1, ...window })
    await expectSoon((value) => {
      expect(idsOf(value)).toEqual(ids)
      expect(value).toMatchObject({ chatId: CHAT, hasOlder, hasNewer })
      expect(value?.win).toBe(window.win)
    })
  }

  const { values, expectSoon, stop } = watch('timeline', { chat: CHAT, limit: 2 })
  await expectSoon((value) => expect(idsOf(value)).toEqual(['m8', 'm9']))
  // A deleted message still takes up a place in the window, so m8 drops out.
  await db.messagesView.put(message(10, { isDeleted: true }))
  await expectSoon((value) => expect(idsOf(value)).toEqual(['m9', 'm10']))
  const { length } = values
  stop()
  await db.messagesView.put(message(11))
  await sleep(30)
  expect(values).toHaveLength(length)
})

test('reads only the messages that have changed again', async () => {
  await db.messagesView.bulkPut(Array.from({ length: 30 }, (_, at) => message(at + 1)))
  const { expectSoon } = watch('timeline', { chat: CHAT, limit: 29 })
  const shows = (...newest: [id: string, content: string][]) =>
    expectSoon((value) => {
      expect(value?.messages).toHaveLength(29)
      const rows = value?.messages.slice(-newest.length)
      expect(rows?.map(({ id, content }) => [id, content])).toEqual(newest)
    })
  // Wait for the first load before setting the spies, so that its reads are not counted.
  await shows(['m29', ''], ['m30', ''])

  const readingAll = vi.spyOn(db, 'getMessagesBefore')
  const reading = vi.spyOn(db.messagesView, 'get')
  // Compares sets, so reading the same row twice passes, but reading another row fails. Clearing
  // the spy makes the next call judge later reads alone.
  const expectRead = (id: string) => {
    expect(new Set(reading.mock.calls.flat())).toEqual(new Set([id]))
    reading.mockClear()
  }
  await db.messagesView.put(message(31))
  await shows(['m30', ''], ['m31', ''])
  expectRead('m31')
  await db.messagesView.update('m30', { content: 'edited' })
  await shows(['m30', 'edited'], ['m31', ''])
  expectRead('m30')
  await db.messagesView.delete('m31')
  await shows(['m29', ''], ['m30', 'edited'])
  expect(readingAll).not.toHaveBeenCalled()
})

test('throws for invalid window parameters without opening the database', () => {
  const { timeline } = { timeline: { db } }
  const cases: [object, string][] = [
    [{}, ' без чата'],
    [{ chat: CHAT }, ' без размера окна'],
    [{ chat: CHAT, limit: 0 }, ' без размера окна'],
    [{ chat: CHAT, limit: 1, around: 'm', aroundTs: 1 }, ': around и aroundTs вместе — два якоря'],
    ...[-1, 1.5].map((win): [object, string] => [
      { chat: CHAT, limit: 1, win },
      `: номер намерения win=${win} — не целое неотрицательное`,
    ]),
  ]
  for (const [params, text] of cases)
    expect(() => new LocalClient({ timeline }).watch('timeline', params as never, vi.fn())).toThrow(
      new Error(`[LocalClient] Вид timeline${text}`),
    )
  // These parameters lack a chat too, but the missing source is reported first.
  for (const view of ['chats', 'timeline', 'reactions', 'receipts', 'files'] as const) {
    const text = `[LocalClient] Вид ${view} без источника`
    expect(() => new LocalClient({}).watch(view, {} as never, vi.fn())).toThrow(text)
  }
  // Dexie opens a database at its first query, so a closed one shows that the watches failed
  // before reading.
  expect(db.isOpen()).toBe(false)
})

test('olderEdge gives the reason why there are no older messages', async () => {
  const { expectSoon } = watch('timeline', { chat: CHAT, limit: 5 })
  const edge = (expected: string | undefined) =>
    expectSoon((value) => expect(value).toHaveProperty('olderEdge', expected))
  await expectSoon((value) =>
    expect(value).toEqual({ chatId: CHAT, messages: [], hasOlder: false, hasNewer: false }),
  )

  await db.rawEvents.put(event('early', 1, { materialized: false }))
  await edge('not-materialized')
  await db.messagesView.bulkPut([message(3, { id: 'founding', type: 'genesis' }), message(4)])
  // The oldest row has no matching event in the raw log.
  await edge('end')
  // Now the oldest message has a place in the log, and the event at second 1, not yet
  // materialized, lies before it at second 3.
  await db.rawEvents.put(event('founding', 3))
  await edge('not-materialized')
  // The missing day is that of the oldest message, so once the early event is materialized,
  // unfetched history becomes the reason.
  setMissingHistory(CHAT, '2026-05-05')
  await db.rawEvents.update('early', { materialized: true })
  await edge('not-fetched')
  // The day after the oldest message does not count as missing before it. No table changes here,
  // so the view must notice the mark itself.
  setMissingHistory(CHAT, '2026-05-06')
  await edge('end')
  await db.chats.put({
    id: CHAT,
    retentionErasedUntilMs: 1,
    retention: { horizonDays: 30 },
  } as never)
  await edge('retention')
  // The rule has ended, but nobody has sent the erased messages again yet.
  await db.chats.update(CHAT, { retention: undefined })
  await edge('end')
  // With the two messages at seconds 3 and 4 this makes seven for a limit of 5, so older ones
  // exist and no reason is given.
  await db.messagesView.bulkPut(Array.from({ length: 5 }, (_, at) => message(at + 5)))
  await expectSoon((value) => expect(value).not.toHaveProperty('olderEdge'))
})

test('marks a message older than its chat as untrusted, and converts a forwarded timestamp to a Date', async () => {
  // The genesis is at second 5. The message at 1 is before it, and the one at 7 has an offset of
  // 5e6 microseconds, so its corrected time is second 2, before the genesis too.
  await db.messagesView.bulkPut([
    message(5, { type: 'genesis' }),
    message(1),
    // Sent by a clock that was ahead by more than the chat is old.
    message(7, { clockOffset: 5e6 }),
    message(6, { forwardedFrom: { originalTimestamp: new Date(7).toISOString() as never } }),
  ])
  const { expectSoon } = watch('timeline', { chat: CHAT, limit: 5 })
  await expectSoon((value) => expect(value?.messages).toHaveLength(4))
  await expectSoon((value) => {
    const [founding, old, corrected, forwarded] = value!.messages
    expect(founding).not.toHaveProperty('tsUntrusted')
    expect(old).toMatchObject({ id: 'm1', tsUntrusted: true })
    expect(corrected).toMatchObject({ id: 'm7', tsUntrusted: true })
    expect(forwarded?.forwardedFrom).toEqual({ originalTimestamp: new Date(7) })
  })
})

test('trusts the time of a message if only the uncorrected clock of its author was behind', async () => {
  // An offset of -10e6 microseconds puts the message at second 11, after the genesis at second 5.
  await db.messagesView.bulkPut([
    message(5, { type: 'genesis' }),
    message(1, { clockOffset: -10e6 }),
  ])
  const { expectSoon } = watch('timeline', { chat: CHAT, limit: 5 })
  await expectSoon((value) => {
    expect(value?.messages).toHaveLength(2)
    expect(value!.messages[1]).not.toHaveProperty('tsUntrusted')
  })
})

test('trusts the time of a message if only the uncorrected clock of the creator was ahead', async () => {
  // The genesis does not tell by how much.
  const join = { type: 'avatar_introduction', technicalData: { avatarDid: BORIS } } as const
  // The creator's own join has an offset of 3600 seconds, so his clock was an hour ahead and the
  // genesis marked 3600 belongs near second 0. Anna's message at second 9 is therefore later than
  // the chat, though its number is lower.
  await db.messagesView.bulkPut([
    message(3600, { type: 'genesis' }),
    message(3601, { ...join, senderAvatarId: 'avatar-boris', clockOffset: 3600e6 }),
    message(9, { senderAvatarId: 'avatar-anna' }),
  ])
  const { expectSoon } = watch('timeline', { chat: CHAT, limit: 5 })
  await expectSoon((value) => {
    expect(idsOf(value)).toEqual(['m3600', 'm3601', 'm9'])
    expect(value!.messages[2]).not.toHaveProperty('tsUntrusted')
  })
})

test('marks the own join as unaccepted until its event has been applied', async () => {
  const join = { type: 'avatar_introduction', senderAvatarId: 'avatar-anna' } as const
  await db.avatars.put({ id: 'avatar-anna', did: 'did:anna' } as AvatarRow)
  const fromLog = { ...join, senderAvatarId: 'did:anna' }
  await db.messagesView.bulkPut([message(1, join), message(2, join), message(3, fromLog)])
  await db.rawEvents.bulkPut([
    { id: 'm1', chatId: CHAT, materialized: true },
    { id: 'm2', chatId: CHAT, materialized: false },
    { id: 'm3', chatId: CHAT, materialized: false },
  ] as RawEventRow[])
  const { expectSoon } = watch('timeline', { chat: CHAT, limit: 5 })
  const areUnaccepted = (...expected: (true | undefined)[]) =>
    expectSoon((value) =>
      expect(value?.messages.map(({ unaccepted }) => unaccepted)).toEqual(expected),
    )
  await areUnaccepted(undefined, true, true)
  await db.rawEvents.update('m2', { materialized: true })
  await areUnaccepted(undefined, undefined, true)
})

test('shows the join that has let the user in, although an earlier one still waits', async () => {
  const join = { type: 'avatar_introduction', technicalData: { avatarDid: 'did:anna' } } as const
  await db.avatars.put({ id: 'avatar-anna', did: 'did:anna' } as AvatarRow)
  // The first message lies outside the window of 2, so there is an older one. m2 waits while m3 is
  // applied, so m3 is the join that counts and must not be marked as a repeat of m2.
  await db.messagesView.bulkPut([
    message(1),
    message(2, { ...join, senderAvatarId: 'avatar-anna' }),
    message(3, { ...join, senderAvatarId: 'did:anna' }),
  ])
  await db.rawEvents.bulkPut([event('m2', 2, { materialized: false }), event('m3', 3)])
  // The stays of the whole chat are looked at only if there are older messages.
  const { expectSoon } = watch('timeline', { chat: CHAT, limit: 2 })
  await expectSoon((value) => {
    expect(value?.messages).toMatchObject([{ id: 'm2', unaccepted: true }, { id: 'm3' }])
    expect(value?.messages[1]).not.toHaveProperty('repeated')
  })
})

test('does not tell a removed member who joins, until he is back', async () => {
  const join = { type: 'avatar_introduction' } as const
  const seat = {
    id: seatIdOf(CHAT, 'did:anna', 1),
    chatId: CHAT,
    avatarDid: 'did:anna',
    isActive: false,
    leftReason: 'removed',
    leftAt: message(3).createdAt,
  } as SeatRow
  await db.avatars.put({ id: 'avatar-anna', did: 'did:anna' } as AvatarRow)
  await db.chatIntroductions.put(seat)
  // The removed user is Anna. After her removal at second 3, the join of Boris at 4 must stay
  // hidden, while her own at 5 is shown.
  await db.messagesView.bulkPut([
    message(2, join),
    message(3, { type: 'participant_removed' }),
    message(4, join),
    message(5, { ...join, senderAvatarId: 'avatar-anna' }),
  ])
  const { expectSoon } = watch('timeline', { chat: CHAT, limit: 5 })
  await expectSoon((value) => expect(idsOf(value)).toEqual(['m2', 'm3', 'm5']))
  await db.chatIntroductions.update(seat.id, { isActive: true })
  await expectSoon((value) => expect(idsOf(value)).toEqual(['m2', 'm3', 'm4', 'm5']))
})

test('marks the joins of people who are in the chat already', async () => {
  const join = { type: 'avatar_introduction' } as const
  // Boris joins at 1 and is still in at 3, so m3 is a repeat. He leaves at 4, so m5 begins a new
  // stay.
  await db.messagesView.bulkPut([
    message(1, join),
    message(2),
    message(3, join),
    message(4, { type: 'leave' }),
    message(5, join),
  ])
  // The smaller window does not contain the join that began the stay.
  for (const limit of [9, 3]) {
    const { expectSoon } = watch('timeline', { chat: CHAT, limit })
    await expectSoon((value) =>
      expect(value?.messages.flatMap(({ id, repeated }) => (repeated ? id : []))).toEqual(['m3']),
    )
  }
})

test('marks a refused join once its sender has been invited, or has joined the reopened chat', async () => {
  const join = { type: 'avatar_introduction' } as const
  const access = (inviteMode: 'open' | 'closed') =>
    ({ type: 'access_change', technicalData: { inviteMode } }) as const
  const clara = { senderAvatarId: 'did:clara' }
  const invite = { type: 'invite', technicalData: { participantDid: 'did:dora' } } as const
  // Clara is in from second 2, so m8 is a repeat. Boris and Dora are refused at 4 and 5, since the
  // chat closed at 3. The invite at 6 settles Dora's attempt, and the reopening at 7 lets Boris in
  // at 9, which settles his. The window of 6 begins at m4, and there m5 is not expected to be
  // marked.
  await db.messagesView.bulkPut([
    message(1),
    message(2, { ...join, ...clara }),
    message(3, access('closed')),
    message(4, join),
    message(5, { ...join, senderAvatarId: 'did:dora' }),
    message(6, invite),
    message(7, access('open')),
    message(8, { ...join, ...clara }),
    message(9, join),
  ])
  // The smaller window does not contain the closing of the chat.
  for (const [limit, ...expected] of [
    [9, 'm4', 'm5', 'm8'],
    [6, 'm4', 'm8'],
  ]) {
    const { expectSoon } = watch('timeline', { chat: CHAT, limit: Number(limit) })
    await expectSoon((value) =>
      expect(value?.messages.flatMap(({ id, repeated }) => (repeated ? id : []))).toEqual(expected),
    )
  }
})

test('gives the events of a call that are outside the window, but no older calls', async () => {
  const day = 86_400
  const call = { type: 'call', call: { cid: 'c' } } as never
  const events = [-day, 1, 2, 6].map((second) => message(second, call))
  await db.messagesView.bulkPut([...events, message(3), message(4), message(5), message(7)])
  await db.rawEvents.bulkPut(
    events.map(({ id, createdAt }) =>
      event(id, 0, { streamType: 'calls', wallClockTime: createdAt }),
    ),
  )
  const beyondOf = (window: object, expected: string[] | undefined) =>
    watch('timeline', { chat: CHAT, limit: 2, ...window }).expectSoon((value) => {
      // No value at all would also have no callsBeyond, so without this line the cases that expect
      // undefined would pass before the first delivery.
      expect(value?.messages.length).toBeGreaterThan(0)
      expect(value?.callsBeyond?.map(({ id }) => id).sort()).toEqual(expected)
    })
  // The window holds m6 and m7. m1 and m2 of the same call are outside it, and the event a day
  // earlier is not expected, although it has the same cid.
  await beyondOf({}, ['m1', 'm2'])
  await beyondOf({ around: 'm1' }, ['m6'])
  await beyondOf({ around: 'm4' }, undefined)
  await beyondOf({ limit: 9 }, undefined)
})

test('reads call events outside the window again only once there are more of them', async () => {
  const call = { type: 'call', call: { cid: 'c' } } as never
  const save = async (second: number) => {
    const { id, createdAt } = message(second)
    await db.messagesView.put(message(second, call))
    await db.rawEvents.put(event(id, 0, { streamType: 'calls', wallClockTime: createdAt }))
  }
  await save(1)
  await save(4)
  // Set before the watch starts, so the first read of m1 is counted: that is the one call expected
  // after m4 is edited.
  const reading = vi.spyOn(db.messagesView, 'bulkGet')
  const { expectSoon } = watch('timeline', { chat: CHAT, limit: 1 })
  const beyond = (ids: string[], content: string) =>
    expectSoon((value) => {
      expect(value?.callsBeyond?.map(({ id }) => id).sort()).toEqual(ids)
      expect(value?.messages[0]?.content).toBe(content)
    })
  await beyond(['m1'], message(4).content)
  await db.messagesView.update('m4', { content: 'changed' })
  await beyond(['m1'], 'changed')
  expect(reading).toHaveBeenCalledTimes(1)
  await save(2)
  await beyond(['m1', 'm2'], 'changed')
})

test('limits reactions and receipts to the messages in the window', async () => {
  await db.messagesView.bulkPut(Array.from({ length: 6 }, (_, at) => message(at + 1)))
  // The id joins message and sender, so two people's receipts for m6 are separate rows. 'B.' is
  // the name stored with the row, expected as long as no other is found.
  const about = (messageId: string, senderDid = BORIS) => ({
    id: `${messageId} ${senderDid}`,
    chatId: CHAT,
    messageId,
    senderDid,
    senderName: 'B.',
  })
  const reaction = (messageId: string, at: number) => ({
    ...about(messageId),
    emoji: '🍵',
    createdAt: new Date(at),
  })
  const receipt = (messageId: string, senderDid?: string) => ({
    ...about(messageId, senderDid),
    readAt: new Date(1),
  })
  // The sender's clock was fast.
  const fast = { ...reaction('m6', 9), givenAt: new Date(7) }
  // The window of 2 holds m5 and m6, so m1 is left out. m6 is expected first: its givenAt of 7
  // counts instead of 9, and m5 has 8.
  await db.reactionsView.bulkPut([reaction('m1', 9), reaction('m5', 8), fast])
  await db.readReceiptsView.bulkPut([receipt('m3'), receipt('m6'), receipt('m6', 'did:anna')])

  const newest = watch('reactions', { chat: CHAT, limit: 2 })
  const around = watch('receipts', { chat: CHAT, limit: 2, around: 'm3' })
  const all = watch('receipts', { chat: CHAT })
  await newest.expectSoon((value) =>
    expect(value).toEqual({
      chatId: CHAT,
      reactions: ['m6', 'm5'].map((messageId, at) => ({
        messageId,
        emoji: '🍵',
        senderDid: BORIS,
        senderName: 'B.',
        createdAt: new Date(7 + at),
      })),
    }),
  )
  await around.expectSoon((value) =>
    expect(value?.receipts).toEqual([
      { messageId: 'm3', senderDid: BORIS, senderName: 'B.', readAt: new Date(1) },
    ]),
  )
  // Read times are equal, so the message id decides, and then the sender: did:anna comes before
  // did:boris.
  await all.expectSoon((value) =>
    expect(value?.receipts.map(({ messageId, senderDid }) => [messageId, senderDid])).toEqual([
      ['m3', BORIS],
      ['m6', 'did:anna'],
      ['m6', BORIS],
    ]),
  )

  // Now change a sender's name, delete a reaction, and move the window with a new message.
  await db.chatIntroductions.put({
    id: seatIdOf(CHAT, BORIS, 0),
    chatId: CHAT,
    avatarDid: BORIS,
    avatarName: 'Boris',
  } as never)
  await newest.expectSoon((value) =>
    expect(value?.reactions[0]).toMatchObject({ senderName: 'Boris' }),
  )
  await db.reactionsView.delete(`m6 ${BORIS}`)
  await newest.expectSoon((value) => expect(value?.reactions).toHaveLength(1))
  // The window moves to m6 and m7: m5 leaves it, and the reaction to m6 is already deleted.
  await db.messagesView.put(message(7))
  await newest.expectSoon((value) => expect(value?.reactions).toEqual([]))
  // m4 was in the window without a receipt, so a message that was found to have none must be read
  // again.
  await db.readReceiptsView.put(receipt('m4'))
  await around.expectSoon((value) => expect(value?.receipts).toHaveLength(2))
})

test("receipts that arrive before the window is loaded do not deliver the whole chat's receipts", async () => {
  await db.messagesView.bulkPut([message(1), message(2)])
  const receipt = (messageId: string) => ({
    id: messageId,
    chatId: CHAT,
    messageId,
    senderDid: BORIS,
    senderName: 'B.',
    readAt: new Date(1),
  })
  // Starts as an empty function so that TypeScript sees it assigned; the promise runs its callback
  // at once and puts resolve there.
  let read = () => {}
  const inWindow = new Promise<void>((resolve) => (read = resolve))
  // Kept before the spy replaces it, or the mock would call itself.
  const around = db.getMessagesAround
  vi.spyOn(db, 'getMessagesAround').mockImplementation(async (...asked) => {
    await inWindow
    return around.call(db, ...asked)
  })
  const all = watch('receipts', { chat: CHAT })
  const one = watch('receipts', { chat: CHAT, limit: 1, around: 'm2' })
  await db.readReceiptsView.bulkPut([receipt('m1'), receipt('m2')])
  // Both receipts are stored and read by now, while the other view still waits for its window.
  await all.expectSoon((value) => expect(value?.receipts).toHaveLength(2))
  read()
  await one.expectSoon((value) => expect(value).toBeDefined())
  // Looks at each delivered value and not just the last, as an early one with m1 would otherwise
  // be covered up.
  for (const { receipts } of one.values)
    expect(receipts.map(({ messageId }) => messageId)).toEqual(['m2'])
})
