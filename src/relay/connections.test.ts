/*
 * Tests how the router opens, shares, loses and regains relay connections, and what that means for
 * pools and envelopes. Timing tests use a fake relay line and advance the timers by hand, so exact
 * waits can be checked. The others run against test relays, whose rules delay, drop or rewrite
 * frames to hold a connection in a chosen state. Sending a tracked envelope often comes last,
 * because it resolves only once a relay has acknowledged it.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { DEVELOPMENT_POOL } from '@dev/relay/pool'
import { routerWithFakeRelay } from '@test/support/relay/fake-relay'
import {
  addressFor,
  connectedClient,
  testClient,
  testEnvelope,
  testPool,
  testRelay,
} from '@test/support/relay/relay-client'

const CHAT = 'dev:general'

/** Records the URL of every WebSocket opened during the test. */
function recordOpenedSockets(): string[] {
  const urls: string[] = []
  // Taken before the stub is installed, so that the subclass extends the real WebSocket and the
  // sockets still work.
  const { WebSocket: Original } = globalThis
  vi.stubGlobal(
    'WebSocket',
    class extends Original {
      constructor(url: string) {
        urls.push(url)
        super(url)
      }
    },
  )
  // The stub replaces a global, so it must be undone even when the test fails.
  onTestFinished(() => void vi.unstubAllGlobals())
  return urls
}

test('backs off exponentially up to 30 s, and reconnects immediately when the network returns', async () => {
  const { line, router } = routerWithFakeRelay()
  await router.connectToServer('ws://relay.example/ws', [])
  line.isUp = false
  line.cut()
  await vi.advanceTimersByTimeAsync(300_000)
  // Each wait is the gap between one opening and the one before it. The first opening is the
  // successful one, cut straight away, so the first gap is the first delay. The waits grow by a
  // quarter, rounded down: 300, 375, then 468.75 becomes 468.
  const waits = line.openings.slice(1).map((at, index) => at - line.openings[index]!)
  expect(waits.slice(0, 3)).toEqual([300, 375, 468])
  expect(waits).toEqual(waits.toSorted((one, other) => one - other))
  expect(waits.slice(-2)).toEqual([30_000, 30_000])

  // The first attempt fails, and the next ones follow as soon as in a new outage.
  const before = line.openings.length
  router.networkMayBeBack()
  // One attempt comes at once, one after 300 ms and one 375 ms later, at 675 ms. The next would
  // follow after another 468 ms, so 700 ms sees exactly three.
  await vi.advanceTimersByTimeAsync(700)
  expect(line.openings.length - before).toBe(3)

  line.isUp = true
  router.networkMayBeBack()
  await vi.advanceTimersByTimeAsync(0)
  // A successful connection sets the attempts back to 0, so a later outage starts again with short
  // waits.
  expect(router.getConnections()).toMatchObject([{ status: 'connected', reconnectAttempts: 0 }])
})

test('is connected again within 3 s of the end of a 10 s outage', async () => {
  const { line, router } = routerWithFakeRelay()
  await router.connectToServer('ws://relay.example/ws', [])
  line.isUp = false
  line.cut()
  // With waits growing by a quarter from 300 ms, attempts fall at about 9,970 ms and 12,770 ms
  // after the cut. The first just misses the end of the outage, and the second is within the 3 s
  // allowed.
  await vi.advanceTimersByTimeAsync(10_000)
  line.isUp = true
  await vi.advanceTimersByTimeAsync(3000)
  expect(router.getConnections()).toMatchObject([{ status: 'connected' }])
})

test('opens a new socket when the network returns while one is still opening', async () => {
  const { line, router } = routerWithFakeRelay()
  line.isUnreachable = true
  const opening = router.connectToServer('ws://relay.example/ws', [])
  await vi.advanceTimersByTimeAsync(5000)
  line.isUnreachable = false
  router.networkMayBeBack()
  // The promise from the first call resolves through the replacement socket, so the caller need
  // not connect again. The two openings are the stuck one and its replacement.
  await opening
  expect(router.getConnections()).toMatchObject([{ status: 'connected' }])
  expect(line.openings).toHaveLength(2)
})

test('delivers envelopes sent during an outage in order and without duplicates', async () => {
  const relay = await testRelay()
  const anna = await connectedClient(relay, 'anna')
  const states: string[] = []
  anna.router.onConnection((_, connected) => states.push(connected ? 'up' : 'down'))
  await relay.stop()
  // Without this wait, envelopes could still go out on the old socket instead of being held for
  // the next one.
  await expect.poll(() => states).toContain('down')
  const envelopes = Array.from({ length: 5 }, () => testEnvelope(CHAT))
  // Nobody awaits these promises, so the empty handler keeps a rejection from failing the test
  // run.
  for (const envelope of envelopes)
    anna.router.sendTransportEnvelopeTracked(envelope).catch(() => {})
  await relay.start()
  await relay.seen({ type: 'ack', id: envelopes[4]!.id })
  const arrived = relay.frames.filter(({ dir, type }) => dir === 'in' && type === 'envelope')
  // Comparing the whole list checks both order and duplicates, since a repeated envelope would add
  // an id.
  expect(arrived.map(({ id }) => id)).toEqual(envelopes.map(({ id }) => id))
  // The first `up` is also the last state, so the router reconnected once and stayed connected.
  expect(states.indexOf('up')).toBe(states.length - 1)
})

test('retries a relay whose challenge or socket opening times out', async () => {
  const slow = await testRelay()
  const stalled = await testRelay({ pools: [{ slug: 'other', key: 'key' }] })
  stalled.set({ stalled: true })
  // Only the first challenge is dropped. The first login therefore times out, and the retry gets
  // through.
  slow.rule({ type: 'pool_challenge', times: 1 }, 'drop')
  const { router } = testClient({
    connectionTimeout: 500,
    poolAuthTimeout: 500,
    maxReconnectDelay: 100,
  })
  await router.initialize()
  const late = await testPool(stalled.url, { slug: 'other', key: 'key' })
  const pool = await testPool(slow.url)
  // The stalled relay's pool is added first, so the other pool can only become ready if the router
  // does not wait for it.
  await router.addPool(late)
  await router.addPool(pool)
  await router.connectAll()
  await expect.poll(() => router.getReadyPoolIds()).toEqual([pool.id])

  stalled.set({ stalled: false })
  await expect.poll(() => router.getReadyPoolIds()).toEqual([pool.id, late.id])
})

test("concurrent connects to one URL share a socket and authenticate each caller's pools", async () => {
  const pools = [
    { slug: 'one', key: 'k' },
    { slug: 'two', key: 'k' },
  ]
  const relay = await testRelay({ pools })
  const { router } = testClient()
  const [one, two] = await Promise.all(pools.map((pool) => testPool(relay.url, pool)))
  for (const pool of [one!, two!]) router.registerPool(pool)
  const opened = recordOpenedSockets()
  // Both calls begin before a socket is open. The second must join the first one's opening and
  // still have its own pool authenticated.
  await Promise.all([one!, two!].map(({ id }) => router.connectToServer(relay.url, [id])))
  expect(opened).toHaveLength(1)
  const [connection] = router.getConnections()
  // Compared as sets, because the order in which the two pools are authenticated does not matter
  // here.
  expect(new Set(connection!.poolIds)).toEqual(new Set([one!.id, two!.id]))
})

test('keeps a pool working when either of its two relays disconnects', async () => {
  const first = await testRelay()
  const second = await testRelay({ beside: first.url })
  const anna = await connectedClient(first, 'anna', { reconnectDelay: 600_000 })
  const [pool] = anna.router.getPools()
  await anna.db.chats.add({ id: CHAT } as never)
  await anna.router.connectToServer(addressFor(second, 'anna'), [pool!.id])
  await expect.poll(() => anna.router.servingForChat(CHAT)).toEqual([addressFor(second, 'anna')])
  // The stored chat is served by the relay that connected last, while a new subscription goes to
  // the pool's first connected relay. Each relay thus serves one chat when the first is cut.
  anna.router.subscribe('dev:new')
  await expect
    .poll(() => anna.router.servingForChat('dev:new'))
    .toEqual([addressFor(first, 'anna')])

  const told: string[][] = []
  anna.router.onPoolReady((_, chats) => told.push(chats))
  await anna.db.chats.add({ id: 'dev:new' } as never)
  // The relay keeps Anna out for ten minutes, so the pool has to live on the second relay alone.
  first.client('anna').cut({ abrupt: true, outMs: 600_000 })
  await expect
    .poll(() => anna.router.servingForChat('dev:new'))
    .toEqual([addressFor(second, 'anna')])
  expect(anna.router.getReadyPoolIds()).toEqual([pool!.id])
  // Only the chat that moved is reported; `dev:general` was on the second relay already.
  expect(told).toEqual([['dev:new']])
  await anna.router.sendTransportEnvelopeTracked(testEnvelope(CHAT))

  await first.stop()
  await first.start()
  // Cutting without `outMs` ends the outage, so the relay accepts Anna again.
  first.client('anna').cut()
  anna.router.networkMayBeBack()
  // Both relays must serve the chat before the second is cut, so that this time the first one has
  // to take over.
  await expect.poll(() => anna.router.servingForChat(CHAT).length).toBe(2)
  second.client('anna').cut({ abrupt: true, outMs: 600_000 })
  // This would time out if the router waited for the disconnected relay.
  await anna.router.sendTransportEnvelopeTracked(testEnvelope(CHAT))
})

test('never reconnects after halt()', async () => {
  const relay = await testRelay()
  const { router } = await connectedClient(relay, 'anna')
  // Recording starts after the client has connected, so any URL in the list was opened after the
  // halt.
  const opened = recordOpenedSockets()
  router.halt()
  expect(router.getConnections()).toEqual([])
  expect(router.getReadyPoolIds()).toEqual([])
  router.networkMayBeBack()
  await router.connectAll()
  expect(opened).toEqual([])
})

test('keeps the connection when a pool added while it is opening is refused', async () => {
  const relay = await testRelay()
  const [known, strange] = [
    await testPool(relay.url),
    await testPool(relay.url, { slug: 'strange', key: 'key' }),
  ]
  const { router } = testClient()
  for (const pool of [known, strange]) router.registerPool(pool)
  // Holding back the authorization leaves time to add the second pool while the first is still
  // being authenticated.
  relay.rule({ type: 'pool_authorized', times: 1 }, { delay: 100 })
  const opening = router.connectToServer(relay.url, [known.id])
  await relay.seen({ type: 'pool_proof' })
  // The refusal rejects this call alone; `opening` must still resolve.
  router.connectToServer(relay.url, [strange.id]).catch(() => {})
  await opening
  await router.sendTransportEnvelopeTracked(testEnvelope(CHAT))
})

test('serves a pool while another, added during the opening, still awaits its challenge', async () => {
  const other = { slug: 'other', key: 'key' }
  const relay = await testRelay({ pools: [DEVELOPMENT_POOL, other] })
  const [known, late] = [await testPool(relay.url), await testPool(relay.url, other)]
  // With a timeout of ten minutes, the known pool cannot become ready merely because the wait for
  // the other one ran out.
  const { router } = testClient({ poolAuthTimeout: 600_000 })
  for (const pool of [known, late]) router.registerPool(pool)
  relay.rule({ type: 'pool_authorized', times: 1 }, { delay: 100 })
  router.connectToServer(relay.url, [known.id]).catch(() => {})
  await relay.seen({ type: 'pool_proof' })
  // The known pool's proof has already been seen, so this rule affects only the late pool's
  // challenge. The returned function lifts it.
  const admit = relay.rule({ type: 'pool_challenge' }, 'drop')
  router.connectToServer(relay.url, [late.id]).catch(() => {})
  await router.sendTransportEnvelopeTracked(testEnvelope(CHAT))
  expect(router.getReadyPoolIds()).toEqual([known.id])

  // The pool that got no answer is proven after the next reconnect.
  admit()
})

test('moves a pool to a relay that is still authenticating when its current relay disconnects', async () => {
  const first = await testRelay()
  const strange = { slug: 'strange', key: 'key' }
  const second = await testRelay({ beside: first.url, pools: [DEVELOPMENT_POOL, strange] })
  const anna = await connectedClient(first, 'anna', { reconnectDelay: 600_000 })
  const [pool] = anna.router.getPools()
  const other = await testPool(addressFor(second, 'anna'), strange)
  anna.router.registerPool(other)
  // Withhold the other pool's result, so that the connection stays in authentication.
  second.rule({ type: 'pool_authorized' }, { set: { results: { [pool!.id]: true } } })
  const ready = new Promise((resolve) => anna.router.onPoolReady(resolve))
  const opening = anna.router.connectToServer(other.serverUrl, [pool!.id, other.id])
  // The second relay has to accept the pool before the first is cut, so that its connection is
  // waiting for the other pool's result alone.
  await ready
  first.client('anna').cut({ abrupt: true, outMs: 600_000 })
  // Although the second relay has accepted the pool, `connectionForPool` skips a connection whose
  // status is not yet `connected`.
  await expect.poll(() => anna.router.getConnectionForPool(pool!.id)).toBeUndefined()
  const results = { [other.id]: true }
  // Sends the withheld result by hand. That completes the authentication, and the pool can then be
  // served from this connection.
  second.client('anna').send({ type: 'pool_authorized', payload: { results } })
  await opening
  await anna.router.sendTransportEnvelopeTracked(testEnvelope(CHAT))
})

test('finishes connecting when a pool is removed during authentication', async () => {
  const relay = await testRelay({ pools: [DEVELOPMENT_POOL, { slug: 'other', key: 'key' }] })
  const kept = await testPool(relay.url)
  const removed = await testPool(relay.url, { slug: 'other', key: 'key' })
  const { router } = testClient({ poolAuthTimeout: 600_000 })
  for (const pool of [kept, removed]) router.registerPool(pool)
  relay.rule({ type: 'pool_authorized' }, { delay: 200 })
  const opening = router.connectToServer(relay.url, [kept.id, removed.id])
  // Seeing the proof shows that authentication has begun, and the delayed answer leaves time to
  // remove the pool before the results arrive.
  await relay.seen({ type: 'pool_proof' })
  await router.removePool(removed.id)
  await opening
  expect(router.getConnectionForPool(kept.id)).toBeDefined()
})
