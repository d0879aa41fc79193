/*
 * Follows envelopes from submission to acknowledgement, through lost acks, outages, withdrawal and
 * slow sockets. Most tests run router clients against a test relay, whose rules drop acks on
 * demand, and compare three records: the states reported to the sender, the frames the relay saw
 * and the ids the other client heard. The slow-connection tests instead put a bare
 * `EnvelopeSender` on a fake socket with fake timers, so that buffer size and ack timing can be
 * stepped exactly.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import {
  addressFor,
  connectedClient,
  type TestClient,
  testClient,
  testEnvelope,
  testPool,
  testRelay,
} from '@test/support/relay/relay-client'
import type { PoolConfig } from '@/storage/schema'
import { relayPorts } from './ports'
import { EnvelopeSender } from './sending'
import {
  createRouterState,
  type PoolRouterConfig,
  type RelayConnection,
  type RelayDatabase,
} from './router-state'

/**
 * The part before the colon routes the chat: it must equal the slug or name of exactly one
 * registered pool.
 */
const CHAT = 'dev:general'

/** Connects two clients: Anna, who sends, and Boris, who is subscribed to the chat. */
async function twoClients(config?: Partial<PoolRouterConfig>) {
  const relay = await testRelay()
  const anna = await connectedClient(relay, 'anna', config)
  const boris = await connectedClient(relay, 'boris')
  boris.router.subscribe(CHAT)
  // Without this wait, an envelope could reach the relay before Boris is subscribed.
  await relay.seen({ client: 'boris', type: 'subscribed' })
  return { relay, anna, boris, states: statesOf(anna) }
}

/**
 * Collects the states of each envelope in the order they are reported. It must be attached before
 * sending, because earlier states are not replayed.
 */
function statesOf({ router }: TestClient): Record<string, string[]> {
  const states: Record<string, string[]> = {}
  router.onEnvelopeState((id, _, state) => (states[id] ??= []).push(state))
  return states
}

const idsHeard = ({ heard }: TestClient) => heard.map(({ id }) => id)

it('sends an envelope once and resolves both callers when it is submitted twice', async () => {
  const { relay, anna, boris, states } = await twoClients()
  const envelope = testEnvelope(CHAT)
  await Promise.all([
    anna.router.sendTransportEnvelopeTracked(envelope),
    anna.router.sendTransportEnvelopeTracked(envelope),
  ])
  await expect.poll(() => idsHeard(boris)).toEqual([envelope.id])
  expect(states[envelope.id]).toEqual(['queued', 'sent', 'acked'])
  // Counting the frames that reach the relay shows that the second submission was merged in the
  // sender, not filtered out on Boris's side.
  expect(relay.frames.filter(({ dir, id }) => dir === 'in' && id === envelope.id)).toHaveLength(1)
})

it('rejects immediately without a connection, but keeps the envelope queued', async () => {
  const relay = await testRelay()
  const { router } = testClient()
  const pool = await testPool(relay.url)
  router.registerPool(pool)
  const states: string[] = []
  router.onEnvelopeState((_, __, state) => states.push(state))
  await expect(router.sendTransportEnvelopeTracked(testEnvelope('other:chat'))).rejects.toThrow(
    '[PoolRouter] No pool for chat: other:chat',
  )
  await expect(router.sendTransportEnvelopeTracked(testEnvelope(CHAT))).rejects.toThrow(
    `Not connected: pool of ${CHAT} has no live connection`,
  )
  expect(router.sendTransportEnvelopeEphemeral(testEnvelope(CHAT))).toBe(false)
  // The single entry belongs to the tracked envelope for `CHAT`. Neither the one without a pool
  // nor the ephemeral one entered the queue.
  expect(states).toEqual(['queued'])

  await router.connectToServer(pool.serverUrl, [pool.id])
  await expect.poll(() => states).toEqual(['queued', 'sent', 'acked'])
  expect(relay.frames.filter(({ type, dir }) => type === 'envelope' && dir === 'in')).toHaveLength(
    1,
  )
})

it('resends an unacknowledged envelope once, then gives up, but still accepts a late ack', async () => {
  const { relay, anna, boris, states } = await twoClients({ ackTimeout: 50 })
  const envelope = testEnvelope(CHAT)
  relay.rule({ client: 'anna', type: 'ack' }, 'drop')
  await expect(anna.router.sendTransportEnvelopeTracked(envelope)).rejects.toThrow(
    `ACK timeout for ${envelope.id}`,
  )
  const payload = { eventId: envelope.id, chatId: CHAT }
  // This ack is sent by hand and reaches Anna although the rule drops the relay's own acks.
  relay.client('anna').send({ type: 'ack', payload })
  // The first "queued,sent" is the original attempt and the second is the resend after 50 ms. A
  // second silent timeout gives "unacked" and rejects the promise, yet the late ack still moves
  // the envelope to "acked".
  await expect.poll(() => states[envelope.id]?.join()).toBe('queued,sent,queued,sent,unacked,acked')
  await expect.poll(() => idsHeard(boris)).toEqual([envelope.id])
})

it('reconnects after two unacknowledged envelopes in a row, unless an ack arrives between them', async () => {
  const { relay, anna } = await twoClients({ ackTimeout: 50 })
  const lost: string[] = []
  // Only losses are recorded, because `||` skips the push when `connected` is true.
  anna.router.onConnection((id, connected) => connected || lost.push(id))
  const hear = relay.rule({ client: 'anna', type: 'ack' }, 'drop')
  const sendInVain = () =>
    expect(anna.router.sendTransportEnvelopeTracked(testEnvelope(CHAT))).rejects.toThrow(
      'ACK timeout',
    )
  await sendInVain()
  const acked = new Promise((resolve) => anna.router.onAck(resolve))
  // The id matches nothing Anna sent: an ack for any envelope is enough to break the run of
  // failures.
  relay.client('anna').send({ type: 'ack', payload: { eventId: 'another', chatId: CHAT } })
  await acked
  await sendInVain()
  // There have been two failures by now, but the ack between them restarted the count, so it
  // stands at one. The next failure makes two in a row and drops the connection.
  expect(lost).toEqual([])
  await sendInVain()
  expect(lost).toHaveLength(1)
  hear()
  await expect.poll(() => anna.router.getReadyPoolIds()).toHaveLength(1)
})

it('preserves order across an outage and sends each envelope once after reconnecting', async () => {
  const { relay, anna, boris } = await twoClients()
  const envelopes = Array.from({ length: 5 }, () => testEnvelope(CHAT))
  const sent: Promise<unknown>[] = []
  const send = (from: number, to: number) => {
    // Turning a rejection into a string avoids unhandled rejections during the outage and lets the
    // reasons be checked at the end.
    for (const envelope of envelopes.slice(from, to))
      sent.push(anna.router.sendTransportEnvelopeTracked(envelope).catch(String))
  }
  // The relay receives these envelopes, but their acks are lost before the connection drops.
  const hear = relay.rule({ client: 'anna', type: 'ack' }, 'drop')
  send(0, 2)
  // Both envelopes must have reached the relay before the cut, or the frame count below would not
  // hold.
  await relay.seen({ client: 'anna', dir: 'in', id: envelopes[1]!.id })
  const [connection] = anna.router.getConnections()
  relay.client('anna').cut({ abrupt: true, outMs: 100 })
  // The remaining three must be submitted after the socket has closed, so that they are queued
  // behind the two unacknowledged ones.
  await expect.poll(() => connection!.ws?.readyState).not.toBe(1)
  send(2, 5)
  hear()

  await expect.poll(() => idsHeard(boris)).toEqual(envelopes.map(({ id }) => id))
  const again = relay.frames
    .filter(({ client, dir, type }) => client === 'anna' && dir === 'in' && type === 'envelope')
    .map(({ id }) => id)
  // The first two frames date from before the outage. After it come all five in their original
  // order, so the unacknowledged pair is resent ahead of the envelopes queued later.
  expect(again.slice(2)).toEqual(envelopes.map(({ id }) => id))
  // A fulfilled send yields undefined and is matched as an empty string. The only failure allowed
  // is the immediate rejection for lack of a connection, which leaves the envelope queued.
  for (const failure of await Promise.all(sent)) expect(failure ?? '').toMatch(/^$|Not connected/)
})

it('sends nothing while the device is offline and the socket still open, so that it can be withdrawn', async () => {
  const { relay, anna, boris, states } = await twoClients()
  const [withdrawn, kept] = [testEnvelope(CHAT), testEnvelope(CHAT)]
  anna.router.networkIsGone()
  const failure = anna.router.sendTransportEnvelopeTracked(withdrawn).catch(String)
  const sent = anna.router.sendTransportEnvelopeTracked(kept)
  // Withdrawal succeeds only while the envelope waits in the queue, so this also shows that
  // nothing was written to the open socket.
  expect(anna.router.withdrawEnvelope(withdrawn.id)).toBe(true)
  expect(await failure).toContain('withdrawn')
  expect(states[kept.id]).toEqual(['queued'])

  anna.router.networkMayBeBack()
  await sent
  await expect.poll(() => idsHeard(boris)).toEqual([kept.id])
  expect(relay.frames.filter(({ id }) => id === withdrawn.id)).toEqual([])
})

describe('on a slow connection', () => {
  afterEach(() => {
    vi.useRealTimers()
    vi.restoreAllMocks()
  })

  /** Creates a sender on a fake socket whose buffer the test drains by hand. */
  function slowSender() {
    // The fake clock must be in place before the sender sets its first timer.
    vi.useFakeTimers()
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    const written: string[] = []
    const socket = {
      readyState: 1,
      bufferedAmount: 0,
      // Every write adds to the buffer and nothing leaves it until a test subtracts from
      // `bufferedAmount`.
      send(text: string) {
        socket.bufferedAmount += text.length
        written.push((JSON.parse(text) as { id: string }).id)
      },
    }
    // Routing needs all of this to agree: a connected relay that lists the pool, the relay among
    // the pool's servers, the pool marked ready, and a slug matching the chat's prefix.
    const connection = { serverId: 's', status: 'connected', poolIds: ['p'], ws: socket }
    const state = createRouterState({}, {} as RelayDatabase, relayPorts.get)
    state.connections.set('s', connection as unknown as RelayConnection)
    state.poolServers.add('p', 's')
    state.poolReadySet.add('p')
    state.poolConfigs.set('p', { id: 'p', slug: 'dev' } as PoolConfig)
    const sender = new EnvelopeSender(state, { dropLostSocket: () => {} })
    const ack = (eventId: string) =>
      sender.handleAck(state.connections.get('s')!, { eventId, chatId: CHAT })
    return { socket, sender, written, ack }
  }

  it('pauses the ack timeout while a file ahead of the message is still being written', async () => {
    const { socket, sender, written } = slowSender()
    const sendFile = () =>
      sender.sendTransportEnvelopeEphemeral(testEnvelope(CHAT, { id: 'file', b: 'x'.repeat(4000) }))
    sendFile()
    sender.sendTransportEnvelopeTracked(testEnvelope(CHAT, { id: 'message' })).catch(() => {})
    const sends = () => written.filter((id) => id === 'message').length
    // The buffer never shrinks overall, because more file data is queued behind the message.
    for (let look = 0; look < 3; look++) {
      // Each round drains 1300 but adds another file of over 4000. After three rounds 3900 have
      // left, less than the first file's body alone, so the message is still behind it.
      socket.bufferedAmount -= 1300
      sendFile()
      await vi.advanceTimersByTimeAsync(1500)
      expect(sends()).toBe(1)
    }
    // This brings the drained total to 5200, beyond the first file and the short message.
    socket.bufferedAmount -= 1300
    await vi.advanceTimersByTimeAsync(1500)
    expect(sends()).toBe(1)
    // The message has now left the buffer, and a full timeout passes without an ack.
    await vi.advanceTimersByTimeAsync(1500)
    expect(sends()).toBe(2)
  })

  it('extends the ack timeout while the relay is still acknowledging earlier envelopes', async () => {
    const { sender, written, ack } = slowSender()
    const ids = ['first', 'second', 'third', 'last']
    for (const id of ids)
      sender.sendTransportEnvelopeTracked(testEnvelope(CHAT, { id })).catch(() => {})
    // The acks arrive at 1000, 2000 and 3000 ms. Each one restarts the wait for the rest, so
    // "last" is due at 3000 + 1500 = 4500 ms: not yet resent at 4400, resent 100 ms later.
    for (const id of ids.slice(0, 3)) {
      await vi.advanceTimersByTimeAsync(1000)
      ack(id)
    }
    await vi.advanceTimersByTimeAsync(1400)
    expect(written).toEqual(ids)
    await vi.advanceTimersByTimeAsync(100)
    expect(written).toEqual([...ids, 'last'])
  })

  it('resends after the normal timeout when the buffer is not draining', async () => {
    const { sender, written } = slowSender()
    sender.sendTransportEnvelopeEphemeral(testEnvelope(CHAT, { id: 'file' }))
    sender.sendTransportEnvelopeTracked(testEnvelope(CHAT, { id: 'message' })).catch(() => {})
    await vi.advanceTimersByTimeAsync(1500)
    // With a constant buffer there is no progress to wait for, so the message is resent at 1500
    // ms. The ephemeral file is not repeated.
    expect(written).toEqual(['file', 'message', 'message'])
  })
})

it('whenChatRoutable resolves once the chat has a connection, and rejects if aborted first', async () => {
  const relay = await testRelay()
  const { router } = testClient()
  const pool = await testPool(addressFor(relay, 'anna'))
  router.registerPool(pool)
  const given = new AbortController()
  const arrived = vi.fn<() => void>()
  const waiting = router.whenChatRoutable(CHAT).then(arrived)
  // Two callers wait for the same chat, and aborting one must leave the other waiting.
  const givenUp = router.whenChatRoutable(CHAT, given.signal)
  given.abort()
  await expect(givenUp).rejects.toThrow('whenChatRoutable aborted')
  await expect(router.whenChatRoutable(CHAT, given.signal)).rejects.toThrow('aborted')
  expect(arrived).not.toHaveBeenCalled()

  await router.connectToServer(pool.serverUrl, [pool.id])
  await waiting
  // A chat that is already routable resolves even with an aborted signal.
  await router.whenChatRoutable(CHAT, given.signal)
})
