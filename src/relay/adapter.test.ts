/*
 * Runs the adapter over a router, mostly against a test relay, and checks what its callers see:
 * whether `connect` opens everything or attaches just what is missing, which events still arrive
 * when a listener throws, and when `waitForDrain` settles. Spies on the router show which calls
 * the adapter makes, and `expect.poll` waits for results that depend on the relay's replies.
 */
import { expect, it, vi } from 'vitest'
import {
  addressFor,
  type TestClient,
  testClient,
  testEnvelope,
  testPool,
  testRelay,
} from '@test/support/relay/relay-client'
import { WebSocketAdapter } from './adapter'

const CHAT = 'dev:general'

const subscribesOf = ({ router }: TestClient) => vi.spyOn(router, 'subscribe')

it('connects every pool on the first call, and only unserved pools on later calls', async () => {
  const pools = [
    { slug: 'dev', key: 'a' },
    { slug: 'other', key: 'b' },
  ]
  const relay = await testRelay({ pools })
  const client = testClient()
  const { router } = client
  const subscribe = subscribesOf(client)
  const adapter = new WebSocketAdapter(router)
  const [dev, other] = await Promise.all(
    pools.map((pool) => testPool(addressFor(relay, 'anna'), pool)),
  )
  await client.db.savePool(dev!)
  await adapter.connect(CHAT)
  expect(adapter.isConnected()).toBe(true)
  await adapter.sendTransportEnvelope(testEnvelope(CHAT))

  // Both pools have the same relay address, so the second must join the open connection: one entry
  // with two pool ids, not two entries.
  await router.addPool(other!)
  const connectAll = vi.spyOn(router, 'connectAll')
  await adapter.connect(CHAT)
  expect(connectAll).not.toHaveBeenCalled()
  expect(router.getConnections().map(({ poolIds }) => poolIds)).toEqual([[dev!.id, other!.id]])
  expect(subscribe).toHaveBeenCalledOnce()

  // The chat no longer counts as subscribed, so the next `connect` subscribes again and the spy's
  // count goes from 1 to 2.
  adapter.unsubscribe(CHAT)
  expect(adapter.isSubscribed(CHAT)).toBe(false)
  await adapter.connect(CHAT)
  expect(subscribe).toHaveBeenCalledTimes(2)
  await expect.poll(() => adapter.isSubscribed(CHAT)).toBe(true)
})

it('forwards connection, status and envelope events even if another listener throws', async () => {
  const relay = await testRelay()
  const client = testClient()
  await client.db.savePool(await testPool(relay.url))
  const adapter = new WebSocketAdapter(client.router)
  const fail = () => {
    throw new Error('a listener failed')
  }
  const news: unknown[][] = []
  adapter.onConnectionChange(fail)
  adapter.onMessageStatus(fail)
  adapter.onConnectionChange((connected) => news.push(['connected', connected]))
  adapter.onMessageStatus((id, status) => news.push([id, status]))
  // The rest parameter records each argument, so the one-element entry expected below also proves
  // that the listener gets nothing besides the envelope.
  adapter.onV3Envelope((...heard) => news.push(heard.map(({ id }) => id)))
  const stop = adapter.onConnectionChange(() => news.push(['stopped']))
  stop()

  await adapter.connect(CHAT)
  await relay.seen({ type: 'subscribed', chat: CHAT })
  const envelope = testEnvelope(CHAT)
  await adapter.sendTransportEnvelope(envelope)
  // Wait for all three entries before stopping the relay; otherwise the disconnect could be
  // recorded ahead of them.
  await expect.poll(() => news).toHaveLength(3)
  await relay.stop()
  await expect
    .poll(() => news.slice(0, 4))
    .toEqual([['connected', true], [envelope.id, 'sent'], [envelope.id], ['connected', false]])
  await relay.start()
})

it('waitForDrain resolves once the socket buffer is small enough and rejects when disconnected', async () => {
  const { router } = testClient()
  const adapter = new WebSocketAdapter(router)
  await expect(adapter.waitForDrain(CHAT, 0)).rejects.toThrow('Not connected')

  // With a mark of 200, the reading 300 waits and 200 resolves, leaving 100. With a mark of 50,
  // 100 waits, and the empty list then yields null, which rejects.
  const buffered = [300, 200, 100]
  vi.spyOn(router, 'bufferedAmountForChat').mockImplementation(() => buffered.shift() ?? null)
  await adapter.waitForDrain(CHAT, 200)
  expect(buffered).toEqual([100])
  await expect(adapter.waitForDrain(CHAT, 50)).rejects.toThrow('Not connected')
})
