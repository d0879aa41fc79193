/*
 * Runs `ReadCursorManager` against a real `ChatDatabase` to check how a chat's read position, its
 * stored unread count and its late messages depend on each other. Each test gets its own database
 * and manager from `beforeEach`, calls `init` with an identity, then stores messages and moves the
 * cursor through the helpers `arrive` and `read`. Counts are often written by a recount that
 * nobody awaits, so such checks poll instead of reading once. A reload is imitated by a second
 * manager on the same database, and another tab by two managers that are alive together.
 * `ReadPositionService` is put on top where positions travel between devices.
 */
import { liveQuery } from 'dexie'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { measureClock } from '@test/support/measure-clock'
import { sleep } from '@/base/sleep'
import { until } from '@test/support/until'
import { nowMicroseconds } from '@/protocol/time'
import type { MessageView } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import { READ_ON_SCREEN } from '@/storage/messages/read-cursors'
import { orderKeyNow } from '@/storage/messages/relay-clock'
import { newChatRow } from '@/storage/new-chat-row'
import type { ChatRow } from '@/storage/schema'
import { SelectedIdentity } from '@test/support/fakes/chat-ports'
import { ReadCursorManager } from './cursors'
import { ReadPositionService } from './read-position'

const CHAT = 'dev:tea:1'
const [ME, OTHER_ME, ANNA] = ['did:kiv:me', 'did:kiv:other-me', 'did:kiv:anna']
const ME_NOW = new SelectedIdentity({ id: 'avatar-me', did: ME, name: 'Me' })
const OTHER_ME_NOW = new SelectedIdentity({ id: 'avatar-other', did: OTHER_ME, name: 'Me' })
/**
 * In milliseconds, so `arrive(YEAR / 1000)` dates a message 366 days after START.
 */
const YEAR = 366 * 86_400_000
/**
 * An hour ago, so that seconds up to about 3600 lie in the past. The cursor is capped at the
 * current time, and a message dated ahead isn't counted yet, so small second numbers avoid both
 * effects.
 */
const START = Date.now() - 3_600_000
/**
 * Order key of a second after START. START is in milliseconds and keys are in microseconds:
 * `at(2)` is START * 1000 + 2,000,000.
 */
const at = (second: number) => (START + second * 1000) * 1000
const CALL = { cid: 'c', chatId: CHAT, initiator: ANNA, startedAt: START, participants: [] }

let db: ChatDatabase
let cursors: ReadCursorManager

beforeEach(async () => {
  // A random name keeps a database that is still being deleted from meeting the next test.
  db = new ChatDatabase(`cursors-${Math.random()}`)
  await db.chats.put(chatRow(CHAT))
  cursors = new ReadCursorManager()
})
afterEach(async () => {
  cursors.clear()
  vi.restoreAllMocks()
  await db.delete()
})

const chatRow = (id: string, rest: Partial<ChatRow> = {}): ChatRow =>
  newChatRow(id, { createdAt: new Date(START), ...rest })

const message = (second: number, rest: Partial<MessageView> = {}): MessageView => ({
  id: `m${second}`,
  chatId: CHAT,
  senderAvatarId: ANNA,
  type: 'text',
  content: 'tea',
  createdAt: new Date(START + second * 1000),
  ts: at(second),
  status: 'sent',
  ...rest,
})

/** Stores a message and reports it to the cursors, as the receive path does. */
async function arrive(second: number, rest: Partial<MessageView> = {}): Promise<boolean> {
  const row = message(second, rest)
  // The row must be stored first, because a recount counts what is in the database, not the
  // message that is passed on.
  await db.persistMessages([{ message: row }])
  return cursors.handleNewMessage(row)
}
/**
 * Without an origin the move counts as local. The message id is an ordinary one, not
 * READ_ON_SCREEN, which matters for late messages: the manager then leaves it to another device to
 * say what is late.
 */
const read = (second: number, origin?: 'remote') =>
  cursors.advanceCursor(CHAT, at(second), `m${second}`, origin)
const unread = async () => (await db.chats.get(CHAT))?.unreadCount

test("a cursor only moves forward, and the chat's unread count follows it", async () => {
  // Before `init` there is no current identity, hence no reader, and the cursor can't move.
  expect(await read(1)).toBe(false)
  cursors.init(db, ME_NOW)
  const heard: number[] = []
  cursors.onLocalAdvance((_, key) => heard.push(key))
  await db.persistMessages([1, 2, 3, 4].map((second) => ({ message: message(second) })))

  // The moves start together but run one at a time per chat, in call order. 1 and 3 advance, 2 is
  // then behind 3 and returns false, and 4 advances as a remote move, which local listeners don't
  // hear.
  const moves = await Promise.all([read(1), read(3), read(2), read(4, 'remote')])
  expect(moves).toEqual([true, true, false, true])
  expect([cursors.position(CHAT), heard]).toEqual([at(4), [at(1), at(3)]])
  expect(await arrive(5)).toBe(true)
  await expect.poll(unread).toBe(1)
  await cursors.markChatFullyRead(CHAT)
  expect([await unread(), cursors.getCursor(CHAT)?.lastReadMsgId]).toEqual([0, 'm5'])

  // Each identity has its own cursor.
  cursors.init(db, OTHER_ME_NOW)
  // Cursors are held under chat and reader DID, and `init` forgets only the readers. The other
  // identity therefore starts at 0, while the first one's position is still in memory when it
  // comes back.
  expect(cursors.position(CHAT)).toBe(0)
  cursors.init(db, ME_NOW)
  expect(cursors.position(CHAT)).toBe(at(5))
})

test('a chat is read by the identity that it belongs to, also while another one is current', async () => {
  const identity = (id: string, did: string) => ({ id, did, localUserId: 'u', name: id })
  const keys = { coldKeyId: '', currentHotKeyId: '', createdAt: new Date(), isDefault: false }
  await db.avatars.add({ ...identity('avatar-me', ME), ...keys })
  // Ties the chat to the first identity. From here on that one is the chat's reader, whichever
  // identity `init` is given.
  await db.chats.update(CHAT, { participantAvatarId: 'avatar-me' })
  cursors.init(db, ME_NOW)
  await read(1)
  cursors.init(db, OTHER_ME_NOW)
  const service = new ReadPositionService(cursors)
  const sendEnvelope = vi.fn(() => Promise.resolve())
  const writer = vi.fn()
  service.init({ sendEnvelope, getCurrentDid: () => OTHER_ME })
  service.setCollectionWriter(writer)

  // ME is not the current identity, but it is the reader here, so its own message must not make
  // the chat unread.
  expect(await arrive(2, { senderAvatarId: ME })).toBe(false)
  expect(await arrive(3)).toBe(true)
  expect(await read(3)).toBe(true)
  await service.sendAndClear(CHAT)
  // `S` names the chat's reader, although `getCurrentDid` returns the other identity. With the
  // current DID, the position would be credited to an identity that isn't in the chat.
  expect(sendEnvelope).toHaveBeenCalledWith({ T: 'RP', S: ME, lrt: at(3) }, CHAT)
  expect(writer).not.toHaveBeenCalled()
  await arrive(4)
  await service.handleIncoming(CHAT, ME, at(4))

  // After a reload, the other identity is the current one.
  cursors = new ReadCursorManager()
  cursors.init(db, ME_NOW)
  expect(await cursors.recountChat(CHAT)).toBe(0)
  // Found under ME in the database, which shows that the moves made while the other identity was
  // current were stored for the reader.
  expect((await cursors.loadCursor(CHAT))?.lastReadTs).toBe(at(4))
})

test('handleNewMessage returns whether a message makes its chat unread', async () => {
  cursors.init(db, ME_NOW)
  // Second 10 is the boundary for what follows: 11 is ahead of it and unread, 9 is behind it. 12
  // and 13 are ahead too but are the reader's own, once by DID and once by avatar id.
  await read(10)
  expect(await arrive(11)).toBe(true)
  expect(await arrive(12, { senderAvatarId: ME })).toBe(false)
  expect(await arrive(13, { senderAvatarId: 'avatar-me' })).toBe(false)
  expect(await arrive(14, { type: 'avatar_introduction' })).toBe(false)
  expect(await arrive(9)).toBe(false)
  // Sent before the read position, by a clock that is 10 s fast.
  expect(await arrive(15, { clockOffset: 10_000_000 })).toBe(false)

  const callRow = { type: 'call', call: { ...CALL, media: 'audio' } } as const
  // For a call, `handleNewMessage` compares a fresh count with the stored one. Pending recounts
  // could leave the stored count behind, so it is brought up to date first: 1, for m11.
  await cursors.recountChat(CHAT)
  expect(await arrive(16, callRow)).toBe(true)
  // The same call rings again. It has the same `cid`, so the count doesn't rise, and without
  // `endedTs` it isn't an end either.
  expect(await arrive(17, callRow)).toBe(false)
  const redial = { ...callRow.call, cid: 'redial', isRedial: true } as const
  expect(await arrive(17, { ...callRow, call: redial })).toBe(false)
  // The user learns of a call's end only if nobody has answered it.
  const end = { ...callRow.call, durationSec: 17, endedTs: START + 17_000 }
  // Two participants mean that the call was answered. `end` has none, so it is reported as missed.
  const talk = { ...end, participants: [ANNA, 'did:kiv:boris'] }
  expect(await arrive(17, { ...callRow, id: 'end of a talk', call: talk })).toBe(false)
  expect(await arrive(17, { ...callRow, id: 'missed', call: end })).toBe(true)
  // m11 and the call. The call's several events count as one.
  expect(await unread()).toBe(2)
  // The user joins the call on another device.
  const joined = { ...callRow, type: 'call_participation', senderAvatarId: ME } as const
  expect(await arrive(18, joined)).toBe(false)
  // Joining gives false, since the event is the reader's own, but it still triggers a recount that
  // drops the call and leaves m11.
  await expect.poll(unread).toBe(1)

  // After a reload the stored cursor still applies.
  cursors = new ReadCursorManager()
  cursors.init(db, ME_NOW)
  // The new manager holds no cursor, so it has to load position 10 from the database. Taking a
  // missing cursor for 0 would make message 8 unread.
  expect(await arrive(8)).toBe(false)

  // A caller who closed the app while it rang tells of the end once it is open again.
  const missed = { ...callRow.call, cid: 'missed', startedAt: START + 20_000, durationSec: 0 }
  // The ends tried below come 580, 45 and 47 seconds after the call started at second 20. Only the
  // first of them isn't reported.
  const endAt = (seconds: number) =>
    arrive(seconds, { ...callRow, call: { ...missed, endedTs: START + seconds * 1000 } })
  await read(20)
  expect(await endAt(600)).toBe(false)
  expect(await endAt(65)).toBe(true)
  // Opening the microphone and noticing the time take a moment.
  await read(66)
  expect(await endAt(67)).toBe(true)
})

test('a message that arrives after later ones were read is unread until the chat is read again', async () => {
  cursors.init(db, ME_NOW)
  const late = message(5)
  await db.persistMessages([{ message: late }, { message: message(8) }])
  await read(9, 'remote')
  // The last read came from another device and that device has told nothing about late messages,
  // so this one can't claim that m5 is unread.
  expect(await cursors.handleLateMessage(late)).toBe(false)
  // Reading on this device's screen lets it decide for itself what is late.
  await cursors.advanceCursor(CHAT, at(10), READ_ON_SCREEN)
  expect(await cursors.handleLateMessage(message(6, { senderAvatarId: ME }))).toBe(false)
  expect(await cursors.handleLateMessage(message(11))).toBe(false)
  expect(await cursors.handleLateMessage(late)).toBe(true)
  // Only m5 is counted. m8 lies behind the cursor as well, but it was never reported as late.
  await expect.poll(unread).toBe(1)

  // After a reload too, and the same message counts once.
  cursors.clear()
  cursors.init(db, ME_NOW)
  await cursors.handleLateMessage(late)
  expect(await cursors.recountChat(CHAT)).toBe(1)
  // `readAt` is the read position plus one microsecond, here `at(10) + 1`. The cursor only moves
  // forward, so marking late messages as read at the same position would be refused.
  const { from, readAt } = cursors.lateMessages(CHAT)!
  expect(from).toBe(at(5))

  const heard: number[] = []
  cursors.onLocalAdvance((_, key) => heard.push(key))
  await cursors.advanceCursor(CHAT, readAt, '')
  expect([await unread(), cursors.lateMessages(CHAT), heard]).toEqual([0, undefined, [readAt]])
})

test('a message that is late on another device stays read if the user has read it on this one', async () => {
  cursors.init(db, ME_NOW)
  const rows = [message(5), message(12), message(20)]
  await db.persistMessages(rows.map((each) => ({ message: each })))
  await cursors.advanceCursor(CHAT, at(10), READ_ON_SCREEN)
  // Moves the cursor to 20 on behalf of another device. What was read on this screen still ends at
  // 10.
  await read(20, 'remote')
  expect(await unread()).toBe(0)
  await cursors.followLateElsewhere(CHAT, { readAt: at(20), ids: ['m5', 'm12', 'm15'] })
  // m5 was within what this screen had shown, and m15 isn't stored here yet, which leaves m12. The
  // mark is followed because its `readAt` equals the cursor's position.
  expect(cursors.lateMessages(CHAT)).toMatchObject({ from: at(12), to: at(12) })

  await db.persistMessages([{ message: message(15) }, { message: message(16) }])
  // The remembered mark is applied again now that m15 is here. It doesn't name m16, so the result
  // for that one is false, although m15 becomes late in this very call.
  expect(await cursors.handleLateMessage(message(16))).toBe(false)
  expect(await cursors.handleLateMessage(message(15))).toBe(true)
  expect(await cursors.recountChat(CHAT)).toBe(2)
  // A move without a list of late messages read counts them all as read, here m12 and m15.
  await read(21, 'remote')
  expect(await unread()).toBe(0)
})

test('tells the other devices again what came late if one that has read less has replaced that', async () => {
  cursors.init(db, ME_NOW)
  await db.persistMessages([{ message: message(5) }])
  await cursors.advanceCursor(CHAT, at(10), READ_ON_SCREEN)
  await cursors.handleLateMessage(message(5))
  const told: number[] = []
  // Subscribed after `handleLateMessage`, which itself emits. Of the three marks only 8 is behind
  // the cursor at 10, so just that one makes this device tell its own state again.
  cursors.onLate(({ lastReadTs }) => told.push(lastReadTs))
  for (const second of [10, 12, 8])
    await cursors.followLateElsewhere(CHAT, { readAt: at(second), ids: ['m5'] })
  expect(told).toEqual([at(10)])
})

test('another tab learns what has come late, and can mark it as read', async () => {
  const otherTab = new ReadCursorManager()
  // `afterEach` clears only the manager in `cursors`, so a second one has to end its own database
  // subscription.
  onTestFinished(() => otherTab.clear())
  for (const tab of [cursors, otherTab]) tab.init(db, ME_NOW)
  await otherTab.advanceCursor(CHAT, at(10), READ_ON_SCREEN)
  await db.persistMessages([{ message: message(5) }])
  await cursors.handleLateMessage(message(5))
  // The news arrives through the watched cursor table. A tab rereads only cursors that it already
  // holds, which this one does since its own advance. The position is unchanged, so the cursor is
  // accepted because its number of late messages differs.
  await expect.poll(() => otherTab.lateMessages(CHAT)).toMatchObject({ from: at(5) })
  await otherTab.advanceCursor(CHAT, otherTab.lateMessages(CHAT)!.readAt, READ_ON_SCREEN)
  expect(await unread()).toBe(0)
  await expect.poll(() => cursors.lateMessages(CHAT)).toBeUndefined()
})

test.each([
  ['in which the chat was read meanwhile', false, 0],
  ['which has counted one more message', true, 2],
])('a count does not replace that of another tab %s', async (_, hasMore, count) => {
  const otherTab = new ReadCursorManager()
  onTestFinished(() => otherTab.clear())
  for (const tab of [cursors, otherTab]) tab.init(db, ME_NOW)
  await read(1)
  await db.persistMessages([{ message: message(2) }])
  // Bound before the spy is set, so the replacement can call the real method.
  const countUnread = db.countUnread.bind(db)
  // Holds back the first tab's result until the other tab has stored its own. The replacement
  // applies once, so the other tab's count inside it is real. The first tab comes back with 1, for
  // m2, while the right number is by then 0 or 2.
  vi.spyOn(db, 'countUnread').mockImplementationOnce(async (...args) => {
    const counted = await countUnread(...args)
    if (hasMore) await db.persistMessages([{ message: message(3) }])
    await (hasMore
      ? otherTab.recountChat(CHAT)
      : otherTab.advanceCursor(CHAT, at(2), READ_ON_SCREEN))
    return counted
  })
  await cursors.recountChat(CHAT)
  await cursors.flushRecounts()
  expect(await unread()).toBe(count)
})

test('late messages that were deleted, or whose author is blocked, are not late any more', async () => {
  cursors.init(db, ME_NOW)
  await cursors.advanceCursor(CHAT, at(10), READ_ON_SCREEN)
  const late = [message(4), message(5, { senderAvatarId: 'did:kiv:spam' }), message(6), message(7)]
  await db.persistMessages(late.map((each) => ({ message: each })))
  await cursors.handleLateMessages(CHAT, late)
  expect(await cursors.recountChat(CHAT)).toBe(4)

  await db.messagesView.update('m4', { isDeleted: true })
  await db.messagesView.delete('m7')
  db.blockedPeople.add('did:kiv:spam')
  // Three of the four drop out: m4 is flagged as deleted, m7 has no row any more and the author of
  // m5 is blocked. m6 is left.
  expect(await cursors.recountChat(CHAT)).toBe(1)
  // The recount has no access to the manager's cursors. The shorter list reaches them through the
  // watched table, hence the poll.
  await expect.poll(() => cursors.lateMessages(CHAT)).toMatchObject({ from: at(6), to: at(6) })
  expect(await cursors.recountChat(CHAT)).toBe(1)
})

test.each<[string, Partial<MessageView>]>([
  ['message', {}],
  ['call', { type: 'call', call: { ...CALL, media: 'audio' } }],
])('the badge of a chat does not flash for a %s that is read at once', async (_, facts) => {
  cursors.init(db, ME_NOW)
  await read(1)
  // Makes 0 the stored count before the subscription starts, so any other value in `seen` is a
  // flash.
  await cursors.recountChat(CHAT)
  const news = { ...message(2), ...facts }
  await db.persistMessages([{ message: news }])
  const seen: unknown[] = []
  const stop = liveQuery(unread).subscribe((count) => seen.push(count))
  // The delayed count must not run before the message is read, however slow the machine is.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  // The second argument says that the user is watching, so the recount is queued instead of run
  // soon. The call also returns true: its fresh count of 1 exceeds the stored 0, but isn't
  // written.
  expect(await cursors.handleNewMessage(news, true)).toBe(true)
  // Database round trips give the live query time to report a count that was written too early.
  for (let turn = 0; turn < 20; turn++) await db.chats.count()
  await read(2)
  await cursors.flushRecounts()
  stop.unsubscribe()
  // Compared as sets, since the live query may report the same count more than once.
  expect(new Set(seen)).toEqual(new Set([0]))
})

test('hundreds of messages that arrive after later ones were read are all unread', async () => {
  cursors.init(db, ME_NOW)
  await cursors.advanceCursor(CHAT, at(1000), READ_ON_SCREEN)
  // Seconds 0 to 299, far behind the cursor at 1000.
  const missed = Array.from({ length: 300 }, (_, second) => message(second))
  await db.persistMessages(missed.map((each) => ({ message: each })))
  await cursors.handleLateMessages(CHAT, missed)
  expect(await cursors.recountChat(CHAT)).toBe(300)
})

test('a message dated ahead of the clock counts when its time has come, or the clock is corrected', async () => {
  cursors.init(db, ME_NOW)
  await read(1)
  // Converts a distance from the current time into seconds after START, as `arrive` expects. The
  // results are fractions, and so are the message ids made from them.
  const secondsAhead = (seconds: number) => (Date.now() - START) / 1000 + seconds
  const lastMessageId = async () => (await db.chats.get(CHAT))?.lastMessageId
  const [soon, later] = [secondsAhead(3.5), secondsAhead(60)]
  await arrive(2)
  for (const second of [later, soon]) await arrive(second)
  // Neither of the two messages ahead of the clock counts yet, nor may one become the chat's last
  // message.
  expect([await cursors.recountChat(CHAT), await lastMessageId()]).toEqual([1, 'm2'])
  await expect.poll(unread).toBe(2)
  expect(await lastMessageId()).toBe(`m${soon}`)

  // The relay's clock shows that this device's is a minute slow.
  measureClock(-60_000)
  await expect.poll(unread).toBe(3)
  expect(await lastMessageId()).toBe(`m${later}`)
})

test('a message dated next year neither moves the cursor into the future nor stays unread', async () => {
  cursors.init(db, ME_NOW)
  await read(1)
  await arrive(YEAR / 1000)
  // The newest row is the one dated next year. Its key is replaced by the current time, or each
  // message until then would count as read.
  await cursors.markChatFullyRead(CHAT)
  expect(cursors.position(CHAT)).toBeLessThanOrEqual(orderKeyNow(CHAT))
  expect(await unread()).toBe(0)
  // Freezes the clock a minute ahead. Second 3630 is about 30 seconds after the tests were loaded,
  // thus after the capped cursor and before the frozen time.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
  expect(await arrive(3630)).toBe(true)
  await expect.poll(unread).toBe(1)
})

test.each([
  ['without a time of the invite', {}, undefined],
  ['with an older invite', { invitedAtKey: at(5) }, at(5)],
  ['with an invite from the future', { invitedAtKey: at(YEAR) }, undefined],
])('a joined chat starts as read: %s', async (_, options, expected) => {
  measureClock(60_000)
  // There is no database yet, so the options are only kept, and `init` replays them without
  // waiting. `early` resolves before the cursor exists, which is why the position is polled.
  const early = cursors.markJoinRead(CHAT, options)
  cursors.init(db, ME_NOW)
  await early
  await expect.poll(() => cursors.position(CHAT)).toBeGreaterThan(0)
  // The device's clock is a minute fast, and the position has to follow the corrected time.
  const now = nowMicroseconds() - 60_000_000
  if (expected) expect(cursors.position(CHAT)).toBe(expected)
  else expect(Math.abs(cursors.position(CHAT) - now)).toBeLessThan(2_000_000)
  const place = cursors.position(CHAT)
  // An invite at 7 is ahead of the cursor at 5, yet nothing moves: a chat that already has a read
  // position isn't marked by joining.
  await cursors.markJoinRead(CHAT, { invitedAtKey: at(7) })
  expect(cursors.position(CHAT)).toBe(place)
})

test('queued recounts run once per chat, most recent first, and survive a reload', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  await db.chats.bulkPut([chatRow('a'), chatRow('b'), chatRow('log', { isSystem: true })])
  cursors.queueRecount('a')
  cursors.init(db, ME_NOW)
  const counts = vi.spyOn(db, 'countUnread')
  for (const chatId of ['b', 'a', 'log', CHAT, 'b']) cursors.queueRecount(chatId)
  // Fails just the first count, which is that of `b`, because `b` was queued last.
  counts.mockRejectedValueOnce(new Error('closed'))
  await cursors.flushRecounts()
  // `b` and `a` were queued twice but are counted once, and the system chat isn't counted at all.
  expect(counts.mock.calls.map(([chatId]) => chatId)).toEqual(['b', CHAT, 'a'])
  expect(console.error).toHaveBeenCalledWith(
    expect.stringContaining('не удался'),
    'b',
    Error('closed'),
  )
  const marks = async () =>
    (await db.chats.toArray()).filter((chat) => chat.unreadStaleAt).map(({ id }) => id)
  // The mark stays where the count failed, so that a later start can find the chat.
  expect(await marks()).toEqual(['b'])

  cursors.clear()
  cursors = new ReadCursorManager()
  cursors.init(db, ME_NOW)
  await cursors.resumeRecounts()
  await cursors.flushRecounts()
  expect(await marks()).toEqual([])
})

test('a recount interrupted after the cursor moved is finished on the next start', async () => {
  cursors.init(db, ME_NOW)
  await read(1)
  await arrive(2)
  await expect.poll(unread).toBe(1)
  // A count that never settles stands for an app that is closed in the middle of one.
  vi.spyOn(db, 'countUnread').mockReturnValue(new Promise(() => {}))
  // Not awaited, because it can't finish. The cursor is written in a transaction before the count
  // begins, so the poll below sees it.
  void read(2)
  await expect.poll(async () => (await db.getReadCursor(CHAT, ME))?.lastReadTs).toBe(at(2))
  vi.restoreAllMocks()

  // A separate manager is needed, as the old one's queue for this chat is still held up by the
  // unfinished move.
  const afterReload = new ReadCursorManager()
  afterReload.init(db, ME_NOW)
  await afterReload.resumeRecounts()
  await afterReload.flushRecounts()
  expect(await unread()).toBe(0)
  afterReload.clear()
})

test('the read position saved at opening ignores later reads and never goes back', async () => {
  cursors.init(db, ME_NOW)
  await read(1)
  expect([cursors.getOpenSnapshot(CHAT), cursors.getOpenedAt(CHAT)]).toEqual([0, 0])
  cursors.snapshotForChat(CHAT)
  await read(5)
  expect(cursors.getOpenSnapshot(CHAT)).toBe(at(1))
  // Starting from 1: 0 is behind, 3 moves the divider, NaN is refused as not finite, and 2 is
  // behind 3.
  const moves = [at(0), at(3), NaN, at(2)].map((key) => cursors.moveOpenSnapshot(CHAT, key))
  expect([moves, cursors.getOpenSnapshot(CHAT)]).toEqual([[false, true, false, false], at(3)])
  cursors.clearChat(CHAT)
  expect([cursors.getOpenedAt(CHAT), cursors.position(CHAT)]).toEqual([0, 0])
})

test("sends the read position to the current identity's other devices, and applies theirs", async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  cursors.init(db, ME_NOW)
  const service = new ReadPositionService(cursors)
  let did = ME
  let isEnabled = true
  const sendEnvelope = vi.fn(() => Promise.resolve())
  service.init({ sendEnvelope, getCurrentDid: () => did, isEnabled: () => isEnabled })
  const writer = vi.fn()
  service.setCollectionWriter(writer)

  // Nothing has been read yet, so nothing is sent. The number of calls checked below depends on
  // that.
  await service.sendPosition(CHAT)
  await read(1)
  sendEnvelope.mockRejectedValueOnce(new Error('offline'))
  await service.sendPosition(CHAT)
  await Promise.all([service.sendPosition(CHAT), service.sendPosition(CHAT)])
  // The failed attempt and one more. A failure leaves the position to be sent again, and of two
  // simultaneous requests only one sends it.
  expect(sendEnvelope).toHaveBeenCalledTimes(2)
  await service.sendAndClear(CHAT)
  expect(sendEnvelope).toHaveBeenLastCalledWith({ T: 'RP', S: ME, lrt: at(1) }, CHAT)

  isEnabled = false
  await service.sendAndClear(CHAT)
  // Only positions from the reader's own identity are applied. ANNA's 9 is ignored, 3 moves the
  // cursor and 2 is behind it.
  await service.handleIncoming(CHAT, ANNA, at(9))
  await service.handleIncoming(CHAT, ME, at(3))
  await service.handleIncoming(CHAT, ME, at(2))
  // `sendAndClear` made the third call. While disabled, no envelope goes out, but incoming
  // positions still apply.
  expect([cursors.position(CHAT), sendEnvelope.mock.calls.length]).toEqual([at(3), 3])
  expect(writer.mock.calls).toEqual([[CHAT, at(1)]])
  // The collection writer gets position 3 although envelopes are disabled.
  await service.sendPosition(CHAT)
  service.setCollectionWriter(null)
  await read(4)
  expect(writer.mock.calls).toEqual([
    [CHAT, at(1)],
    [CHAT, at(3)],
  ])

  did = OTHER_ME
  isEnabled = true
  cursors.init(db, OTHER_ME_NOW)
  await read(1)
  await service.sendAndClear(CHAT)
  expect(sendEnvelope).toHaveBeenLastCalledWith({ T: 'RP', S: OTHER_ME, lrt: at(1) }, CHAT)
})

test('removes the notification of a push once all in the chat was read on another device', async () => {
  const close = vi.fn()
  const getNotifications = async () => [{ tag: `kiv-chat-${CHAT}`, close }]
  const serviceWorker = { getRegistration: async () => ({ getNotifications }) }
  vi.stubGlobal('navigator', { serviceWorker })
  onTestFinished(() => void vi.unstubAllGlobals())
  cursors.init(db, ME_NOW)
  await arrive(5)
  // m5 is still unread after this, so the notification has to stay.
  await read(4, 'remote')
  // The notification is closed without being awaited, so a wrong call would show only after a turn
  // of the event loop.
  await sleep(0)
  expect(close).not.toHaveBeenCalled()
  await read(6, 'remote')
  await until(() => expect(close).toHaveBeenCalled())

  await cursors.advanceCursor(CHAT, at(9), READ_ON_SCREEN)
  const late = message(8)
  await db.persistMessages([{ message: late }])
  expect(await cursors.handleLateMessage(late)).toBe(true)
  close.mockClear()
  // Reading late messages elsewhere brings the count to 0 without moving the cursor, and that too
  // has to close the notification.
  await cursors.removeLate(CHAT, [late.id])
  await until(() => expect(close).toHaveBeenCalled())
  expect([await unread(), cursors.position(CHAT)]).toEqual([0, at(9)])
})
