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
import { computePoolId } from '@/protocol/crypto/pool-proofs'
import type { PoolConfig } from '@/storage/schema'
import { listPoolAudit, poolOwner, recordPoolEvent } from './pool-audit'
import { PoolSlugTakenError } from './pool-registry'
import { PoolRouter } from './router'

const CHAT = 'dev:general'
const URL = 'ws://relay.example/ws'

afterEach(() => vi.unstubAllGlobals())

/** The same database after a reload. */
async function reload({ db }: TestClient): Promise<PoolRouter> {
  const router = new PoolRouter({}, { db })
  await router.initialize()
  return router
}

it('tells that the stored pools are known, though no relay answers', async () => {
  const { db, router } = testClient()
  const pool = await testPool('dev')
  await db.pools.put(pool)
  const routes: unknown[] = []
  router.onPoolsChanged(() => routes.push(router.getPoolIdForChat(CHAT)))
  await router.initialize()
  expect(routes).toEqual([pool.id])
})

describe('the pool of the configuration', () => {
  const configure = (defaultPool: object) => vi.stubGlobal('__KIV_CONFIG__', { defaultPool })
  const offer = { name: 'Dev', slug: 'dev', key: 'first', serverUrl: URL }
  const events = async ({ db }: TestClient) =>
    (await listPoolAudit({}, db.poolAudit)).map(({ event }) => event)

  it('is made at the first start, and follows its configuration', async () => {
    configure(offer)
    const client = testClient()
    await Promise.all([client.router.initialize(), client.router.initialize()])
    const id = await computePoolId('dev', 'first')
    expect(client.router.getPools()).toMatchObject([
      { id, name: 'Dev', poolKey: 'first', serverUrl: URL, origin: 'config', color: '#8A2BE2' },
    ])
    await client.db.poolSettings.put({ id, localUserId: 'local', muted: true })
    const row = { poolId: id, slug: 'dev', event: 'config-created', source: 'config' } as const
    await recordPoolEvent(row, client.db.poolAudit)

    configure({ ...offer, name: 'Team' })
    expect((await reload(client)).getPools()).toMatchObject([{ id, name: 'Team' }])
    configure({ ...offer, key: 'second' })
    const [moved, ...others] = (await reload(client)).getPools()
    expect(moved).toMatchObject({ id: await computePoolId('dev', 'second'), poolKey: 'second' })
    expect(others).toEqual([])
    expect(await client.db.pools.toArray()).toEqual([moved])
    expect(await client.db.poolSettings.toArray()).toMatchObject([{ id: moved!.id, muted: true }])
    expect(await events(client)).toEqual(['config-moved', 'config-confirmed', 'config-created'])
  })

  it.each([
    ['the person changed', 'user' as const, 'user-edited' as const],
    ['is older than the audit', undefined, undefined],
  ])('yields to one that %s', async (_, origin, event) => {
    const client = testClient()
    const own = await testPool(URL, { slug: 'dev', key: 'own' }, { ...(origin && { origin }) })
    await client.db.savePool(own)
    if (event)
      await recordPoolEvent(
        { poolId: own.id, slug: 'dev', event, source: 'user' },
        client.db.poolAudit,
      )
    configure(offer)
    await client.router.initialize()
    expect(client.router.getPools()).toEqual([own])
    expect((await events(client))[0]).toBe('config-refused')
    expect(await poolOwner('dev', client.db.poolAudit)).toBe(event ? 'user' : 'unknown')
  })

  it('does not come back once it was removed', async () => {
    configure(offer)
    const client = testClient()
    await client.router.initialize()
    await client.router.removePool(client.router.getPools()[0]!.id)
    expect((await reload(client)).getPools()).toEqual([])
  })
})

it('opens no pool while a local node does the work', async () => {
  const { db } = testClient()
  await db.savePool(await testPool(URL))
  const ports = { node: () => true, presenceMode: () => 'full' as const, presence: null }
  const router = new PoolRouter({}, { db, ports })
  await router.initialize()
  expect([router.isInitialized, router.getPools()]).toEqual([false, []])
})

describe('a key with a blank', () => {
  const base64 = 'ab+cd/efgh+='
  it.each([
    ['came from a "+": its id proves it', 'ab cd', 'ab+cd', 'ab+cd'],
    ['is damaged base64', 'ab cd/efgh =', 'ab cd/efgh =', base64],
    ['is a pass phrase', 'correct horse', 'correct horse', 'correct horse'],
  ])('%s', async (_, stored, keyOfId, mended) => {
    const client = testClient()
    const pool = await testPool(URL, { slug: 'dev', key: keyOfId }, { poolKey: stored })
    await client.db.savePool(pool)
    await client.db.poolSettings.put({ id: pool.id, localUserId: 'local' })
    await client.router.initialize()
    const id = await computePoolId('dev', mended)
    expect(client.router.getPools()).toMatchObject([{ id, poolKey: mended }])
    expect(await client.db.pools.toArray()).toMatchObject([{ id, poolKey: mended }])
    expect(await client.db.poolSettings.toArray()).toMatchObject([{ id }])
  })
})

describe('routes', () => {
  it('lead to the pool whose slug begins the chat, else to the one of that name', async () => {
    const { router } = testClient()
    const team = await testPool(URL, { slug: 'team', key: 'k' }, { name: 'Our team' })
    router.registerPool(team)
    expect(router.getPoolForChat('team:general')).toBe(team)
    expect(router.getPoolForChat('Our team:general')).toBe(team)
    expect(router.getPoolIdForChat('team')).toBeUndefined()

    // A pool with that very slug is meant rather than a name.
    const named = await testPool(URL, { slug: 'Our team', key: 'k' })
    await router.addPool(named)
    expect(router.getPoolForChat('Our team:general')).toBe(named)
    await router.removePool(named.id)
    expect(router.getPoolForChat('Our team:general')).toBe(team)
  })

  it('lead nowhere when two old pools share a slug', async () => {
    const { router } = testClient()
    for (const key of ['a', 'b'])
      router.registerPool(await testPool(URL, { slug: 'dev', key }, { name: `by ${key}` }))
    expect(router.getPoolIdForChat(CHAT)).toBeUndefined()
    expect(router.getPoolForChat('by b:general')?.poolKey).toBe('b')
  })
})

it('refuses a slug that is taken, and changes nothing', async () => {
  const { router, db } = testClient()
  const [dev, other] = [await testPool(URL), await testPool(URL, { slug: 'other', key: 'k' })]
  await router.addPool(dev)
  await router.addPool(other)
  const stored = await db.pools.toArray()
  const rival = await testPool(URL, { slug: 'dev', key: 'another' })
  const taken = new PoolSlugTakenError('dev', dev.name)
  await expect(router.addPool(rival)).rejects.toEqual(taken)
  await expect(router.updatePool(rival, other.id)).rejects.toEqual(taken)
  expect(router.getPools()).toEqual([dev, other])
  expect(await db.pools.toArray()).toEqual(stored)
})

describe('a pool at its relay', () => {
  const change = (pool: PoolConfig, rest: Partial<PoolConfig>) => ({ ...pool, ...rest })

  it('sends what was written under a wrong key once the key is right', async () => {
    const relay = await testRelay()
    const { router, db } = testClient()
    const wrong = await testPool(relay.url, { slug: 'dev', key: 'dev-pool-kye' })
    await router.addPool(wrong)
    await db.poolSettings.put({ id: wrong.id, localUserId: 'local' })
    await expect(router.connectToServer(relay.url, [wrong.id])).rejects.toThrow('key mismatch')
    const acked: string[] = []
    router.onEnvelopeState((id, _, state) => state === 'acked' && acked.push(id))
    const envelopes = [testEnvelope(CHAT), testEnvelope(CHAT)]
    for (const envelope of envelopes)
      await expect(router.sendTransportEnvelopeTracked(envelope)).rejects.toThrow('Not connected')

    const right = await testPool(relay.url)
    await router.updatePool(right, wrong.id)
    await expect.poll(() => acked).toEqual(envelopes.map(({ id }) => id))
    expect(await db.pools.toArray()).toEqual([right])
    expect(await db.poolSettings.toArray()).toMatchObject([{ id: right.id }])
  })

  it('keeps its old route until the new relay has taken it over', async () => {
    const relay = await testRelay()
    const next = await testRelay({ beside: relay.url })
    const { router } = await connectedClient(relay, 'anna', { poolAuthTimeout: 60_000 })
    const [pool] = router.getPools()
    const serverUrl = addressFor(next, 'anna')
    router.subscribe(CHAT)
    next.rule({ type: 'pool_authorized' }, 'drop')
    await router.updatePool(change(pool!, { serverUrl }))
    await next.seen({ type: 'pool_proof' })
    await router.sendTransportEnvelopeTracked(testEnvelope(CHAT))
    expect(next.frames.some(({ type }) => type === 'envelope')).toBe(false)
    const results = { [pool!.id]: true }
    next.client('anna').send({ type: 'pool_authorized', payload: { results } })
    await expect.poll(() => router.getConnections().map(({ url }) => url)).toEqual([serverUrl])
    await expect.poll(() => router.servingForChat(CHAT)).toEqual([serverUrl])
    await router.sendTransportEnvelopeTracked(testEnvelope(CHAT))
    expect(next.frames.some(({ type }) => type === 'envelope')).toBe(true)
  })

  it('moves at once to a relay that serves it already', async () => {
    const relay = await testRelay()
    const next = await testRelay({ beside: relay.url })
    const { router } = await connectedClient(relay, 'anna')
    const [pool] = router.getPools()
    await router.connectToServer(next.url, [pool!.id])
    await router.updatePool(change(pool!, { serverUrl: next.url }))
    expect(router.getConnections().map(({ url }) => url)).toEqual([next.url])
    await router.sendTransportEnvelopeTracked(testEnvelope(CHAT))
  })

  it('is changed without waiting for a relay that is silent', async () => {
    const relay = await testRelay()
    relay.set({ stalled: true })
    const { router, db } = testClient({ connectionTimeout: 60_000 })
    const pool = await testPool('ws://127.0.0.1:9/ws')
    await router.addPool(pool)
    const moved = change(pool, { serverUrl: relay.url })
    await router.updatePool(moved)
    const renamed = await testPool(relay.url, { slug: 'tea', key: 'another' })
    await router.updatePool(renamed, pool.id)
    expect(await db.pools.toArray()).toEqual([renamed])
  })

  it('is connected when it is saved unchanged and no relay serves it', async () => {
    const relay = await testRelay()
    const { router } = testClient()
    const pool = await testPool(relay.url)
    await router.addPool(pool)
    await router.updatePool(pool)
    await expect.poll(() => router.getReadyPoolIds()).toEqual([pool.id])
  })

  it('is left alone once removed, and catches up when it is added again', async () => {
    const pools = [
      { slug: 'dev', key: 'a' },
      { slug: 'other', key: 'b' },
    ]
    const relay = await testRelay({ pools })
    const { router, heard } = testClient()
    const [dev, other] = await Promise.all(
      pools.map((pool) => testPool(addressFor(relay, 'anna'), pool)),
    )
    const connect = (...ids: string[]) => router.connectToServer(dev!.serverUrl, ids)
    await router.addPool(dev!)
    await router.addPool(other!)
    const ready: string[] = []
    router.onPoolReady((poolId) => ready.push(poolId))
    router.subscribe(CHAT)
    await connect(dev!.id, other!.id)
    await expect.poll(() => router.isSubscribed(CHAT)).toBe(true)

    await router.removePool(dev!.id)
    expect(router.getReadyPoolIds()).toEqual([other!.id])
    await relay.seen({ type: 'unsubscribed', chat: CHAT })
    await router.addPool(dev!)
    await connect(dev!.id)
    await expect.poll(() => ready.filter((id) => id === dev!.id)).toHaveLength(2)
    await router.sendTransportEnvelopeTracked(testEnvelope(CHAT))
    await expect.poll(() => heard).toHaveLength(1)

    await router.removePool(dev!.id)
    await router.removePool(other!.id)
    expect(router.getConnections()).toEqual([])
  })
})
