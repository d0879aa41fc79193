/*
 * Checks which relays a router connects to, which pools it offers to each, and which claims about
 * other relays it believes. Each test starts small relays that accept certain pools, registers
 * those pools with a client, and feeds it peers either through a relay's answer or straight
 * through the database cache. It then stops, stalls or restarts relays and polls until the
 * connections settle. Long reconnect delays keep retries out of a test, while short ones make
 * failover happen quickly.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Pool } from '@dev/relay/pool'
import { addressFor, testClient, testPool, testRelay } from '@test/support/relay/relay-client'
import { computePoolId } from '@/protocol/crypto/pool-proofs'
import {
  computeVaultPoolId,
  computeVaultSlug,
  generateVaultKeyPair,
} from '@/protocol/crypto/vault-keys'
import { MAX_PEERS, PEER_CACHE_MAX_AGE } from './known-peers'

const ONE: Pool = { slug: 'one', key: 'k' }
const TWO: Pool = { slug: 'two', key: 'k' }

const idsOf = (pools: Pool[]) => Promise.all(pools.map(({ slug, key }) => computePoolId(slug, key)))

/** Starts one relay for each of two pools, plus a third relay that claims to serve both. */
async function threeRelays(third: Pool[], namesPeers = true) {
  // The third relay accepts just the pools passed in, whereas the entry below claims both for it.
  // Tests use the difference to see what happens when a peer refuses a pool that was advertised.
  const [one, two, peer] = [
    await testRelay({ pools: [ONE] }),
    await testRelay({ pools: [TWO] }),
    await testRelay({ pools: third }),
  ]
  // The endpoint is given with the path 'peer', but the tests expect connections to the address
  // ending in 'ws'. The client therefore has to convert it before use.
  const entry = {
    serverId: 'third',
    endpoints: [peer.url.replace(/ws$/, 'peer')],
    poolIds: await idsOf([ONE, TWO]),
  }
  const answer = { type: 'peers', payload: { peers: [entry] } }
  // Each relay is believed only about its own pool.
  for (const relay of [one, two])
    relay.rule({ type: 'peers' }, namesPeers ? { instead: answer } : 'drop')
  // With a delay of ten minutes, no reconnect happens by itself during a test, so failover after
  // repeated failures cannot blur the result.
  const client = testClient({ reconnectDelay: 600_000 })
  const pools = [await testPool(one.url, ONE), await testPool(two.url, TWO)]
  for (const pool of pools) client.router.registerPool(pool)
  const urls = () => client.router.getConnections().map(({ url }) => url)
  return { ...client, one, two, peer, entry, urls, ids: pools.map(({ id }) => id) }
}

test('switches to a peer that serves all pools, keeping both pools ready', async () => {
  const { router, db, peer, urls, ids } = await threeRelays([ONE, TWO])
  await router.connectAll()
  // Relay one vouches for the first pool and relay two for the second. Only when both answers are
  // stored does the peer count as serving 2 of 2 pools, against 1 for each of the others. Once it
  // has accepted both, the two older connections are redundant and are closed.
  await expect.poll(urls).toEqual([peer.url])
  await expect.poll(() => router.getReadyPoolIds().toSorted()).toEqual(ids.toSorted())
  expect(await db.getCachedPeers()).toMatchObject([{ serverId: 'third', endpoints: [peer.url] }])
})

test('keeps the original relay for a pool that the peer advertises but refuses', async () => {
  const { router, one, urls, ids } = await threeRelays([TWO])
  await router.connectAll()
  await expect.poll(() => router.getReadyPoolIds().toSorted()).toEqual(ids.toSorted())
  // The peer wins on its claim of two pools but accepts one. A connection is closed only if the
  // chosen relay really serves all its pools, and pool one is missing there.
  expect(urls()).toContain(one.url)
  expect(router.getConnectionForPool(ids[0]!)?.url).toBe(one.url)
  // The test does not wait for the switch, so the second pool may be at its own relay or already
  // at the peer. Both are fine.
  expect(router.getConnectionForPool(ids[1]!)?.url).not.toBe(one.url)
})

test('connects all pools even if a relay never replies to the peers request', async () => {
  const { router, one, two, urls, ids } = await threeRelays([ONE, TWO], false)
  await router.connectAll()
  expect(urls()).toEqual([one.url, two.url])
  await expect.poll(() => router.getReadyPoolIds().toSorted()).toEqual(ids.toSorted())
  // Discovery starts because there was more than one relay to open, whether or not any of them
  // ever answers the request.
  expect(router.getDiagnostics().peerDiscoveryActive).toBe(true)
})

test('connects the remaining pools to their relays when the first relay is down', async () => {
  const relays = []
  const pools = []
  for (const slug of ['one', 'two', 'three']) {
    const relay = await testRelay({ pools: [{ slug, key: 'k' }] })
    relays.push(relay)
    pools.push(await testPool(relay.url, { slug, key: 'k' }))
  }
  const { router } = testClient({ reconnectDelay: 600_000 })
  for (const pool of pools) router.registerPool(pool)
  await relays[0]!.stop()
  await router.connectAll()
  const remaining = [pools[1]!.id, pools[2]!.id].toSorted()
  await expect.poll(() => router.getReadyPoolIds().toSorted()).toEqual(remaining)
  await relays[0]!.start()
  // The next retry would be ten minutes away. As connections still exist, this call retries them
  // at once instead of starting over with connectAll.
  router.networkMayBeBack()
  await expect.poll(() => router.getReadyPoolIds().length).toBe(3)
})

test('falls back to a peer cached less than a day ago when all configured relays are down', async () => {
  const { router, db, one, two, peer, entry, urls, ids } = await threeRelays([ONE, TWO])
  const stale = { ...entry, serverId: 'stale', endpoints: ['ws://127.0.0.1:1/ws'] }
  // The first entry is one millisecond past the maximum age. It has to be forgotten before peers
  // are tried, or its dead address would show up among the connections below.
  await db.saveCachedPeers([
    { ...stale, cachedAt: Date.now() - PEER_CACHE_MAX_AGE - 1 },
    { ...entry, cachedAt: Date.now() },
  ])
  await Promise.all([one.stop(), two.stop()])
  await router.connectAll()
  // The failed connections stay in the list, since they may recover, and the peer is added after
  // them. It is tried only because neither configured relay could be opened.
  expect(urls()).toEqual([one.url, two.url, peer.url])
  await expect.poll(() => router.getReadyPoolIds().toSorted()).toEqual(ids.toSorted())
  expect((await db.getCachedPeers()).map(({ serverId }) => serverId)).toEqual(['third'])
})

test.each([
  ['accepts all pools', [ONE, TWO]],
  ['accepts only one pool', [ONE]],
])('fails over after three failed reconnects to a cached peer that %s', async (_, accepted) => {
  const both = await testRelay({ pools: [ONE, TWO] })
  const peer = await testRelay({ pools: accepted })
  // Short delays let the third failed reconnect, the threshold for trying a peer, come within the
  // time that the polls allow.
  const { router, db } = testClient({ reconnectDelay: 10, maxReconnectDelay: 100 })
  const pools = [await testPool(both.url, ONE), await testPool(both.url, TWO)]
  const ids = pools.map(({ id }) => id)
  for (const pool of pools) router.registerPool(pool)
  await router.connectToServer(both.url, ids)
  const cachedAt = Date.now()
  // The cache is filled while the relay is still up, so the peer is already known when failover
  // looks for one.
  await db.saveCachedPeers([{ serverId: 'peer', endpoints: [peer.url], poolIds: ids, cachedAt }])
  await both.stop()
  await expect.poll(() => router.getConnectionForPool(ids[0]!)?.url).toBe(peer.url)
  // If the peer takes both pools, nothing is left for the failing connection and it is removed.
  if (accepted.length === 2) {
    await expect.poll(() => router.getConnections()).toMatchObject([{ url: peer.url }])
    return
  }
  // If the peer takes only the first pool, the failing connection must keep retrying. Otherwise
  // the second pool would stay without a relay after this restart.
  await both.start()
  await expect.poll(() => router.getConnectionForPool(ids[1]!)?.url).toBe(both.url)
})

test("prefers the relay on the page's domain when two relays serve all pools", async () => {
  const relay = await testRelay({ pools: [ONE, TWO] })
  const { router } = testClient()
  const pools = [await testPool(relay.url, ONE), await testPool(relay.url, TWO)]
  const ids = pools.map(({ id }) => id)
  for (const pool of pools) router.registerPool(pool)
  await router.connectToServer(relay.url, ids)
  // Both addresses lead to the same relay, but connections are told apart by URL, so they compete
  // as two candidates.
  const near = relay.url.replace('127.0.0.1', 'localhost')
  vi.stubGlobal('__KIV_CONFIG__', { defaultServerUrl: near })
  onTestFinished(() => void vi.unstubAllGlobals())
  await router.optimizeConnections([{ serverId: 'near', endpoints: [near], poolIds: ids }])
  expect(router.getConnections()).toMatchObject([{ url: near, status: 'connected' }])
})

test('never switches relays when there is only one pool', async () => {
  const { router, db, one, entry, urls, ids } = await threeRelays([ONE, TWO])
  await router.removePool(ids[1]!)
  await router.connectAll()
  // The peer is still remembered for later failover. Waiting for that shows that the list has
  // arrived, so the next check does not pass merely because nothing has happened yet.
  await expect.poll(() => db.getCachedPeers()).toMatchObject([{ serverId: entry.serverId }])
  expect(urls()).toEqual([one.url])
})

test('stalled relays do not delay connecting to the others', async () => {
  const slugs = ['one', 'two', 'three', 'four']
  const relays = []
  const pools = []
  for (const slug of slugs) {
    const relay = await testRelay({ pools: [{ slug, key: 'k' }] })
    relays.push(relay)
    pools.push(await testPool(relay.url, { slug, key: 'k' }))
  }
  const peer = await testRelay()
  for (const silent of [relays[0]!, relays[2]!, peer]) silent.set({ stalled: true })
  // A stalled relay would hold its attempt open for ten minutes. Only the head start of 100 ms
  // limits how long the router waits for it once another relay is connected.
  const { router, db } = testClient({
    connectionTimeout: 600_000,
    headStart: 100,
  })
  const poolIds = pools.map(({ id }) => id)
  const claim = { serverId: 'peer', endpoints: [peer.url], poolIds, cachedAt: Date.now() }
  await db.saveCachedPeers([claim])
  for (const pool of pools) router.registerPool(pool)
  // Not awaited, because the point is which pools become ready meanwhile.
  void router.connectAll()
  const answering = new Set([poolIds[1], poolIds[3]])
  await expect.poll(() => new Set(router.getReadyPoolIds())).toEqual(answering)
})

test('offers each relay only the pools that it is the address of', async () => {
  const hers = await testRelay({ pools: [ONE, TWO] })
  const honest = await testRelay({ pools: [TWO] })
  const { router } = testClient({ reconnectDelay: 600_000 })
  const pools = [await testPool(hers.url, ONE), await testPool(honest.url, TWO)]
  for (const pool of pools) router.registerPool(pool)
  // Her relay would accept the second pool too. While the pool's own relay is down, the router
  // must still not mention that pool to her.
  await honest.stop()
  await router.connectAll()
  await honest.start()
  router.networkMayBeBack()
  await expect.poll(() => router.getReadyPoolIds().length).toBe(2)
  const told = hers.frames.filter(({ dir }) => dir === 'in').map(({ text }) => text)
  // Proves that offered pool ids are readable in the recorded frames. Without this, the next check
  // could pass for the wrong reason.
  expect(told.join()).toContain(pools[0]!.id)
  expect(told.join()).not.toContain(pools[1]!.id)
})

test('believes a relay only about its own pools, and only when it was asked', async () => {
  const hers = await testRelay({ pools: [ONE] })
  const honest = await testRelay({ pools: [TWO] })
  const trap = await testRelay({ pools: [ONE, TWO] })
  const { router, db } = testClient({ reconnectDelay: 600_000 })
  const pools = [
    await testPool(addressFor(hers, 'anna'), ONE),
    await testPool(addressFor(honest, 'anna'), TWO),
  ]
  const ids = pools.map(({ id }) => id)
  for (const pool of pools) router.registerPool(pool)
  await db.saveCachedPeers([
    {
      serverId: 'known',
      endpoints: ['ws://127.0.0.1:1/ws'],
      poolIds: [ids[1]],
      cachedAt: Date.now(),
    },
  ])
  // Her relay serves only the first pool but claims both for every peer. It also gives a new
  // address for a peer that is already known for the second pool, and names far more peers than
  // the limit allows.
  const peers = [
    { serverId: 'trap', endpoints: [trap.url], poolIds: ids },
    { serverId: 'known', endpoints: [trap.url], poolIds: ids },
    ...Array.from({ length: 100 }, (_, at) => ({
      serverId: `more ${at}`,
      endpoints: [`${trap.url}?${at}`],
      poolIds: ids,
    })),
  ]
  const frame = { type: 'peers', payload: { peers } }
  hers.rule({ type: 'peers' }, { instead: frame })
  await router.connectAll()
  // One entry was cached before, and her list may add no more than MAX_PEERS to it.
  await expect.poll(async () => (await db.getCachedPeers()).length).toBe(1 + MAX_PEERS)
  // The router has used up its request with the first answer, so these lists must be ignored.
  for (let times = 0; times < 500; times++) hers.client('anna').send(frame)
  // Frames on one connection arrive in order. When this event comes through, the 500 lists before
  // it have been received, so the checks below do not run too early.
  hers.client('anna').send({ type: 'event', payload: { type: 'last', chatId: 'one:chat' } })
  await new Promise((resolve) => router.onServerEvent(resolve))

  const claims = (await db.getCachedPeers()).filter(({ poolIds }) =>
    (poolIds as string[]).includes(ids[1]!),
  )
  expect(claims).toMatchObject([{ serverId: 'known', endpoints: ['ws://127.0.0.1:1/ws'] }])
  // The trap is believed at most about the first pool. With 1 of 2 pools it is not worth a switch,
  // so it must not see a single frame.
  expect(trap.frames).toEqual([])
  expect(router.getConnections().map(({ url }) => url)).toEqual(
    pools.map(({ serverUrl }) => serverUrl),
  )
})

test('a mailbox moves to a peer of the relay that it uses, and to no other', async () => {
  const [one, two] = [await testRelay({ pools: [ONE] }), await testRelay({ pools: [TWO] })]
  const [peer, trap] = [await testRelay({ pools: [ONE] }), await testRelay({ pools: [TWO] })]
  const { router, db } = testClient({ reconnectDelay: 10, maxReconnectDelay: 100 })
  const pools = [await testPool(one.url, ONE), await testPool(two.url, TWO)]
  const { publicKey, privateKey } = await generateVaultKeyPair()
  const mailbox = await testPool(one.url, undefined, {
    id: computeVaultPoolId(publicKey),
    slug: computeVaultSlug(publicKey),
    type: 'vault',
    vaultPrivateKey: privateKey,
  })
  for (const pool of [...pools, mailbox]) router.registerPool(pool)
  await router.connectAll()
  const cachedAt = Date.now()
  // Neither claim names the mailbox. It shares relay one with the first pool, so a peer offered
  // that pool is offered the mailbox too. The trap is known only for the second pool, whose relay
  // is another one, and so gets nothing.
  await db.saveCachedPeers([
    { serverId: 'a', endpoints: [trap.url], poolIds: [pools[1]!.id], cachedAt },
    { serverId: 'b', endpoints: [peer.url], poolIds: [pools[0]!.id], cachedAt },
  ])
  await one.stop()
  await expect.poll(() => router.getConnectionForPool(mailbox.id)?.url).toBe(peer.url)
  // Once the peer serves both the first pool and the mailbox, the connection to the stopped relay
  // is given up.
  await expect
    .poll(() => router.getConnections().map(({ url }) => url))
    .toEqual([two.url, peer.url])
  expect(trap.frames).toEqual([])
})

test('stops trying a dead peer once all pools are served', async () => {
  const relay = await testRelay({ pools: [ONE] })
  const { router, db } = testClient({ reconnectDelay: 20, maxReconnectDelay: 100 })
  const pool = await testPool(relay.url, ONE)
  router.registerPool(pool)
  const dead = { serverId: 'dead', endpoints: ['ws://127.0.0.1:1/ws'], poolIds: [pool.id] }
  await db.saveCachedPeers([{ ...dead, cachedAt: Date.now() }])
  await relay.stop()
  await router.connectAll()
  // The pool's own relay has failed, so the cached peer was tried as well, and both connections
  // now keep retrying.
  expect(router.getConnections()).toHaveLength(2)
  await relay.start()
  // After the restart the pool is served again, and the next failure of the dead peer ends its
  // retries. A relay that is the configured address of a pool is exempt from this.
  await expect.poll(() => router.getConnections()).toMatchObject([{ url: relay.url }])
})
