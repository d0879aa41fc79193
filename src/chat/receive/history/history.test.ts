/*
 * Drives whole chat clients through the receiving of synced history and compares the log,
 * timeline, roster and unread state they end up with. Anna usually produces real events, which
 * reach Boris by one of three ways: pending rows put straight into his log, rows handed to
 * `handleSyncedEvents`, or live delivery. The tests differ in the order, damage or timing of those
 * events, since the outcome must not depend on it. Applying goes on in the background in places,
 * so expectations that may not hold at once are wrapped in `until`. Where even a brief wrong state
 * matters, spies on the storage writes are examined instead of the final timeline.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { deliver, createChat, join, bootstrapGuest } from '@test/support/chat/guest'
import { membersOf, readMessages } from '@test/support/chat/joining'
import { testRelay } from '@test/support/relay/relay-client'
import { Writer } from '@test/support/chat/writer'
import { until } from '@test/support/until'
import { sleep } from '@/base/sleep'
import { buildReactionEnvelope } from '@/protocol/events/builders'
import { opaqueId } from '@/protocol/encoding'
import type { RawEventRow } from '@/storage/schema'
import { orderKeyOf } from '@/storage/messages/order'
import { READ_ON_SCREEN } from '@/storage/messages/read-cursors'
import { clockOffsets } from '@/storage/messages/relay-clock'
import { SYNC_SLICE_SIZE } from '../slices'

let anna: Writer
let boris: Writer

// The clock offsets live in a shared module, so a sample noted by one test would shift the message
// times of the next. The console spies also record their calls, and the verification test reads
// the warnings from there.
beforeEach(async () => {
  clockOffsets.reset()
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  ;[anna, boris] = [await Writer.named('anna'), await Writer.named('boris')]
})

/** Copies Anna's log of a chat into Boris's log as pending events, newest first. */
async function copyLog(chatId: string, change: (row: RawEventRow) => RawEventRow = (row) => row) {
  const rows = await anna.db.rawEvents.where({ chatId }).sortBy('timestamp')
  // `materialized` is set after `change` has run, so a changed row is pending whatever the
  // callback returns.
  const copies = rows.reverse().map((row) => ({ ...change(row), materialized: false }))
  await boris.db.saveRawEventsTracked(copies)
}

it('bootstraps a chat from its logged genesis and join events, including our own join', async () => {
  const chatId = await createChat(anna)
  await join(boris, chatId, await bootstrapGuest(anna, boris, chatId))
  // Bootstrapping leaves two pending events in Boris's log, as the coalescing test below confirms,
  // and his own join is the third.
  expect(await boris.service.materializeBacklog(chatId)).toBe(3)
  expect(await boris.db.pendingRawEvents(chatId)).toEqual([])
  expect(await boris.db.chats.get(chatId)).toMatchObject({ name: 'Tea', encryptionMode: 'basic' })
  const roster = await boris.service.state.membershipCache.ensureLoaded(chatId, boris.db)
  expect(roster.activeCount()).toBe(2)
  // `deliver` takes the receiver first. Anna must get Boris's join before his message, or its
  // sender would not be a member for her.
  await deliver(anna, boris)
  await boris.service.sendMessage('Hello', chatId)
  await deliver(anna, boris)
  expect(await readMessages(anna.service, chatId)).toMatchObject([{ text: 'Hello' }])
})

it('keeps out who joined while the chat was closed, although its creator was unknown until then', async () => {
  const [chatId, zoe] = [await createChat(anna), await Writer.named('zoe')]
  const inviteToken = await bootstrapGuest(anna, zoe, chatId)
  // Zoe got her token while the chat was open but joins after this, so Anna refuses her. The chat
  // is then opened again, which makes the final invite mode the wrong one to judge her join by.
  await anna.service.setChatInviteMode(chatId, 'closed')
  await join(zoe, chatId, inviteToken)
  await deliver(anna, zoe)
  await anna.service.setChatInviteMode(chatId, 'open')

  await bootstrapGuest(anna, boris, chatId)
  // Boris gets the events newest first and knows no member yet, so the join cannot be settled when
  // the slice is decoded. `verifyInTurn` has to judge it at its place in the order, while the chat
  // is closed. Judged a pass later, it would meet the reopened chat and let Zoe in.
  await copyLog(chatId)
  // Two bootstrap events, two changes of the invite mode and Zoe's join make five. Her join counts
  // here although it gives her no seat.
  expect(await boris.service.materializeBacklog(chatId)).toBe(5)
  for (const { service } of [anna, boris])
    expect(await membersOf(service, chatId)).toMatchObject([{ name: 'anna' }])
})

it('takes back the seat and the messages of a guest whose join overtook the closing of the chat', async () => {
  const [chatId, zoe] = [await createChat(anna), await Writer.named('zoe')]
  await bootstrapGuest(anna, boris, chatId)
  const inviteToken = await bootstrapGuest(anna, zoe, chatId)
  await anna.service.setChatInviteMode(chatId, 'closed')
  await join(zoe, chatId, inviteToken)
  // Neither Boris nor Zoe has received the closing yet, so both still regard the chat as open and
  // Zoe can write to it.
  for (const { service } of [boris, zoe]) await service.materializeBacklog(chatId)
  await zoe.service.sendMessage('Hello', chatId)
  await deliver(boris, zoe)
  const names = async () => (await membersOf(boris.service, chatId)).map(({ name }) => name).sort()
  // Boris has to seat Zoe and show her message first. Without this wait, the empty results further
  // down could also come from events that were never applied.
  await until(async () => expect(await names()).toEqual(['anna', 'zoe']))
  await until(async () => expect(await readMessages(boris.service, chatId)).toHaveLength(1))

  // This brings the closing, which is older than Zoe's join. Boris must now undo what he had
  // rightly accepted on the knowledge he had.
  await deliver(boris, anna)
  await until(async () => expect(await names()).toEqual(['anna']))
  await until(async () => expect(await readMessages(boris.service, chatId)).toEqual([]))
})

it('gives a late joiner the full history, whatever order the events arrive in', async () => {
  const relay = await testRelay()
  relay.set({ replayMs: 0 })
  const names = ['anna', 'boris', 'vera', 'gleb', 'dora']
  const people = await Promise.all(names.map((name) => ChatClient.named(name, relay)))
  const [host, friend, leaver, removed, late] = people as [
    ChatClient,
    ChatClient,
    ChatClient,
    ChatClient,
    ChatClient,
  ]
  const chat = await host.create({ encryptionMode: 'basic', inviteMode: 'open' })
  const seen = async (client: ChatClient, count: number) =>
    until(async () => expect(await client.messages(chat)).toHaveLength(count))

  // Each guest speaks while being a member. Two of them are gone later, and their greetings must
  // still verify for somebody who sees the whole history at once.
  for (const guest of [friend, leaver, removed]) {
    await host.admit(guest, chat)
    await until(async () => expect((await host.members(chat)).length).toBeGreaterThan(1))
    await guest.say(chat, 'Hello')
  }
  await seen(host, 3)
  await leaver.service.sendLeaveEvent(chat)
  // The host and three guests make four members, so three remain once the leave event is applied.
  await until(async () => expect(await host.members(chat)).toHaveLength(3))
  await host.service.removeParticipant(chat, removed.did)
  await Promise.all(Array.from({ length: 90 }, (_, each) => host.say(chat, `line ${each}`)))
  const [first, second] = await host.messages(chat)
  // An edit keeps the number of messages, while the deleted one below is not counted.
  const draft = await host.say(chat, 'draft')
  await host.service.editMessage(draft, 'final')
  await host.service.deleteMessage(await host.say(chat, 'secret'))
  for (const { id } of [first!, second!])
    await host.service.sendReactionEnvelope(buildReactionEnvelope(host.did, id, '🫖'), chat)
  // Three greetings, 90 lines and the edited draft make 94. Waiting for the friend also ensures
  // that the messages have spread before the late joiner is admitted.
  await seen(friend, 94)

  await host.admit(late, chat)
  const { pos } = (await host.db.messagesView.get(first!.id))!
  // The cursor is put on the first message before any history is applied, so the unread count has
  // to be worked out from a position whose message is not there yet.
  await late.db.advanceReadCursor(chat, late.did, pos!, first!.id)
  const rotate = vi.spyOn(late.service, 'rotateChatKey')
  // Sorting by id gives an order unrelated to time, so joins, keys and messages are mixed across
  // slices.
  const log = await host.db.rawEvents.where({ chatId: chat }).sortBy('id')
  const fresh = await late.db.logRawEventsIfAbsent(log)
  // With no more rows than one slice holds, nothing would be tested about events that depend on a
  // later slice.
  expect(fresh.length).toBeGreaterThan(SYNC_SLICE_SIZE)
  // The same rows are applied by two batches at once, in opposite orders, while a live message
  // comes in between. The batches compete for the same messages, and each must cope with rows that
  // the other has already applied.
  const twice = [fresh, [...fresh].reverse()]
  const written = vi.spyOn(late.db, 'persistMessages')
  const batches = twice.map((rows) => late.service.handleSyncedEvents(chat, rows))
  await friend.say(chat, 'live')
  await Promise.all(batches)

  // The live message is added to the 94 earlier ones.
  await seen(host, 95)
  await until(async () => expect(await late.messages(chat)).toEqual(await host.messages(chat)))
  // The joiner's own join event is applied only after the batches have established the roster.
  await until(async () => expect(await late.members(chat)).toEqual(await host.members(chat)))
  await until(async () => expect(await late.db.pendingRawEvents(chat)).toEqual([]))
  expect(await late.db.getReactionsForChat(chat)).toHaveLength(2)
  // A write is rejected, and tried again, if one of its messages has come another way meanwhile.
  const ids = written.mock.calls.flatMap(([entries], at) =>
    written.mock.settledResults[at]?.type === 'fulfilled'
      ? entries.map(({ message }) => message.id)
      : [],
  )
  // Only writes that succeeded are counted, so a repeated id would mean that a message was written
  // as new twice.
  expect(ids).toHaveLength(new Set(ids).size)
  // The history contains a departure and a removal. Replaying them must not make the joiner change
  // the key as if they had just happened.
  expect(rotate).not.toHaveBeenCalled()
  // Of 95 messages, the first is covered by the read cursor, which leaves 94 unread.
  await until(async () =>
    expect(await late.db.chats.get(chat)).toMatchObject({ unreadCount: 94, unreadStaleAt: 0 }),
  )
})

it('shows messages received while our keys were locked once they are unlocked', async () => {
  // Replaces the Boris from `beforeEach`, because his keys can be locked only with a password that
  // the test knows.
  boris = await Writer.named('boris', { password: 'tulip' })
  const direct = { chatType: 'direct', targetDid: boris.avatar.did } as const
  const chatId = await createChat(anna, { ...direct, encryptionMode: 'enhanced' })
  await join(boris, chatId, await bootstrapGuest(anna, boris, chatId))
  await boris.service.materializeBacklog(chatId)
  await deliver(anna, boris)
  // Forgets what Anna has sent so far, so the next delivery to Boris carries only the message sent
  // while his keys are locked.
  anna.relay.sent.length = 0

  const { coldKeys } = boris.service.keys
  await coldKeys.lock?.()
  await anna.service.sendMessage('Are you there?', chatId)
  await deliver(boris, anna)
  await boris.service.materializeBacklog(chatId)
  // An explicit sweep must not show the message either. It has to stay pending rather than be
  // dropped, since nothing delivers it again.
  expect(await readMessages(boris.service, chatId)).toEqual([])
  // No sweep is requested after this: unlocking alone has to bring the waiting message to the
  // timeline.
  await coldKeys.unlock?.(boris.avatar.id, 'tulip')
  await until(async () =>
    expect(await readMessages(boris.service, chatId)).toEqual([
      { id: expect.any(String), from: anna.avatar.did, text: 'Are you there?' },
    ]),
  )
})

it('leaves events that fail verification pending and applies the valid ones', async () => {
  const chatId = await createChat(anna)
  await bootstrapGuest(anna, boris, chatId)
  // An id made before the sender's DID is known does not depend on the time.
  vi.spyOn(anna.service.identities, 'byId').mockReturnValueOnce(undefined)
  // The messages are sent in the order of the entries, and the one-time mock above is meant for
  // the first, so `other time` must stay at the top. Each key is a message id and each value the
  // envelope fields to overwrite.
  const spoilt = new Map([
    [await anna.service.sendMessage('other time', chatId), { ts: 5 }],
    [await anna.service.sendMessage('other chat', chatId), { c: `${chatId}x` }],
    [await anna.service.sendMessage('no text', chatId), { p: undefined }],
  ])
  // Eve gets what a guest needs to write to the chat but never joins, so her event is well formed
  // and fails only for its sender.
  const stranger = await Writer.named('eve')
  await bootstrapGuest(anna, stranger, chatId)
  await stranger.db.chats.update(chatId, { encryptionMode: 'basic' })
  await stranger.service.publishOwnEnvelope(
    { T: 'M', S: stranger.avatar.did, m: 'I sit nowhere' },
    chatId,
    opaqueId(),
  )
  await anna.service.sendMessage('good', chatId)
  await copyLog(chatId, (row) => {
    const damage = spoilt.get(row.id)
    if (!damage) return row
    // Only the envelope is damaged; the row keeps its id and the other columns. `JSON.stringify`
    // omits undefined values, so `{ p: undefined }` removes the field instead of emptying it.
    return { ...row, envelope: JSON.stringify({ ...JSON.parse(row.envelope), ...damage }) }
  })
  const [foreign] = await stranger.db.rawEvents.where({ chatId, envelopeType: 'M' }).toArray()
  await boris.db.saveRawEvent({ ...foreign!, materialized: false })

  await boris.service.materializeBacklog(chatId)
  expect((await readMessages(boris.service, chatId)).map(({ text }) => text)).toEqual(['good'])
  const left = await boris.db.pendingRawEvents(chatId)
  // The three damaged events and Eve's stay in the log, where a later sweep can try them again.
  // They must not hold up the valid message sent after them.
  expect(left.map(({ id }) => id).sort()).toEqual([...spoilt.keys(), foreign!.id].sort())
  const lines = vi.mocked(console.warn).mock.calls.map(([line]) => String(line))
  // Clients of an earlier test may still be logging, so match the warnings by reason.
  const reasons = ['Signed time', 'Parse failed', 'taken off', 'отправитель ещё не участник']
  // One reason is expected for each of the four failing events. `applyPending` may try an event in
  // several passes, but `warnOnce` remembers its id, so a second line with the same reason is an
  // error.
  for (const why of reasons) expect(lines.filter((line) => line.includes(why))).toHaveLength(1)
})

it('coalesces rerun requests made during a backlog sweep into one more sweep', async () => {
  const chatId = await createChat(anna)
  await bootstrapGuest(anna, boris, chatId)
  const { service } = boris
  const rerun = { whenBusy: 'rerun' } as const
  const sweeps = [undefined, rerun, rerun, rerun].map((options) =>
    service.materializeBacklog(chatId, options),
  )
  // The first call applies both bootstrap events. The other three find it busy, leave a request
  // and resolve with 0 instead of waiting for the extra sweep.
  expect(await Promise.all(sweeps)).toEqual([2, 0, 0, 0])
  const sweepsAfter = () => globalThis.__kivWork?.[`membership.seatwait.sweep@${chatId}`]
  // Three requests must lead to a single further sweep. It runs after the calls have resolved,
  // hence the wait.
  await until(() => expect(sweepsAfter()).toBe(1))
  expect(await service.materializeBacklog(chatId)).toBe(0)
  expect(service.backlogRerun.size).toBe(0)
})

it('finishes a backlog although another sweep is running, however long each takes', async () => {
  const chatId = await createChat(anna)
  await bootstrapGuest(anna, boris, chatId)
  const { locks } = boris.service
  // The real method is taken before the spy replaces it, or the mock would call itself without
  // end. `bind` keeps its `this`, which a bare reference would lose.
  const applySlice = locks.withLiveChatLock.bind(locks)
  const sweep = vi.spyOn(locks, 'withLiveChatLock').mockImplementation(async (...work) => {
    await sleep(200)
    return applySlice(...work)
  })
  // The changed ids put a second set of pending rows beside those left by bootstrapping, so there
  // is more than one small set to work through.
  await copyLog(chatId, (row) => ({ ...row, id: `${row.id}x` }))
  // Not awaited on purpose: the next call has to find this sweep still holding things up.
  void boris.service.materializeBacklog(chatId)
  await until(() => expect(sweep).toHaveBeenCalled())
  await boris.service.finishBacklog(chatId)
  // Each sweep is slowed by 200 ms. The bound catches a `finishBacklog` that keeps starting sweeps
  // while it waits.
  expect(sweep.mock.calls.length).toBeLessThan(10)
})

it('shows one join per membership period and starts the period at the oldest join event', async () => {
  const [chatId, vera] = [await createChat(anna), await Writer.named('vera')]
  await bootstrapGuest(anna, boris, chatId)
  const token = await bootstrapGuest(anna, vera, chatId)
  await vera.service.materializeBacklog(chatId)
  // An existing member sends further join events, as happens after a profile change.
  for (let each = 0; each < 3; each++) await join(vera, chatId, token)
  // Vera has sent nothing but her three joins, so an index in this array is the age of a join,
  // with 0 as the oldest.
  const joins = vera.relay.sent.map(({ id }) => id)
  await deliver(anna, vera)

  // Reduces Boris's join lines to indexes in `joins`, by time. Lines of other members are left
  // out.
  const linesOf = async () => {
    const rows = boris.db.messagesView.where({ chatId, type: 'avatar_introduction' })
    const lines = await rows.sortBy('ts')
    return lines.flatMap(({ id }) => (joins.includes(id) ? joins.indexOf(id) : []))
  }
  const log = await anna.db.rawEvents.where({ chatId }).toArray()
  const take = async (rows: RawEventRow[]) =>
    boris.service.handleSyncedEvents(chatId, await boris.db.logRawEventsIfAbsent(rows))
  // With the oldest join held back, joins 1 and 2 belong to one period, so only the older of them
  // gets a line.
  await take(log.filter(({ id }) => id !== joins[0]))
  expect(await linesOf()).toEqual([1])
  // `logRawEventsIfAbsent` returns only rows that were not in the log, so of the whole log just
  // join 0 is new.
  await take(log)
  // The line of join 1 is already on the timeline and stays, while join 0 gets its own as the new
  // start of the period.
  expect(await linesOf()).toEqual([0, 1])
  const periods = await boris.service.state.membershipPeriods.getPeriods(chatId, boris.db)
  const from = orderKeyOf((await boris.db.messagesView.get(joins[0]!))!)
  // Matching against a one-element array also checks the length: Vera must have a single period,
  // and it must have moved back from join 1 to join 0.
  expect(periods.filter(({ did }) => did === vera.avatar.did)).toMatchObject([{ from }])
})

it('applies older pending events one page at a time', async () => {
  const chatId = await createChat(anna)
  await bootstrapGuest(anna, boris, chatId)
  const { service, db } = boris
  await service.materializeBacklog(chatId)
  const said = []
  for (const text of ['one', 'two', 'three', 'four'])
    said.push(await anna.service.sendMessage(text, chatId))
  await copyLog(chatId, (row) => row)
  const texts = async () => (await readMessages(service, chatId)).map(({ text }) => text)

  // The page is taken next to the given message, going back in time. Before `four`, two events are
  // `three` and `two`, while the older `one` stays pending.
  expect(await service.materializeChunkBefore(chatId, said[3]!, 2)).toBe(2)
  expect(await texts()).toEqual(['two', 'three'])
  expect(await service.materializeChunkBefore(chatId, '', 1)).toBe(1)
  expect(await texts()).toEqual(['two', 'three', 'four'])
  const [elsewhere] = await db.rawEvents.where({ chatId }).toArray()
  // Gives an existing row a new id in another chat, to serve as a position that does not belong to
  // the chat asked for.
  await db.rawEvents.put({ ...elsewhere!, id: 'elsewhere', chatId: 'dev:other' })
  // `one` is still pending and nine would be allowed, so 0 shows that a position from another chat
  // selects nothing.
  expect(await service.materializeChunkBefore(chatId, 'elsewhere', 9)).toBe(0)
  expect(await texts()).toHaveLength(3)
  await expect(service.materializeChunkBefore('', '', 9)).rejects.toThrow('не назван чат')
  // A size of 0 is refused as a caller's mistake, so it cannot be confused with a page that found
  // nothing to apply.
  await expect(service.materializeChunkBefore(chatId, '', 0)).rejects.toThrow('не назван размер')
})

it('deletes ephemeral events from the log and timestamps the genesis with its creation time', async () => {
  const chatId = await createChat(anna)
  await bootstrapGuest(anna, boris, chatId)
  await boris.service.materializeBacklog(chatId)
  await anna.service.publishOwnEnvelope({ T: 'TY', S: anna.avatar.did }, chatId, 'typing')
  const [typing] = await anna.db.rawEvents.where({ id: 'typing' }).toArray()
  // Puts the event into Boris's log as if it had come with the history. The fixed id makes it easy
  // to find again.
  await boris.db.saveRawEvent({ ...typing!, materialized: false })
  await boris.service.materializeBacklog(chatId)
  // The row must be gone, not merely marked as applied, or such events would pile up in the log.
  expect(await boris.db.rawEvents.get('typing')).toBeUndefined()

  const [genesis] = await boris.db.eventsOfTypes(chatId, ['G'])
  const { cat } = await anna.opened(JSON.parse(genesis!.envelope))
  // `cat` is in milliseconds, as its use in `Date` shows, and `timestamp` is in microseconds. A
  // `cat` of 1,700,000,000,000 gives a timestamp of 1,700,000,000,000,000.
  expect(genesis).toMatchObject({
    timestamp: Number(cat) * 1000,
    wallClockTime: new Date(Number(cat)),
  })
})

it('bootstraps a chat and corrects the log when a peer mislabelled the event types', async () => {
  const chatId = await createChat(anna)
  await bootstrapGuest(anna, boris, chatId)
  const { service, db } = boris
  // Drops the rows that bootstrapping put there. Otherwise they would count as known by id, and
  // their mislabelled copies would not be logged.
  await db.rawEvents.clear()
  await anna.service.sendMessage('Hello', chatId)
  const log = await anna.db.rawEvents.where({ chatId }).toArray()
  // Even the genesis claims to be a reaction here. The chat can be set up only if the type is
  // taken from the opened envelope, not from the row.
  const misnamed = log.map((row) => ({
    ...row,
    envelopeType: 'RC',
    streamType: 'reactions' as const,
  }))
  await service.handleSyncedEvents(chatId, await db.logRawEventsIfAbsent(misnamed))
  await until(async () =>
    expect(await readMessages(service, chatId)).toMatchObject([{ text: 'Hello' }]),
  )
  // `bulkGet` returns rows in the order of the ids asked for, so the two lists can be compared by
  // position.
  const filed = await db.rawEvents.bulkGet(log.map(({ id }) => id))
  const place = ({ streamType, chunkId }: RawEventRow) => [streamType, chunkId]
  expect(filed.map((row) => place(row!))).toEqual(log.map(place))
})

describe('messages that sync has just received', () => {
  let chatId: string
  let log: RawEventRow[]
  const texts = async () => (await readMessages(boris.service, chatId)).map(({ text }) => text)
  // Counts what is left of the chat in the order introduction, log, timeline, arrivals. Tests of a
  // deletion expect four zeros.
  const rowsLeft = () => {
    const { chatIntroductions, rawEvents, messagesView, arrivals } = boris.db
    const tables = [chatIntroductions, rawEvents, messagesView, arrivals]
    return Promise.all(tables.map((table) => table.where({ chatId }).count()))
  }

  // Runs after the outer `beforeEach`. Boris already has the chat and knows Anna, so only the
  // three messages are new to him and they can be verified before their turn.
  beforeEach(async () => {
    chatId = await createChat(anna)
    await bootstrapGuest(anna, boris, chatId)
    await boris.service.materializeBacklog(chatId)
    for (const text of ['one', 'two', 'three']) await anna.service.sendMessage(text, chatId)
    log = await anna.db.rawEvents.where({ chatId }).sortBy('timestamp')
    // A sync time marks a row as received. `noteUnverified` skips rows without one, since those
    // are this device's own and may not be replaced.
    for (const row of log) row.syncedAt = new Date()
  })

  it('are logged once, together with their timeline rows', async () => {
    const rows = await boris.db.receiveRawEvents(log)
    // The spy is set once the rows have been received, so it sees only calls made while they are
    // applied. The messages must reach the log through the write that also creates their timeline
    // rows.
    const logged = vi.spyOn(boris.db, 'logRawEventsIfAbsent')
    await boris.service.handleSyncedEvents(chatId, rows)
    expect(await texts()).toEqual(['one', 'two', 'three'])
    expect(logged).not.toHaveBeenCalled()
    const ids = log.map(({ id }) => id)
    expect((await boris.db.rawEvents.bulkGet(ids)).every((row) => row?.materialized)).toBe(true)
    // An arrival left behind would present its event as not logged yet, although it is.
    expect(await boris.db.arrivals.count()).toBe(0)
  })

  it('are never shown as they were before an edit or deletion that came with them', async () => {
    const [one, two] = await readMessages(anna.service, chatId)
    await anna.service.deleteMessage(one!.id)
    await anna.service.editMessage(two!.id, 'TWO')
    log = await anna.db.rawEvents.where({ chatId }).sortBy('timestamp')
    // The final timeline cannot show whether an old text was visible for a moment, so the rows
    // returned by each write are examined instead.
    const written = vi.spyOn(boris.db, 'persistMessages')
    await boris.service.handleSyncedEvents(chatId, await boris.db.receiveRawEvents(log))
    // The spy records promises, since the method is asynchronous. Awaiting them also fails the
    // test if one of the writes was rejected.
    const results = await Promise.all(written.mock.results.map(({ value }) => value))
    const shown = results.flat().filter(({ isDeleted }) => !isDeleted)
    expect(new Set(shown.map(({ content }) => content))).toEqual(new Set(['TWO', 'three']))
  })

  it('are never shown if their deletion came before their author was known', async () => {
    const zoe = await Writer.named('zoe')
    await join(zoe, chatId, await bootstrapGuest(anna, zoe, chatId))
    await zoe.service.materializeBacklog(chatId)
    await zoe.service.deleteMessage(await zoe.service.sendMessage('secret', chatId))
    log = await zoe.db.rawEvents.where({ chatId }).toArray()
    for (const row of log) row.syncedAt = new Date()
    const isDeletion = ({ envelopeType }: RawEventRow) => envelopeType === 'D'
    const written = vi.spyOn(boris.db, 'persistMessages')
    // The deletion comes alone first, when Boris does not know Zoe and must leave it pending.
    // `noteWaitingChange` remembers it under the message's id, so `applySlice` keeps the message
    // from being written early and applies the two together.
    for (const rows of [log.filter(isDeletion), log.filter((row) => !isDeletion(row))])
      await boris.service.handleSyncedEvents(chatId, await boris.db.receiveRawEvents(rows))
    const results = await Promise.all(written.mock.results.map(({ value }) => value))
    const secrets = results.flat().filter(({ type }) => type === 'text')
    // Just one text row may ever have been written, and it must be deleted from the start.
    expect(secrets).toMatchObject([{ isDeleted: true }])
  })

  it('are not written over a copy that comes live in the meantime', async () => {
    // Received before the live delivery but applied after it, so these rows describe a state that
    // is out of date by then.
    const rows = await boris.db.receiveRawEvents(log)
    await deliver(boris, anna)
    expect(await texts()).toEqual(['one', 'two', 'three'])
    const before = await boris.db.rawEvents.where({ chatId }).toArray()
    await boris.service.handleSyncedEvents(chatId, rows)
    // The whole log rows are compared, so even a rewrite that leaves the timeline unchanged would
    // be noticed.
    expect(await boris.db.rawEvents.where({ chatId }).toArray()).toEqual(before)
    expect(await texts()).toHaveLength(3)
  })

  it('are unread if the user reads a newer message before it is their turn', async () => {
    const { db, service, avatar } = boris
    service.state.readCursors.init(db, service.identities)
    // What was written before the chat was here never counts. A clock that is set back must not blur that.
    const anHourAgo = new Date(Date.now() - 3_600_000)
    await db.rawEvents.where({ chatId }).modify({ syncedAt: anHourAgo })
    const there = Date.now() * 1000
    // Times are in microseconds here: 600,000,000 is ten minutes.
    const here = there + 600_000_000
    // `t1` and `t4` are the device's times, `t2` and `t3` the relay's. Both `t2 - t1` and `t3 -
    // t4` are -600,000,000, so the sample shows the device ten minutes ahead, with no delay on the
    // way.
    clockOffsets.noteRelaySample({ t1: here, t2: there, t3: there, t4: here }, 'relay', ['dev'])
    await anna.service.sendMessage('sent from a clock that is ten minutes fast', chatId)
    log = await anna.db.rawEvents.where({ chatId }).sortBy('timestamp')
    const rows = await db.receiveRawEvents(log)
    // By the relay's clock, it is the first of the four.
    const newer = log.at(-1)!.timestamp - 1
    // The cursor is one microsecond below the latest stored time. The other three messages lie
    // before it by that time, and the fast one does once its ten minutes are taken off, so the
    // cursor alone would make all four look read.
    await db.advanceReadCursor(chatId, avatar.did, newer, READ_ON_SCREEN + newer)
    await service.handleSyncedEvents(chatId, rows)
    // `late` lists messages that came in behind the cursor. It keeps them unread without moving
    // the cursor back.
    const { late } = (await db.getReadCursor(chatId, avatar.did))!
    const ids = (await readMessages(service, chatId)).map(({ id }) => id)
    expect(new Set(late?.map(({ id }) => id))).toEqual(new Set(ids))
  })

  it('stay away if their chat is deleted before they are applied', async () => {
    const rows = await boris.db.receiveRawEvents(log)
    // The chat goes away between receiving and applying, so `isChatStored` has to be asked when
    // the slice's turn comes, not when the rows arrive.
    await boris.db.deleteAllChatData(chatId)
    await boris.service.handleSyncedEvents(chatId, rows)
    expect(await boris.db.rawEvents.where({ chatId }).count()).toBe(0)
    expect(await boris.db.messagesView.where({ chatId }).count()).toBe(0)
  })

  it('leave nothing behind if their chat is deleted for good before they arrive', async () => {
    const other = await createChat(boris)
    const message = await boris.service.sendMessage('Mine', other)
    await boris.service.purgeChat(chatId)
    // The sender also names a message of another chat.
    const rows = [...log, { ...log.at(-1)!, id: message }]
    await boris.service.handleSyncedEvents(chatId, await boris.db.receiveRawEvents(rows))
    expect(await rowsLeft()).toEqual([0, 0, 0, 0])
    // `dropArrived` deletes by the ids it was given, and one of them names this message.
    // `pendingAmong` leaves it out because the stored row belongs to another chat.
    expect(await boris.db.rawEvents.get(message)).toMatchObject({ chatId: other })
  })

  it('stay away also if they come live while the deletion waits for its turn', async () => {
    const { service } = boris
    // Holding the lock makes the deletion and the live messages queue up behind it in a known
    // order.
    const release = await service.locks.lockChat(chatId)
    const locked = vi.spyOn(service.locks, 'withLiveChatLock')
    const purged = service.purgeChat(chatId)
    // The delivery may start only when the deletion is already waiting, or the messages could get
    // the lock first and be deleted in the ordinary way.
    await until(() => expect(locked).toHaveBeenCalledTimes(1))
    const delivered = deliver(boris, anna)
    await until(() => expect(locked).toHaveBeenCalledTimes(2))
    release()
    await Promise.all([purged, delivered])
    expect(await rowsLeft()).toEqual([0, 0, 0, 0])
  })

  it('give way to the real message if one of them is forged, whatever time it claims', async () => {
    // The forged rows keep the ids of the real ones, so they occupy their places in the log.
    const forged = log.map((row) => ({
      ...row,
      envelope: JSON.stringify({ ...JSON.parse(row.envelope), e: 'forged', ts: 5 }),
      timestamp: 5,
      wallClockTime: new Date(1),
    }))
    // The forged rows come first, fail verification and are noted as unverified. An id that is
    // already logged must then not keep out the real row that follows.
    for (const rows of [forged, log])
      await boris.service.handleSyncedEvents(chatId, await boris.db.receiveRawEvents(rows))
    expect(await texts()).toEqual(['one', 'two', 'three'])
  })
})
