/*
 * Follows envelopes through `verifyAndRouteEnvelope` and checks the outcome it returns, what gets
 * applied and what stays in quarantine. Authors write signed events, and a chat device supplies
 * the real database, membership processor and verifier, while applying, ephemeral handling, join
 * validation and the logging of unapplied events are faked. An accepted event wakes the
 * `SeatWait`, which sends held envelopes through the same entry point again. The ids of applied
 * events that the device does not handle itself collect in `shown`.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { measureClock } from '@test/support/measure-clock'
import { testPorts } from '@test/support/fakes/chat-ports'
import { Author, ChatDevice, decodeEvent } from '@test/support/chat/chat'
import * as build from '@/protocol/events/builders'
import { decodePayload, type EventContent } from '@/protocol/events/envelope'
import { opaqueId } from '@/protocol/encoding'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { testContext } from '@test/support/chat/test-context'
import type { ChatContext } from '../chat-context'
import type { JoinVerdict } from '../membership/join-validation'
import { type CallsPort, chatPorts } from '../ports'
import type { Arrival } from './outcomes'
import { Quarantine } from './quarantine'
import { verifyAndRouteEnvelope } from './verify'
import { SeatWait } from './seat-wait'
import { until } from '@test/support/until'

/**
 * `vi.mock` factories are moved above the imports, so the fakes they use have to be created in a
 * hoisted block too.
 */
const neighbours = vi.hoisted(() => ({
  applyLiveLogged: vi.fn<(context: ChatContext, transport: TransportEnvelope) => Promise<void>>(),
  handleEphemeralEvent: vi.fn(),
  logUnappliedEnvelope: vi.fn(),
  validateJoinEvent: vi.fn<() => Promise<JoinVerdict>>(),
}))
// The original module is spread first, so that whatever has no fake here keeps its real
// implementation.
vi.mock('./apply/apply', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  ...neighbours,
}))
vi.mock('../participation/evaluate-participation', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  evaluateParticipation: async () => 'departed',
}))
vi.mock('./ephemeral', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  ...neighbours,
}))
vi.mock('./event-log', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  ...neighbours,
}))
vi.mock('../membership/join-validation', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  ...neighbours,
}))

let anna: Author
let boris: Author
let device: ChatDevice
let chatId: string
let context: ChatContext
const shown: string[] = []

// Every test starts with a new device on which Anna has founded the chat and joined at time 1.
// Boris is known to nobody there until his join is taken.
beforeEach(async () => {
  vi.restoreAllMocks()
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  ;[anna, boris] = [await Author.named('Anna'), await Author.named('Boris')]
  device = new ChatDevice()
  const founded = await anna.found()
  chatId = founded.chatId
  await device.open(chatId)
  await device.takeAll([founded.genesis, await anna.join(chatId, 1)])
  context = contextOf(device)

  shown.length = 0
  neighbours.validateJoinEvent.mockResolvedValue({ result: 'accept', inviterDid: anna.did })
  // Stands in for applying logged events. Read receipts are only recorded, everything else goes to
  // the device. An accepted event wakes the waiting envelopes through `afterChatUnlock`, which is
  // how a join brings back the messages that came before it.
  neighbours.applyLiveLogged.mockImplementation(async (_, transport) => {
    if (decodeEvent(transport).T === 'RR') return void shown.push(transport.id)
    const { accepted, handled } = await device.take(transport)
    if (!handled) shown.push(transport.id)
    if (accepted) await context.locks.afterChatUnlock(chatId, () => context.seatWaits.wake(chatId))
  })
})

/**
 * The context and its `SeatWait` must share one quarantine, or a wake would not find what
 * verification has held.
 */
function contextOf({ db, state, processor, sources }: ChatDevice): ChatContext {
  const quarantine = new Quarantine(db)
  return testContext({
    db,
    state,
    quarantine,
    membership: processor,
    verifier: sources.verifier,
    ports: chatPorts.create(testPorts(null)),
    seatWaits: new SeatWait({
      store: quarantine,
      sweepLog: vi.fn(),
      // A held envelope takes the whole way again, but with the arrival 'quarantine', so that it
      // does not pass for a live one.
      reroute: ({ transport }) => take(transport, 'quarantine'),
      // The verifier must judge the sender by the membership as it is now, not by what it
      // concluded when the envelope was first held.
      beforeRecheck: (chat) => sources.verifier.invalidateChat(chat),
      endWait: (id, reason) => quarantine.reject(id, reason),
    }),
  })
}

/**
 * Decodes the transport without checking it, so a spoiled envelope reaches verification as it is.
 * It reads the shared `context` at the time of the call, and therefore must not run before
 * `beforeEach` has set that.
 */
const take = (transport: TransportEnvelope, arrival: Arrival = 'live', wasEncrypted = true) =>
  verifyAndRouteEnvelope(
    context,
    transport,
    decodeEvent(transport),
    transport.p ? (decodePayload(transport.p) as EventContent) : null,
    arrival,
    wasEncrypted,
  )

/**
 * The invite token comes from Anna, who is already a member.
 */
const borisJoins = async (at: number) =>
  boris.join(chatId, at, { inviteToken: await anna.token(chatId) })

describe('events that arrive before their sender has joined', () => {
  it('quarantines them and applies them once the sender joins', async () => {
    const message = await boris.say(chatId, 3, 'Tea?')
    const receipt = { ...build.buildReadReceiptEnvelope(boris.did), rids: ['first'], rat: 3 }
    const read = await boris.write(chatId, 4, receipt)
    const typing = build.buildTypingIndicatorEnvelope(boris.did, 'typing', true)
    // All three get the same outcome, but only the message and the receipt are kept: a typing
    // event has no use later, so the quarantine holds two envelopes.
    for (const early of [message, read, await boris.write(chatId, 5, typing)])
      expect(await take(early)).toBe('held-unknown-sender')
    expect(await context.quarantine.size()).toBe(2)
    // The join is dated 2, before the events at 3 and 4, so both are valid once it has been
    // applied.
    expect(await take(await borisJoins(2))).toBe('intake')
    expect(shown).toEqual([message.id, read.id])
  })

  // The join is slipped in between the verdict on the message and its storage. The wake that the
  // join causes finds an empty quarantine, so the message is shown only if the chat is retried
  // once more after the hold.
  it('applies a message whose sender joined while it was being quarantined', async () => {
    const message = await boris.say(chatId, 3, 'Tea?')
    const join = await borisJoins(2)
    const hold = context.quarantine.hold.bind(context.quarantine)
    vi.spyOn(context.quarantine, 'hold').mockImplementationOnce(async (envelope) => {
      await take(join)
      expect(shown).toEqual([])
      await hold(envelope)
    })
    expect(await take(message)).toBe('held-unknown-sender')
    // The retry is not part of the awaited result, so the test has to wait for it.
    await until(() => expect(shown).toEqual([message.id]))
  })

  // What counts is the time of the event, not its arrival. Boris is a member from 5 to 6, so his
  // message dated 5.5 passes although his leaving was applied before it came.
  it('holds a message dated after its sender left and accepts one dated before', async () => {
    await take(await borisJoins(5))
    await take(await boris.leave(chatId, 6))
    expect(await take(await boris.say(chatId, 7, 'I left'))).toBe('held-not-member')
    expect(shown).toEqual([])
    expect(await take(await boris.say(chatId, 5.5, 'I was here'))).toBe('intake')
  })
})

describe('invalid envelopes', () => {
  // Each case changes one field after signing. The signature covers the id, the time and the chat,
  // so every change has to break it.
  const cases: Record<string, (good: TransportEnvelope) => TransportEnvelope> = {
    'another id': (good) => ({ ...good, id: opaqueId() }),
    'another time': (good) => ({ ...good, ts: good.ts + 1 }),
    'another chat': (good) => ({ ...good, c: `${good.c}x` }),
  }
  it.each(Object.entries(cases))(
    'rejects an envelope altered to have %s, with one warning',
    async (_, spoil) => {
      expect(await take(spoil(await anna.say(chatId, 3, 'Tea?')))).toBe('signature')
      expect(console.warn).toHaveBeenCalledOnce()
      // An intact message must still pass afterwards, so a rejected envelope does not count
      // against its author.
      expect(await take(await anna.say(chatId, 4, 'Tea!'))).toBe('intake')
      expect(shown).toHaveLength(1)
    },
  )

  it('rejects an impersonated sender, an unbound event and another chat’s genesis', async () => {
    await take(await borisJoins(2))
    // The event names Anna as its sender, but Boris signs it. He has joined first, so it cannot be
    // refused merely because its writer is unknown.
    const forged = build.buildMessageEnvelope(anna.did, 'I am Anna')
    expect(await take(await boris.write(chatId, 3, forged))).toBe('signature')
    // Anna really wrote this one, yet it is refused because it was made without its binding.
    expect(await take(await anna.say(chatId, 3, 'Tea?', { bound: false }))).toBe('strict-binding')
    const { genesis } = await boris.found()
    // The genesis itself is genuine, but it is presented under the id of Anna's chat.
    expect(await take({ ...genesis, c: chatId })).toBe('genesis-refused')
    expect(shown).toEqual([])
  })
})

describe('join events', () => {
  // Builds a join without an invite token, since the faked validation decides on it. `members` is
  // spread last and so can add or override any field.
  const joinOfBoris = async (members = {}) => {
    const join = build.buildJoinEnvelope(boris.did, boris.hot.publicKey, 'Boris', {
      didProof: await boris.vouchFor(boris.hot),
    })
    return boris.write(chatId, 2, { ...join, ...members })
  }

  it('records the verified inviter and ignores the one that the joiner claims', async () => {
    const inviters: unknown[] = []
    // Only records the inviter and does not apply the join, so Boris is still no member when his
    // second join is taken.
    neighbours.applyLiveLogged.mockImplementation(async (...[, , event]: unknown[]) => {
      inviters.push((event as ProtocolEvent)._inviterDid)
    })
    await take(await joinOfBoris({ _inviterDid: 'whoever' }))
    // Without a verified inviter the field has to be empty. Falling back to the claimed 'whoever'
    // would let a joiner choose the inviter.
    neighbours.validateJoinEvent.mockResolvedValue({ result: 'accept' })
    await take(await joinOfBoris({ _inviterDid: 'whoever' }))
    expect(inviters).toEqual([anna.did, undefined])
  })

  // Each row gives the verdict, the outcome, the number of quarantined envelopes and the number of
  // logged ones. A pending join with the reason 'class_unknown' waits in the log, and one with a
  // named inviter waits in quarantine. With neither, the outcome is the same as for an unknown
  // inviter, but nothing is kept.
  it.each([
    [{ result: 'reject', reason: 'no_seat_path' }, 'join-rejected', 0, 0],
    [{ result: 'pending', reason: 'class_unknown' }, 'join-waits-in-log', 0, 1],
    [{ result: 'pending', inviterDid: 'vera' }, 'held-unknown-inviter', 1, 0],
    [{ result: 'pending' }, 'held-unknown-inviter', 0, 0],
  ] as const)(
    'rejects, logs or quarantines a join according to its verdict: %o',
    async (verdict, outcome, held, logged) => {
      // The verdicts share this fake, so its earlier calls must not count for the next one.
      neighbours.logUnappliedEnvelope.mockClear()
      neighbours.validateJoinEvent.mockResolvedValue(verdict)
      expect(await take(await joinOfBoris())).toBe(outcome)
      expect(await context.quarantine.size()).toBe(held)
      expect(neighbours.logUnappliedEnvelope).toHaveBeenCalledTimes(logged)
    },
  )
})

describe('ephemeral events and calls', () => {
  beforeEach(() => void neighbours.handleEphemeralEvent.mockClear())

  it('accepts file chunks only from members, or from anyone in an open channel', async () => {
    const answer = { T: 'BRS', S: boris.did, rid: 'file', bh: 'hash' }
    // The bytes are added after signing, because the event signs only their hash. Routing joins
    // the two into `bchunks`, which is what the expected event contains.
    const chunk = { ...(await boris.write(chatId, 3, answer)), b: 'bytes' }
    const event = expect.objectContaining({ bchunks: [{ h: 'hash', d: 'bytes' }] })
    const handled = [context, event, chatId]

    expect(await take(chunk)).toBe('held-unknown-sender')
    expect(neighbours.handleEphemeralEvent).not.toHaveBeenCalled()
    // The last argument says that the chunk was not encrypted, as in an open channel, so the
    // unknown sender does not matter.
    expect(await take(chunk, 'live', false)).toBe('unlogged')
    expect(neighbours.handleEphemeralEvent).toHaveBeenLastCalledWith(...handled)
    await take(await borisJoins(2))
    expect(await take(chunk)).toBe('unlogged')
    expect(neighbours.handleEphemeralEvent).toHaveBeenCalledTimes(2)
  })

  // A late typing event still yields 'unlogged' and a late offer 'intake', so the outcome does not
  // tell whether anything was done. Only the two handlers' calls show that history and quarantine
  // had no effect there.
  it('handles typing events and call offers only when they arrive live', async () => {
    const calls = { handleEvent: vi.fn(), queryCall: vi.fn() }
    Object.assign(context, { ports: chatPorts.create(testPorts(null, { calls })) })
    const typing = build.buildTypingIndicatorEnvelope(anna.did, 'typing', true)
    const offer = build.buildCallOfferEnvelope(anna.did, 'call', 'video', 'phone', 5)
    for (const arrival of ['history', 'quarantine', 'live'] as const) {
      expect(await take(await anna.write(chatId, 3, typing), arrival)).toBe('unlogged')
      expect(await take(await anna.write(chatId, 3, offer), arrival)).toBe('intake')
    }
    expect(neighbours.handleEphemeralEvent).toHaveBeenCalledOnce()
    expect(calls.handleEvent).toHaveBeenCalledExactlyOnceWith(
      chatId,
      expect.objectContaining({ cid: 'call', md: 'video' }),
      { arrival: 'live', sentAt: expect.any(Number) },
    )
  })

  // The offer's age is measured on the relay's clock and subtracted from our own time. Setting our
  // clock 1,800,000 ms ahead must therefore move `sentAt` by 30 minutes, or a new call would look
  // half an hour old to us.
  it('dates a call offer by the own clock, even if that is wrong', async () => {
    const calls = { handleEvent: vi.fn<CallsPort['handleEvent']>(), queryCall: vi.fn() }
    Object.assign(context, { ports: chatPorts.create(testPorts(null, { calls })) })
    const offer = build.buildCallOfferEnvelope(anna.did, 'call', 'video', 'phone', 5)
    const sentAt: number[] = []
    for (const aheadMs of [0, 1_800_000]) {
      measureClock(aheadMs, chatId.split(':')[0])
      await take(await anna.write(chatId, 3, offer))
      sentAt.push(calls.handleEvent.mock.lastCall![2].sentAt!)
    }
    // Rounding to whole minutes absorbs the time that passes between the two calls.
    expect(Math.round((sentAt[1]! - sentAt[0]!) / 60_000)).toBe(30)
  })
})

// Anna is a member and her message is valid, so it is our own departure alone that stops it. The
// 'CSA' frame is still routed.
it('accepts only sync frames in a chat that we have left', async () => {
  await device.db.chats.update(chatId, { participation: { state: 'departed' } })
  expect(await take(await anna.say(chatId, 3, 'Tea?'))).toBe('departed')
  const frame = await anna.write(chatId, 3, { T: 'CSA', S: anna.did })
  expect(await take(frame)).toBe('unlogged')
})
