/*
 * Checks what a client makes of the frames that relays send it: malformed ones, repeated
 * envelopes, echoes, evictions and backlog reports. The earlier tests run whole clients against
 * test relays over connections. The last two feed a receiver directly under fake timers, because
 * they depend on exact times and on tens of thousands of envelopes.
 */
import { expect, test, vi } from 'vitest'
import {
  addressFor,
  connectedClient,
  testEnvelope,
  testRelay,
} from '@test/support/relay/relay-client'
import { RelayReceiver } from './receiving'
import { MAX_DEDUP_ENTRIES, REPLAY_WINDOW_MS } from './recent-envelopes'
import { createRouterState, type RelayConnection } from './router-state'

/**
 * One of the hostile texts below spells out this same chat, so change both together.
 */
const CHAT = 'dev:general'

const WRONG: unknown[] = [null, [], {}, 'text', 7, true]

/** One well-formed frame of each type, all referring to unknown pools, chats and envelopes. */
const FRAMES: [type: string, payload: object][] = [
  ['pool_challenge', { challenges: { stranger: 'challenge' } }],
  ['pool_authorized', { results: { stranger: true } }],
  ['subscribed', { chatId: 'nowhere' }],
  ['unsubscribed', { chatId: 'nowhere' }],
  ['ack', { eventId: 'unsent', chatId: 'nowhere', on: ['a'], c: 0, q: 0, t2: 1, t3: 1 }],
  ['pong', { on: ['a'], c: 0, q: 0, t1: 1, t2: 1, t3: 1 }],
  ['presence_update', { h: 'a', on: true, ts: 1 }],
  ['peers', { serverId: 'peer', peers: [] }],
  ['ice_servers', { servers: [] }],
  ['knock_terms', { chatId: 'nowhere', epoch: 1, difficulty: 1 }],
  ['evicted', { frames: 1, lost: [], folded: {}, chats: { nowhere: 1 } }],
  ['error', { code: 'pool_auth_required', chatId: 'nowhere', poolId: '', id: 'unsent' }],
  ['event', { type: 'strange', chatId: 'nowhere' }],
]

test('survives malformed frames without throwing, disconnecting or losing later envelopes', async () => {
  const relay = await testRelay()
  const { router, heard } = await connectedClient(relay, 'anna')
  router.subscribe(CHAT)
  await relay.seen({ type: 'subscribed' })
  // `vi.mocked` only changes the type, so `console.error` must already be a mock for the check at
  // the end to work.
  const log = vi.mocked(console.error)
  const anna = relay.client('anna')
  // Each frame type is sent without a payload, with its proper one, and with each wrong value in
  // place of the payload and of each member. For "ack", with seven members, that makes 2 + 6 × 8 =
  // 50 messages.
  const hostile = [
    '{"v":3,',
    'null',
    '[]',
    '7',
    '{"type":"constructor"}',
    '{"type":"__proto__","payload":{}}',
    '{"v":3,"e":"","c":"dev:general"}',
    '{"type":"pool_authorized","payload":{"results":{"stranger":true,"__proto__":true}}}',
    '{"type":"pool_challenge","payload":{"challenges":{"stranger":"a\\u0000b"}}}',
    '{"type":"peers","payload":{"peers":[null,{"serverId":"x","endpoints":[7],"poolIds":"y"}]}}',
    '{"type":"ice_servers","payload":{"servers":[null,{"urls":7}]}}',
    '{"type":"evicted","payload":{"lost":[null,{"c":7}],"folded":{"a":"b"}}}',
    ...FRAMES.flatMap(([type, payload]) => [
      { type },
      { type, payload },
      ...WRONG.flatMap((wrong) => [
        { type, payload: wrong },
        ...Object.keys(payload).map((member) => ({
          type,
          payload: { ...payload, [member]: wrong },
        })),
      ]),
    ]),
  ]
  for (const message of hostile) anna.send(message)
  // Sent last on the same connection, so hearing it means the hostile messages before it have
  // arrived. It must also be the only envelope heard.
  const envelope = testEnvelope(CHAT)
  anna.send(envelope)
  await expect.poll(() => heard).toEqual([envelope])
  expect(log).not.toHaveBeenCalled()
  expect(router.getConnections()).toMatchObject([{ status: 'connected' }])
  // The unknown pool "stranger", authorized by some of the frames, must not have joined the
  // connection.
  expect(router.getConnections()[0]!.poolIds).toEqual(router.getReadyPoolIds())
})

test('emits each envelope once, even if it is repeated or arrives on several connections', async () => {
  const relay = await testRelay()
  const second = await testRelay({ beside: relay.url })
  const anna = await connectedClient(relay, 'anna')
  const boris = await connectedClient(relay, 'boris')
  await boris.db.chats.add({ id: CHAT } as never)
  boris.router.subscribe(CHAT)
  await boris.router.connectToServer(addressFor(second, 'boris'), boris.router.getReadyPoolIds())
  await expect.poll(() => boris.router.servingForChat(CHAT).length).toBe(2)
  relay.rule({ type: 'envelope' }, 'twice')

  // Added before the listener that fills `last`, to show that a failing listener does not keep
  // envelopes from those after it.
  boris.router.onV3Envelope(() => {
    throw new Error('a listener that fails')
  })
  const last: string[] = []
  boris.router.onV3Envelope(({ id }) => last.push(id))
  const envelopes = [testEnvelope(CHAT), testEnvelope(CHAT), testEnvelope(CHAT)]
  for (const envelope of envelopes) await anna.router.sendTransportEnvelopeTracked(envelope)
  await expect.poll(() => boris.heard.length).toBe(3)
  // Three envelopes may be heard before the second relay has delivered its copies, so the
  // comparison waits for the last of them.
  await second.seen({ client: 'boris', type: 'envelope', id: envelopes[2]!.id })
  expect(boris.heard).toEqual(envelopes)
  expect(last).toEqual(envelopes.map(({ id }) => id))
})

test('ignores our own sync frames and file chunks when the relay echoes them', async () => {
  const relay = await testRelay()
  const { router, heard } = await connectedClient(relay, 'anna')
  router.subscribe(CHAT)
  await relay.seen({ type: 'subscribed' })
  // Only the last frame has no `cl`. It is an echo of our own as well, yet it must be heard.
  const frames = (['a', 'q', 'r', 'b', undefined] as const).map((cl) =>
    testEnvelope(CHAT, cl ? { cl } : {}),
  )
  for (const frame of frames) router.sendTransportEnvelope(frame)
  for (const { id } of frames) await relay.seen({ client: 'anna', dir: 'out', id })
  await expect.poll(() => heard).toEqual([frames[4]])
})

test('reports evicted envelopes once, with the affected chats', async () => {
  const relay = await testRelay()
  const anna = await connectedClient(relay, 'anna')
  const boris = await connectedClient(relay, 'boris')
  for (const chat of [CHAT, 'dev:other']) boris.router.subscribe(chat)
  await relay.seen({ client: 'boris', type: 'subscribed', chat: 'dev:other' })
  const told: unknown[] = []
  boris.router.onEvicted((...news) => told.push(news))
  relay.rule({ client: 'boris', type: 'envelope' }, 'evict')
  const [one, two] = [testEnvelope(CHAT), testEnvelope('dev:other')]
  await anna.router.sendTransportEnvelopeTracked(one)
  await anna.router.sendTransportEnvelopeTracked(two)
  relay.client('boris').tellEvicted(1)
  relay.client('boris').tellEvicted()
  // The outer array lists the calls and the inner one holds the arguments of a call. The relay
  // tells of evictions twice, but a single call must cover both chats.
  await expect
    .poll(() => told)
    .toEqual([
      [
        [CHAT, 'dev:other'],
        { lost: [{ chat: CHAT, id: one.id, ts: one.ts }], folded: { 'dev:other': two.ts } },
      ],
    ])
})

/** Creates a receiver that is fed directly, without a socket. */
function bareReceiver() {
  // Time stands still until a test advances it. Each test that uses this must restore the real
  // timers.
  vi.useFakeTimers({ now: 1_000_000 })
  const state = createRouterState({}, {} as never, () => ({}) as never)
  const receiver = new RelayReceiver(state)
  const connection = { serverId: 'server' } as RelayConnection
  const heard: string[] = []
  state.listeners.envelope.add(({ id }) => heard.push(id))
  let drained = 0
  state.listeners.relayTailDrained.add(() => drained++)
  const take = (id: string) =>
    receiver.receive(connection, JSON.stringify(testEnvelope(CHAT, { id })))
  // `drained` is a function because the plain number would stay at its value of this moment.
  return { receiver, connection, take, heard, drained: () => drained }
}

test('remembers envelope ids for five minutes, up to 50,000 of them', () => {
  const { take, heard } = bareReceiver()
  for (let id = 0; id < 26_000; id++) take(`old ${id}`)
  vi.advanceTimersByTime(REPLAY_WINDOW_MS - 1)
  take('old 0')
  expect(heard).toHaveLength(26_000)
  // Now 300,001 ms have passed since the first ids. The repeat of "old 0" a moment ago did not
  // renew it, so it is heard again: 26,000 + 1000 + 1 = 27,001.
  vi.advanceTimersByTime(2)
  for (let id = 0; id < 1000; id++) take(`young ${id}`)
  take('old 0')
  expect(heard.splice(0)).toHaveLength(27_001)

  for (let id = 0; id < MAX_DEDUP_ENTRIES; id++) take(`new ${id}`)
  heard.length = 0
  take(`new ${MAX_DEDUP_ENTRIES - 1}`)
  take('young 0')
  // No time has passed since "young 0" was first taken, so only the 50,000 newer ids can have
  // pushed it out. The newest id is still known and is not heard.
  expect(heard).toEqual(['young 0'])
  vi.useRealTimers()
})

test('emits relayTailDrained once the backlog is empty and envelopes stop arriving', () => {
  const { receiver, connection, take, drained } = bareReceiver()
  receiver.recordBacklog(connection, 0)
  receiver.recordBacklog(connection, 700)
  expect(receiver.relayBacklog()).toBe(700)
  take('late')
  receiver.recordBacklog(connection, 0)
  vi.advanceTimersByTime(1000)
  // An empty backlog is not enough: 1000 ms after "late" the receiver still counts as receiving,
  // and by 2000 ms it has gone quiet and told its listeners once.
  expect([receiver.relayReceiving(), drained()]).toEqual([true, 0])
  vi.advanceTimersByTime(1000)
  expect([receiver.relayReceiving(), drained()]).toEqual([false, 1])

  receiver.recordBacklog(connection, 700)
  vi.advanceTimersByTime(60_001)
  // A backlog report with no successor for over 60,000 ms no longer counts, so a relay that falls
  // silent cannot hold up the drained signal.
  expect(receiver.relayBacklog()).toBe(0)
  receiver.wakeWhenQuiet()
  vi.advanceTimersByTime(0)
  expect(drained()).toBe(2)

  receiver.recordBacklog(connection, 700)
  // Dropping the connection drops its 700 as well, which leaves no backlog and brings the third
  // signal.
  receiver.forget(connection)
  vi.advanceTimersByTime(0)
  expect(drained()).toBe(3)
  vi.useRealTimers()
})
