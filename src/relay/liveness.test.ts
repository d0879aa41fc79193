/*
 * Checks when a router takes a relay for silent and when it replaces the connection. Most tests
 * share a healthy start of ten minutes on a fake relay, then switch its answers off or on, move
 * the clock and compare the recorded states. The last one sends frames through a proxy that it
 * freezes halfway. The expected times follow from an answer timeout of 5 s.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { startTcpProxy } from '@dev/relay/tcp-proxy'
import { routerWithFakeRelay } from '@test/support/relay/fake-relay'
import {
  connectedClient,
  testClient,
  testEnvelope,
  testPool,
  testRelay,
} from '@test/support/relay/relay-client'

const CHAT = 'dev:general'

/** Connects to a fake relay, and lists when the connection changes and how it then looks. */
async function watchedConnection() {
  const { line, router } = routerWithFakeRelay()
  await router.connectToServer('ws://relay.example/ws', [])
  // This one object is read throughout, even after its socket was replaced, so a replaced
  // connection can show up as 'connected' again.
  const [connection] = router.getConnections()
  const states: string[] = []
  router.onConnectionStatus(() => {
    const state = connection!.isSilent ? 'silent' : connection!.status
    if (state !== states.at(-1)) states.push(state)
  })
  // Ten minutes of answered pings must leave the list empty, so that later entries come from the
  // test's own steps.
  await vi.advanceTimersByTimeAsync(600_000)
  expect(states).toEqual([])
  return { line, router, states }
}

test('marks a relay that stops answering as silent within 20 s, and replaces it within 30 s', async () => {
  const { line, states } = await watchedConnection()
  line.answers = false
  await vi.advanceTimersByTimeAsync(20_000)
  expect(states).toEqual(['silent'])
  line.answers = true
  await vi.advanceTimersByTimeAsync(8000)
  expect(states.at(-1)).toBe('connected')
  expect(line.openings).toHaveLength(2)
})

test('keeps a silent connection on which a message arrives after all', async () => {
  const { line, states } = await watchedConnection()
  line.answers = false
  await vi.advanceTimersByTimeAsync(20_000)
  line.sendPong()
  line.answers = true
  await vi.advanceTimersByTimeAsync(600_000)
  expect(states).toEqual(['silent', 'connected'])
  expect(line.openings).toHaveLength(1)
})

test('waits for what arrived during sleep before it counts a relay as silent', async () => {
  const { line, states } = await watchedConnection()
  line.answers = false
  await vi.advanceTimersByTimeAsync(15_000)
  // The clock goes on during sleep, but timers fire only afterwards.
  vi.setSystemTime(Date.now() + 3_600_000)
  // Liveness measures lateness with performance.now(), so this clock has to jump too. It then
  // stands still: the pending timer is an hour late and leads to one more ping, while the timer of
  // that retry is on time and finds the pong.
  const now = performance.now() + 3_600_000
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  await vi.advanceTimersByTimeAsync(5000)
  line.sendPong()
  await vi.advanceTimersByTimeAsync(5000)
  expect(states).toEqual([])
})

test('gives a line more time if it falls silent again soon after it was replaced', async () => {
  const { line } = await watchedConnection()
  line.answers = false
  const waits = []
  for (let replaced = 1; replaced < 4; replaced++) {
    const start = Date.now()
    while (line.openings.length <= replaced) await vi.advanceTimersByTimeAsync(100)
    waits.push(Math.round((Date.now() - start) / 1000))
  }
  // The first wait depends on where in the ping cycle the answers stopped. Then the patience
  // doubles from 5 s: 5 + 10 = 15, and 5 + 20 = 25.
  expect(waits.slice(1)).toEqual([15, 25])
})

test('counts all relays as silent when the device goes offline, until something arrives', async () => {
  const { line, router, states } = await watchedConnection()
  router.networkIsGone()
  expect(states).toEqual(['silent'])
  line.sendPong()
  expect(states).toEqual(['silent', 'connected'])
})

test('receives again after the network has swallowed a connection without closing it', async () => {
  const relay = await testRelay()
  const anna = await connectedClient(relay, 'anna')
  const proxy = await startTcpProxy(relay.url)
  onTestFinished(proxy.stop)
  const boris = testClient({ pingInterval: 2000, answerTimeout: 500 })
  const pool = await testPool(proxy.url)
  boris.router.registerPool(pool)
  boris.router.subscribe(CHAT)
  await boris.router.connectToServer(pool.serverUrl, [pool.id])
  await expect.poll(() => boris.router.isSubscribed(CHAT)).toBe(true)

  const lost = new Promise((resolve) => boris.router.onConnection(resolve))
  proxy.freeze()
  await lost
  // The chat counted as subscribed before the freeze too, so this check means something only after
  // the wait above.
  await expect.poll(() => boris.router.isSubscribed(CHAT)).toBe(true)
  const envelope = testEnvelope(CHAT)
  await anna.router.sendTransportEnvelopeTracked(envelope)
  await expect.poll(() => boris.heard).toEqual([envelope])
})
