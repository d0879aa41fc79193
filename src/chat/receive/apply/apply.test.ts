/*
 * Runs the receiving side end to end with two writers, anna and boris, who have separate services
 * and databases. What a writer sends collects in its `relay.sent`; a test either hands that over
 * with `deliver(to, from)` or takes envelopes out with `splice(0)` to reorder, repeat or ingest
 * them itself. The assertions then look at the receiver's timeline, event log, read cursors and
 * requested notifications. The last two tests need no chat traffic and pass hand-made events
 * straight to `toReadReceipt`.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { deliver, createChat, join, bootstrapGuest } from '@test/support/chat/guest'
import { readMessages } from '@test/support/chat/joining'
import { Writer } from '@test/support/chat/writer'
import { buildLeaveEnvelope, buildReactionEnvelope } from '@/protocol/events/builders'
import { opaqueId } from '@/protocol/encoding'
import type { TransportEnvelope } from '@/protocol/types'
import { clearStorageFull, storageFull } from '@/storage/cleanup/quota'
import { showNotificationForMessage } from '../../signals/notices'
import { toReadReceipt, type VerifiedEvent } from './verified-event'
import { decodeTransport } from '../decode'
import { LIVE_BATCH_SIZE, queueLiveEvent } from '../live-queue'
import { until } from '@test/support/until'

// Vitest hoists `vi.mock` above the imports, so the receiving code gets the replaced function too.
// Spreading the original keeps the module's other exports real.
vi.mock(import('../../rotation/epochs'), async (original) => ({
  ...(await original()),
  restoreKeyEpochs: async () => 0,
}))
vi.mock(import('../../membership/assembly'), async (original) => ({
  ...(await original()),
  ensureChatAssembled: async () => {},
}))
// Only the display of notifications is replaced, so that calls can be counted.
// `closeNoticesOfDeleted` and the other exports still run.
vi.mock(import('../../signals/notices'), async (original) => ({
  ...(await original()),
  showNotificationForMessage: vi.fn(async () => {}),
}))

let anna: Writer
let boris: Writer
let chatId: string

beforeEach(async () => {
  // Removes the spies of the previous test, such as a failing `persistMessages`, before the setup
  // writes anything.
  vi.restoreAllMocks()
  // The mock has to return a promise, because `markUnreadAndNotify` calls `.catch` on the result.
  // The reset also forgets calls made by earlier tests.
  vi.mocked(showNotificationForMessage).mockReset().mockResolvedValue()
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  ;[anna, boris] = [await Writer.named('anna'), await Writer.named('boris')]
  chatId = await createChat(anna)
  // The order matters: boris needs the token before he can join, his backlog is applied before and
  // after the join, and anna must receive the join before she counts him as a member.
  const token = await bootstrapGuest(anna, boris, chatId)
  await boris.service.materializeBacklog(chatId)
  await join(boris, chatId, token)
  await boris.service.materializeBacklog(chatId)
  await deliver(anna, boris)
  // Empties the array in place, so that each test finds only its own envelopes on anna's relay.
  anna.relay.sent.length = 0
  const { state, db, identities } = boris.service
  state.readCursors.init(db, identities)
})

const textsAt = async ({ service }: Writer) =>
  (await readMessages(service, chatId)).map(({ text }) => text)

describe('received messages', () => {
  // The five envelopes are three messages, an edit and a deletion. In the reversed round the
  // deletion and the edit come before their targets, so they must be kept until those arrive.
  it('stores and notifies each message once, whatever order messages, edits and deletions arrive in', async () => {
    const { service } = anna
    const [kept, edited, deleted] = [
      await service.sendMessage('kept', chatId),
      await service.sendMessage('before', chatId),
      await service.sendMessage('secret', chatId),
    ]
    await service.editMessage(edited, 'after')
    await service.deleteMessage(deleted)
    const conversation = anna.relay.sent.splice(0)
    expect(conversation).toHaveLength(5)
    // Copies before reversing, because `reverse` works in place and would turn the second round
    // around as well. That second round repeats known envelopes in their sending order and must
    // change nothing.
    for (const sent of [[...conversation].reverse(), conversation]) {
      anna.relay.sent.push(...sent)
      await deliver(boris, anna)
      expect(await textsAt(boris)).toEqual(['kept', 'after'])
    }
    const told = vi
      .mocked(showNotificationForMessage)
      .mock.calls.map(([, { id, content }]) => [id, content])
    // The order is that of the reversed round. The edited message is announced with its final
    // text, since `save` returns the stored row, and the deleted one is skipped because its row
    // already has `isDeleted`.
    expect(told).toEqual([
      [edited, 'after'],
      [kept, 'kept'],
    ])
  })

  it('updates the timeline when an edit or a deletion arrives', async () => {
    const id = await anna.service.sendMessage('first', chatId)
    await deliver(boris, anna)
    await anna.service.editMessage(id, 'second')
    await deliver(boris, anna)
    expect(await textsAt(boris)).toEqual(['second'])
    await anna.service.deleteMessage(id)
    await deliver(boris, anna)
    expect(await textsAt(boris)).toEqual([])
  })

  it('does not advance the read cursor for a new message, even if the chat is on screen', async () => {
    const { renderedChats, chatViewLanes, readCursors } = boris.service.state
    renderedChats.enter(chatId)
    chatViewLanes.setLane('lane', chatId, { onScreen: true, nearBottom: true })
    const before = readCursors.position(chatId)
    const id = await anna.service.sendMessage('Look', chatId)
    await deliver(boris, anna)
    // Being on screen near the bottom is not proof of having been read, so the position stays and
    // the notification is still requested.
    expect(readCursors.position(chatId)).toBe(before)
    expect(showNotificationForMessage).toHaveBeenCalledWith(
      boris.service,
      expect.objectContaining({ id }),
      'live',
    )
  })

  it('marks our message as sent when it is echoed back, but not when its id appears in another chat', async () => {
    const id = await anna.service.sendMessage('Hello', chatId)
    const [echo] = anna.relay.sent.splice(0)
    // Waits for the stored row, so that the steps below do not race with that write.
    await until(async () => expect(await anna.db.messagesView.get(id)).toBeDefined())
    const other = await createChat(anna)
    const { service } = anna
    // The log is keyed by event id. Its row is removed before each reuse of the id, so that the
    // log cannot be what recognises the event.
    await anna.db.rawEvents.delete(id)
    await service.publishOwnEnvelope({ T: 'M', S: anna.avatar.did, m: 'Me too' }, other, id)
    const [stray] = anna.relay.sent.splice(0).filter((each) => each.id === id)
    await anna.db.rawEvents.delete(id)
    await service.ingestTransport(stray!, 'live')
    // `reconcileKnownMessage` compares chats: the known message belongs to `chatId`, the stray one
    // to `other`, so nothing is marked as sent. The real echo below matches and ends the pending
    // state.
    expect(service.state.localOps.isPending(id)).toBe(true)
    await anna.db.rawEvents.delete(id)
    await service.ingestTransport(echo!, 'live')
    expect(service.state.localOps.isPending(id)).toBe(false)
    expect(await textsAt(anna)).toEqual(['Hello'])
  })

  it('raises the storage-full warning on a quota error and clears it after a successful write', async () => {
    vi.spyOn(console, 'error').mockReturnValue()
    await anna.service.sendMessage('one', chatId)
    await anna.service.sendMessage('two', chatId)
    // The quota error sits in `inner`, as Dexie wraps the cause of an aborted transaction, so
    // checking only the outer error's name would miss it.
    const full = Object.assign(new Error('Aborted'), { inner: { name: 'QuotaExceededError' } })
    vi.spyOn(boris.db, 'persistMessages').mockRejectedValueOnce(full)
    const [one, two] = anna.relay.sent.splice(0)
    await boris.service.ingestTransport(one!, 'live')
    expect(storageFull.value).toMatchObject({ site: 'incoming-log' })
    await boris.service.ingestTransport(two!, 'live')
    expect(storageFull.value).toBeNull()
    clearStorageFull('incoming-log')
    // The failed attempt must not have left "one" recorded as done, or this second delivery would
    // be skipped. It then takes its place before "two", although it was stored later.
    await boris.service.ingestTransport(one!, 'live')
    expect(await textsAt(boris)).toEqual(['one', 'two'])
  })
})

describe('a burst of received messages', () => {
  const send = async (...texts: string[]) => {
    const ids: string[] = []
    for (const text of texts) ids.push(await anna.service.sendMessage(text, chatId))
    return ids
  }

  /** Queues envelopes while the chat's lock is held, then lets them through. */
  async function burst(envelopes: TransportEnvelope[]) {
    const events: VerifiedEvent[] = []
    // Decoding is finished before the lock is taken, so that the events are queued together, in
    // the given order.
    for (const envelope of envelopes)
      events.push((await decodeTransport(boris.service, envelope, 'live'))!)
    const release = await boris.service.locks.lockChat(chatId)
    // `allSettled` keeps the outcome of each event apart, so a test can see which one failed.
    const applied = Promise.allSettled(events.map((each) => queueLiveEvent(boris.service, each)))
    release()
    return (await applied).map(({ status }) => status)
  }

  const notified = () => vi.mocked(showNotificationForMessage).mock.calls.map(([, { id }]) => id)

  it('is written in batches of limited size, in order of arrival, each ending at any other event', async () => {
    const numbers = Array.from({ length: LIVE_BATCH_SIZE + 2 }, (_, at) => `${at}`)
    const before = await send(...numbers)
    await anna.service.deleteMessage(before[0]!)
    const after = await send('after', 'last')
    const sent = anna.relay.sent.splice(0)
    const write = vi.spyOn(boris.db, 'persistMessages')
    const showAtOnce = vi.fn<() => void>()
    boris.service.state.historyBatches.onLiveEvent(chatId, showAtOnce)
    await burst([...sent, sent.at(-1)!])

    // The first LIVE_BATCH_SIZE + 2 messages fill one batch and leave 2 over. The deletion ends
    // that batch and is written alone, then "after" and "last" go together. The repeated last
    // envelope adds no entry.
    expect(write.mock.calls.map(([entries]) => entries.length)).toEqual([LIVE_BATCH_SIZE, 2, 1, 2])
    expect(showAtOnce).toHaveBeenCalledOnce()
    // "0" is announced too, because its batch is applied before its deletion; only the timeline
    // below lacks it.
    expect(notified()).toEqual([...before, ...after])
    expect(await textsAt(boris)).toEqual([...numbers.slice(1), 'after', 'last'])
    const logged = await boris.db.rawEvents.bulkGet(sent.map(({ id }) => id))
    expect(logged.filter((row) => row?.materialized)).toHaveLength(sent.length)

    await burst(sent.slice(-2))
    expect(notified()).toEqual([...before, ...after])
  })

  it('is written together although its first message could be written at once', async () => {
    await send('one', 'two', 'three')
    const write = vi.spyOn(boris.db, 'persistMessages')
    const events: VerifiedEvent[] = []
    for (const envelope of anna.relay.sent.splice(0))
      events.push((await decodeTransport(boris.service, envelope, 'live'))!)
    const applied: Promise<void>[] = []
    for (const event of events) {
      // Collected rather than awaited: waiting for each event would let the first be written
      // before the second is queued.
      applied.push(queueLiveEvent(boris.service, event))
      // The others follow in the same turn of the event loop, as when a worker has verified them all.
      for (let turn = 0; turn < 20; turn++) await Promise.resolve()
    }
    await Promise.all(applied)
    // `Promise.resolve()` yields only to microtasks, so a queue that began writing within a few of
    // them would give 1 and 2 here instead of one batch of 3.
    expect(write.mock.calls.map(([entries]) => entries.length)).toEqual([3])
    expect(await textsAt(boris)).toEqual(['one', 'two', 'three'])
  })

  it('loses only the message that cannot be written when its batch fails', async () => {
    const [one, bad, three] = await send('one', 'bad', 'three')
    // Bound before the spy is installed; otherwise the replacement would call itself.
    const persistMessages = boris.db.persistMessages.bind(boris.db)
    vi.spyOn(boris.db, 'persistMessages').mockImplementation(async (entries) => {
      if (entries.some(({ message }) => message.id === bad)) throw new Error('Not writable')
      return persistMessages(entries)
    })
    // The shared batch fails as a whole, so the messages must be tried again separately for the
    // first and third to succeed.
    expect(await burst(anna.relay.sent.splice(0))).toEqual(['fulfilled', 'rejected', 'fulfilled'])
    expect(await textsAt(boris)).toEqual(['one', 'three'])
    expect(notified()).toEqual([one, three])
    // No log row may claim that the failed message was received.
    expect(await boris.db.rawEvents.get(bad!)).toBeUndefined()
  })
})

describe('received reactions', () => {
  const react = async () => {
    const id = await anna.service.sendMessage('Tea?', chatId)
    await anna.service.sendReactionEnvelope(
      buildReactionEnvelope(anna.avatar.did, id, '🫖'),
      chatId,
    )
    const reaction = anna.relay.sent.at(-1)!.id
    await deliver(boris, anna)
    const shown = await boris.db.getReactionsForChat(chatId)
    return { shown: shown.length, done: (await boris.db.rawEvents.get(reaction))?.materialized }
  }

  it('ignores reactions if the chat disables them, and defers them while its features are unknown', async () => {
    expect(await react()).toEqual({ shown: 1, done: true })
    await boris.db.chats.update(chatId, { promises: { reactions: false, readReceipts: true } })
    expect(await react()).toEqual({ shown: 1, done: true })

    // Removes the chat's stored features, while the mock below withholds the genesis facts, so
    // nothing tells whether reactions are allowed.
    await boris.db.chats.update(chatId, { promises: undefined })
    const facts = vi.spyOn(boris.service.membership, 'getGenesisFacts').mockResolvedValue(undefined)
    expect(await react()).toEqual({ shown: 1, done: false })
    facts.mockRestore()
    await boris.service.seatWaits.wake(chatId)
    // The first and third reactions count. The second was ignored but marked as materialized, so
    // waking the chat does not bring it back.
    expect(await boris.db.getReactionsForChat(chatId)).toHaveLength(2)
  })
})

describe('received join events', () => {
  const joinsAt = async ({ db }: Writer, did: string) => {
    const lines = await db.messagesView.where({ chatId, type: 'avatar_introduction' }).toArray()
    return lines.filter(({ technicalData }) => technicalData?.avatarDid === did).length
  }

  it('shows one join in the timeline per membership period', async () => {
    const { did } = boris.avatar
    const { id, did: inviter } = anna.avatar
    const inviteToken = await anna.service.keys.hotKeys.signInviteToken(id, chatId, inviter)
    await join(boris, chatId, inviteToken)
    await deliver(anna, boris)
    // Boris joined during setup, so this second join falls within the same stay and gets no row.
    expect(await joinsAt(anna, did)).toBe(1)

    await boris.service.publishOwnEnvelope(buildLeaveEnvelope(did), chatId, opaqueId())
    await deliver(anna, boris)
    const roster = () => anna.service.state.membershipCache.ensureLoaded(chatId, anna.db)
    expect((await roster()).isActive(did)).toBe(false)
    // After the exit the same token opens a new stay, whose first join is shown: 1 + 1 = 2.
    await join(boris, chatId, inviteToken)
    await deliver(anna, boris)
    expect((await roster()).isActive(did)).toBe(true)
    expect(await joinsAt(anna, did)).toBe(2)
  })
})

// `rat` is in seconds. 1e300 and Infinity exceed what a `Date` can hold and would give NaN, while
// 4e9 is a valid date, but in the year 2096.
it.each([1e300, -1e300, Infinity, 4e9])(
  'gives a read receipt of the time %s a valid date that is not in the future',
  (rat) => {
    const event = { transport: { id: 'RR1', c: 'tea', ts: 1 }, metadata: {}, content: { rat } }
    const { readAt } = toReadReceipt(event as unknown as VerifiedEvent)
    expect(readAt.getTime()).not.toBeNaN()
    expect(readAt.getTime()).toBeLessThanOrEqual(Date.now())
  },
)

it('dates a read receipt by the relay’s clock, as messages are', () => {
  const event = {
    transport: { id: 'RR1', c: 'tea', ts: 1 },
    metadata: { o: -3 * 3600e6 },
    content: { rat: Date.UTC(2026, 0, 5, 9) / 1000 },
  }
  const { readAt } = toReadReceipt(event as unknown as VerifiedEvent)
  // The offset `o` is in milliseconds and is subtracted: 09:00 minus -3 hours gives 12:00 UTC.
  expect(readAt).toEqual(new Date(Date.UTC(2026, 0, 5, 12)))
})
