/*
 * Drives a `PoolRouter` over a test database to check how pools are loaded, routed to chats,
 * changed and kept in step with the stored rows. Tests that write to the table or stub the
 * configuration do so before `initialize`, because a router loads its pools once; later starts are
 * simulated with a new router on the same database. Tests of storage and routing need no reachable
 * relay, while those about moving, rekeying or removing a served pool run against test relays.
 * Pool changes do not wait for the relay, so effects that depend on its answer are polled, whereas
 * effects on memory and the table are asserted directly.
 */
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest'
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
import { ChatDatabase } from '@/storage/database'
import type { PoolConfig } from '@/storage/schema'
import { listPoolAudit, poolOwner, recordPoolEvent } from './pool-audit'
import { PoolSlugTakenError } from './pool-registry'
import { PoolRouter } from './router'

/**
 * The part before the colon is a pool's slug, so a test that routes this chat needs a pool with
 * the slug `dev`.
 */
const CHAT = 'dev:general'
/**
 * Hides the global `URL` constructor throughout this module. Nothing has to answer at this
 * address, because storing or registering a pool does not connect it.
 */
const URL = 'ws://relay.example/ws'

// Undoes the stub set by `configure`. Otherwise the configured default pool would turn up in later
// tests that expect an exact list of pools.
afterEach(() => vi.unstubAllGlobals())

/** Simulates a page reload: a new router on the same database. */
async function reload({ db }: TestClient): Promise<PoolRouter> {
  // Calling `initialize` again on the old router would return early, so only a new one reads the
  // table afresh. Nothing but the database is passed on, which means that whatever survives must
  // have been stored.
  const router = new PoolRouter({}, { db })
  await router.initialize()
  return router
}

it('emits poolsChanged after loading the stored pools, without any relay connection', async () => {
  const { db, router } = testClient()
  const pool = await testPool('dev')
  // Written straight to the table: `addPool` would also register the pool in memory, and the route
  // would then exist without any loading.
  await db.pools.put(pool)
  const routes: unknown[] = []
  // The route is looked up inside the listener, so the pools must be in place before the event is
  // emitted. Expecting a single entry also proves that loading emits just once.
  router.onPoolsChanged(() => routes.push(router.getPoolIdForChat(CHAT)))
  await router.initialize()
  expect(routes).toEqual([pool.id])
})

describe('the default pool from the configuration', () => {
  const configure = (defaultPool: object) => vi.stubGlobal('__KIV_CONFIG__', { defaultPool })
  // The pool id is computed from the slug and key. Changing the name or address below therefore
  // keeps the id, while changing the key produces a new one.
  const offer = { name: 'Dev', slug: 'dev', key: 'first', serverUrl: URL }
  // Events come back newest first, so index 0 is the latest and expected lists read backwards in
  // time.
  const events = async ({ db }: TestClient) =>
    (await listPoolAudit({}, db.poolAudit)).map(({ event }) => event)

  it('is created on first start and updated when the configuration changes', async () => {
    configure(offer)
    const client = testClient()
    // Both calls must share one pending load. Two separate loads could each find the table empty
    // and create the pool.
    await Promise.all([client.router.initialize(), client.router.initialize()])
    const id = await computePoolId('dev', 'first')
    expect(client.router.getPools()).toMatchObject([
      { id, name: 'Dev', poolKey: 'first', serverUrl: URL, origin: 'config', color: '#8A2BE2' },
    ])
    // Settings are stored under the pool id. The `muted` flag shows later that this row followed
    // the pool to its new id and was not created anew.
    await client.db.poolSettings.put({ id, localUserId: 'local', muted: true })
    const row = { poolId: id, slug: 'dev', event: 'config-created', source: 'config' } as const
    await recordPoolEvent(row, client.db.poolAudit)

    configure({ ...offer, name: 'Team' })
    expect((await reload(client)).getPools()).toMatchObject([{ id, name: 'Team' }])
    // With a new key the id changes too, so the old row has to be replaced. If it stayed, two
    // pools would share the slug `dev`.
    configure({ ...offer, key: 'second' })
    const [moved, ...others] = (await reload(client)).getPools()
    expect(moved).toMatchObject({ id: await computePoolId('dev', 'second'), poolKey: 'second' })
    expect(others).toEqual([])
    expect(await client.db.pools.toArray()).toEqual([moved])
    expect(await client.db.poolSettings.toArray()).toMatchObject([{ id: moved!.id, muted: true }])
    expect(await events(client)).toEqual(['config-moved', 'config-confirmed', 'config-created'])
  })

  it('takes the vault pool along when it moves to another relay', async () => {
    configure(offer)
    const client = testClient()
    await client.router.initialize()
    const vault = { type: 'vault', slug: '__v1', name: 'Vault', poolKey: '', createdAt: new Date() }
    // Only `vlt:1` shares the default pool's relay, so only it should follow. `vlt:2` guards
    // against moving every vault regardless of its address.
    await client.db.pools.bulkPut([
      { ...vault, id: 'vlt:1', serverUrl: URL },
      { ...vault, id: 'vlt:2', slug: '__v2', serverUrl: 'ws://elsewhere.example/ws' },
    ] as PoolConfig[])
    // Each call starts a new router, which is what makes a configuration set just before it take
    // effect.
    const addresses = async () =>
      (await reload(client)).getPools().map(({ slug, serverUrl }) => `${slug} ${serverUrl}`)

    // The first round keeps the key and changes only the address, so the pool id stays. The second
    // changes both, so the vault must also follow when the pool is replaced under a new id.
    for (const [key, moved] of Object.entries({
      first: 'ws://second/ws',
      other: 'ws://third/ws',
    })) {
      configure({ ...offer, key, serverUrl: moved })
      expect((await addresses()).toSorted()).toEqual([
        `__v1 ${moved}`,
        '__v2 ws://elsewhere.example/ws',
        `dev ${moved}`,
      ])
    }
    expect(await client.db.pools.get('vlt:1')).toMatchObject({ serverUrl: 'ws://third/ws' })
  })

  it.each([
    ['the user edited', 'user' as const, 'user-edited' as const],
    ['predates the audit log', undefined, undefined],
  ])('does not replace an existing pool that %s', async (_, origin, event) => {
    const client = testClient()
    // Spreading `undefined` adds nothing, so in the second case the row has no `origin` field at
    // all. The key differs from the configured one, so the two pools share a slug but not an id.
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
    // The refused configuration is now the latest event, yet it must not count as ownership.
    // Without an earlier event the owner stays `unknown`.
    expect(await poolOwner('dev', client.db.poolAudit)).toBe(event ? 'user' : 'unknown')
  })

  it('is not recreated after the user removes it', async () => {
    configure(offer)
    const client = testClient()
    await client.router.initialize()
    // The configuration still offers the same pool on the next start, so only what the removal
    // left in the database can keep it away.
    await client.router.removePool(client.router.getPools()[0]!.id)
    expect((await reload(client)).getPools()).toEqual([])
  })
})

it('loads no pools when a local node handles the relays', async () => {
  const { db } = testClient()
  await db.savePool(await testPool(URL))
  const ports = { node: () => true, presenceMode: () => 'full' as const, presence: null }
  const router = new PoolRouter({}, { db, ports })
  await router.initialize()
  // With a local node, loading returns before it reads the table or sets the flag, so the stored
  // pool stays unseen and the router counts as not initialized.
  expect([router.isInitialized, router.getPools()]).toEqual([false, []])
})

describe('a stored pool key containing a space', () => {
  // Has the shape of padded base64, in which `+` may occur but a space may not. Both spaces are to
  // be mended, giving `ab+cd/efghijklmnopqr3+==`.
  const damaged = 'ab cd/efghijklmnopqr3 =='
  // The columns are the stored key, the key that the id was computed from, and the expected key.
  // In the first row the id still vouches for `ab+cd`; in the second it was computed from the
  // damaged key, so only the key's form can reveal the damage.
  it.each([
    ['is repaired when the pool id matches the key with "+"', 'ab cd', 'ab+cd', 'ab+cd'],
    ['is repaired when it was generated', damaged, damaged, damaged.replaceAll(' ', '+')],
    ['is left alone when it is a passphrase', 'my house key', 'my house key', 'my house key'],
  ])('repairing stored pools: %s', async (_, stored, keyOfId, mended) => {
    const client = testClient()
    const pool = await testPool(URL, { slug: 'dev', key: keyOfId }, { poolKey: stored })
    await client.db.savePool(pool)
    await client.db.poolSettings.put({ id: pool.id, localUserId: 'local' })
    await client.router.initialize()
    // Equals the original id in the first and third cases. In the second the id changes along with
    // the key, and the settings row must follow it.
    const id = await computePoolId('dev', mended)
    expect(client.router.getPools()).toMatchObject([{ id, poolKey: mended }])
    expect(await client.db.pools.toArray()).toMatchObject([{ id, poolKey: mended }])
    expect(await client.db.poolSettings.toArray()).toMatchObject([{ id }])
  })
})

describe('chat routing', () => {
  it("finds the pool by the chat id's prefix, matching slugs before names", async () => {
    const { router } = testClient()
    const team = await testPool(URL, { slug: 'team', key: 'k' }, { name: 'Our team' })
    router.registerPool(team)
    expect(router.getPoolForChat('team:general')).toBe(team)
    expect(router.getPoolForChat('Our team:general')).toBe(team)
    // Without a colon there is no prefix, so the bare slug is not taken for a chat id.
    expect(router.getPoolIdForChat('team')).toBeUndefined()

    // A matching slug takes precedence over a matching name.
    const named = await testPool(URL, { slug: 'Our team', key: 'k' })
    await router.addPool(named)
    expect(router.getPoolForChat('Our team:general')).toBe(named)
    // Routes are cached, so removal must clear them before the chat can fall back to the pool that
    // matches by name.
    await router.removePool(named.id)
    expect(router.getPoolForChat('Our team:general')).toBe(team)
  })

  it('finds no pool when two legacy pools share the slug', async () => {
    const { router } = testClient()
    // `registerPool` does not check slugs, which lets the test build a state that `addPool` would
    // reject.
    for (const key of ['a', 'b'])
      router.registerPool(await testPool(URL, { slug: 'dev', key }, { name: `by ${key}` }))
    expect(router.getPoolIdForChat(CHAT)).toBeUndefined()
    expect(router.getPoolForChat('by b:general')?.poolKey).toBe('b')
  })
})

it('rejects a duplicate slug and leaves the pools unchanged', async () => {
  const { router, db } = testClient()
  const [dev, other] = [await testPool(URL), await testPool(URL, { slug: 'other', key: 'k' })]
  await router.addPool(dev)
  await router.addPool(other)
  const stored = await db.pools.toArray()
  const rival = await testPool(URL, { slug: 'dev', key: 'another' })
  const taken = new PoolSlugTakenError('dev', dev.name)
  await expect(router.addPool(rival)).rejects.toEqual(taken)
  // The previous id exempts only `other` from the slug check, and `dev` still holds the slug. This
  // call also shows that the failed `addPool` did not block the queue of changes.
  await expect(router.updatePool(rival, other.id)).rejects.toEqual(taken)
  expect(router.getPools()).toEqual([dev, other])
  // The slug is checked before anything is saved, so a rejected change leaves no partial row.
  expect(await db.pools.toArray()).toEqual(stored)
})

describe('changing a pool', () => {
  const change = (pool: PoolConfig, rest: Partial<PoolConfig>) => ({ ...pool, ...rest })

  it('sends envelopes queued under a wrong key once the key is corrected', async () => {
    const relay = await testRelay()
    const { router, db } = testClient()
    const wrong = await testPool(relay.url, { slug: 'dev', key: 'dev-pool-kye' })
    await router.addPool(wrong)
    await db.poolSettings.put({ id: wrong.id, localUserId: 'local' })
    await expect(router.connectToServer(relay.url, [wrong.id])).rejects.toThrow('key mismatch')
    const acked: string[] = []
    router.onEnvelopeState((id, _, state) => state === 'acked' && acked.push(id))
    const envelopes = [testEnvelope(CHAT), testEnvelope(CHAT)]
    // The send is rejected, but the envelope stays queued under the wrong pool's id. `updatePool`
    // later hands the queue to the new id.
    for (const envelope of envelopes)
      await expect(router.sendTransportEnvelopeTracked(envelope)).rejects.toThrow('Not connected')

    const right = await testPool(relay.url)
    // The corrected key gives a new id, so the old one must be passed. Registering the pool also
    // clears the relay's recorded refusals, and the new connection attempt runs unawaited, hence
    // the poll below.
    await router.updatePool(right, wrong.id)
    await expect.poll(() => acked).toEqual(envelopes.map(({ id }) => id))
    expect(await db.pools.toArray()).toEqual([right])
    expect(await db.poolSettings.toArray()).toMatchObject([{ id: right.id }])
  })

  it('keeps using the old relay until the new one has accepted the pool', async () => {
    const relay = await testRelay()
    const next = await testRelay({ beside: relay.url })
    // The long timeout keeps the unanswered proof pending while the test checks that the old relay
    // is still in use.
    const { router } = await connectedClient(relay, 'anna', { poolAuthTimeout: 600_000 })
    const [pool] = router.getPools()
    const serverUrl = addressFor(next, 'anna')
    router.subscribe(CHAT)
    // Must be set before the update, or the new relay could accept the pool at once and the
    // intermediate state would never be seen.
    next.rule({ type: 'pool_authorized' }, 'drop')
    await router.updatePool(change(pool!, { serverUrl }))
    await next.seen({ type: 'pool_proof' })
    await router.sendTransportEnvelopeTracked(testEnvelope(CHAT))
    expect(next.frames.some(({ type }) => type === 'envelope')).toBe(false)
    const results = { [pool!.id]: true }
    // Supplies by hand the answer that was dropped. Once the pool is subscribed at the new relay,
    // the move finishes and the old relay is released.
    next.client('anna').send({ type: 'pool_authorized', payload: { results } })
    await expect.poll(() => router.getConnections().map(({ url }) => url)).toEqual([serverUrl])
    await expect.poll(() => router.servingForChat(CHAT)).toEqual([serverUrl])
    await router.sendTransportEnvelopeTracked(testEnvelope(CHAT))
    expect(next.frames.some(({ type }) => type === 'envelope')).toBe(true)
  })

  it('switches immediately to a relay that already serves the pool', async () => {
    const relay = await testRelay()
    const next = await testRelay({ beside: relay.url })
    const { router } = await connectedClient(relay, 'anna')
    const [pool] = router.getPools()
    // Both relays now serve the pool. The new one will not signal readiness a second time, so the
    // move must notice this itself instead of waiting.
    await router.connectToServer(next.url, [pool!.id])
    await router.updatePool(change(pool!, { serverUrl: next.url }))
    // No polling is needed, because `move` finishes before its first `await` when the target
    // already serves the pool.
    expect(router.getConnections().map(({ url }) => url)).toEqual([next.url])
    await router.sendTransportEnvelopeTracked(testEnvelope(CHAT))
  })

  it('takes the mailbox along when its relay changes, is removed or is replaced', async () => {
    const { router, db } = testClient()
    const [pool, other] = [
      await testPool('ws://127.0.0.1:9/a'),
      await testPool('ws://127.0.0.1:9/other', { slug: 'tea', key: 'b' }),
    ]
    const mailbox: PoolConfig = { ...change(pool, { type: 'vault' }), id: 'mailbox', slug: 'box' }
    // The row holds the sealed key and memory the unlocked one. A move may write only the address
    // fields, or the unlocked key would end up in the table.
    await db.pools.put({ ...mailbox, vaultPrivateKey: 'sealed' })
    for (const each of [pool, other]) await router.addPool(each)
    router.registerPool({ ...mailbox, vaultPrivateKey: 'open' })

    const moved = change(pool, { serverUrl: 'ws://127.0.0.1:9/b' })
    await router.updatePool(moved)
    const seen = async () => [router.getPool('mailbox'), await db.pools.get('mailbox')]
    expect(await seen()).toMatchObject([
      { serverUrl: moved.serverUrl, vaultPrivateKey: 'open' },
      { serverUrl: moved.serverUrl, vaultPrivateKey: 'sealed' },
    ])
    // The remaining pool is at `/other`, and no pool is left at `/b`, so the mailbox goes from
    // `/b` to `/other`.
    await router.removePool(moved.id)
    const { serverUrl } = other
    expect(await seen()).toMatchObject([{ serverUrl }, { serverUrl }])

    // Without any other pool, the mailbox stays where it is until there is one again.
    await router.removePool(other.id)
    expect(router.getPool('mailbox')).toMatchObject({ serverUrl })
    // This is the only user pool again, and no connection serves the mailbox, so adding it brings
    // the mailbox from `/other` back to `/a`.
    await router.addPool(pool)
    expect(await db.pools.get('mailbox')).toMatchObject({ serverUrl: pool.serverUrl })
  })

  it('saves the change without waiting for a stalled relay', async () => {
    const relay = await testRelay()
    relay.set({ stalled: true })
    // With so long a timeout, an update that waited for the stalled relay would hang until the
    // test itself timed out.
    const { router, db } = testClient({ connectionTimeout: 600_000 })
    const pool = await testPool('ws://127.0.0.1:9/ws')
    await router.addPool(pool)
    const moved = change(pool, { serverUrl: relay.url })
    await router.updatePool(moved)
    const renamed = await testPool(relay.url, { slug: 'tea', key: 'another' })
    // Changes run one at a time, so this one could not even start if the previous update were
    // still waiting for its relay.
    await router.updatePool(renamed, pool.id)
    expect(await db.pools.toArray()).toEqual([renamed])
  })

  it('connects an unserved pool that is saved unchanged', async () => {
    const relay = await testRelay()
    const { router } = testClient()
    const pool = await testPool(relay.url)
    await router.addPool(pool)
    // The address is unchanged, so this is no move. The update connects the pool because no
    // connection serves it, which `addPool` had left undone.
    await router.updatePool(pool)
    await expect.poll(() => router.getReadyPoolIds()).toEqual([pool.id])
  })

  it('unsubscribes a removed pool, and makes it ready again when it is re-added', async () => {
    const pools = [
      { slug: 'dev', key: 'a' },
      { slug: 'other', key: 'b' },
    ]
    const relay = await testRelay({ pools })
    const { router, heard } = testClient()
    // Both pools have the same address and share one connection, so removing `dev` must not close
    // it while `other` is served.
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
    // The chats are found through the registered pool, so the router must unsubscribe before it
    // forgets the pool.
    await relay.seen({ type: 'unsubscribed', chat: CHAT })
    await router.addPool(dev!)
    await connect(dev!.id)
    // The second event depends on the removal having cleared the ready mark; the first came from
    // the original connection.
    await expect.poll(() => ready.filter((id) => id === dev!.id)).toHaveLength(2)
    await router.sendTransportEnvelopeTracked(testEnvelope(CHAT))
    await expect.poll(() => heard).toHaveLength(1)

    await router.removePool(dev!.id)
    await router.removePool(other!.id)
    expect(router.getConnections()).toEqual([])
  })
})

it('follows the pools that another tab adds, rekeys, renames and removes', async () => {
  const work = { slug: 'work', key: 'right' }
  const relay = await testRelay({ pools: [work] })
  const { db, router: firstTab } = testClient()
  // A separate database object with the same name stands for the second tab: the tabs share the
  // stored rows but no memory.
  const { router, heard } = testClient({}, {}, new ChatDatabase(db.name))
  // A tab ignores changes to the table until it is initialized, so both must be ready before the
  // first pool is added.
  await Promise.all([firstTab.initialize(), router.initialize()])
  onTestFinished(router.followOtherTabs())
  const wrong = await testPool(relay.url, { ...work, key: 'wrong' })
  const right = await testPool(relay.url, work)
  let refused: string[] = []
  router.onConnectionStatus(() => (refused = router.getConnections()[0]?.refusedPoolIds ?? []))

  // The first tab only stores the pool. The second one connects it on seeing the row, and so it is
  // the one that is refused.
  await firstTab.addPool(wrong)
  await expect.poll(() => refused).toEqual([wrong.id])
  router.subscribe('work:general')
  router.sendTransportEnvelope(testEnvelope('work:general'))
  // The second tab finds a new id and a missing old one with the same slug, and treats them as one
  // rekeyed pool. That is how the envelope queued under the wrong key reaches the right one.
  await firstTab.updatePool(right, wrong.id)
  await expect.poll(() => heard).toHaveLength(1)

  await firstTab.updatePool({ ...right, name: 'Office' })
  // `getPools` is passed as a bare function, so it has to work without `this`.
  await expect.poll(router.getPools).toMatchObject([{ id: right.id, name: 'Office' }])
  await firstTab.removePool(right.id)
  await expect.poll(router.getConnections).toEqual([])
  expect(router.getPools()).toEqual([])
  expect(await db.pools.count()).toBe(0)
})
