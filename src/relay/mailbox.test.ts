/*
 * Checks at which relays a mailbox is served while it is locked, after it has moved, and once its
 * former address has expired. The first three tests run a router with a database against test
 * relays: they store pools, connect, change or unlock a pool, and then look at the connections and
 * the traffic. The last one needs no connection, as it passes the result of movedAddress straight
 * to relaysOf.
 */
import { expect, it, onTestFinished } from 'vitest'
import {
  addressFor,
  connectedClient,
  testClient,
  testEnvelope,
  testPool,
  testRelay,
} from '@test/support/relay/relay-client'
import { openPoolKey } from '@/keys/sealed/sealed-keys'
import {
  computeMailboxChatId,
  computeVaultPoolId,
  computeVaultSlug,
  generateVaultKeyPair,
} from '@/protocol/crypto/vault-keys'
import { nowMicroseconds } from '@/protocol/time'
import { ChatDatabase } from '@/storage/database'
import { movedAddress, relaysOf } from './mailbox-relays'

it('skips a locked mailbox pool when connecting, and receives its knocks once it is unlocked', async () => {
  const relay = await testRelay()
  const { router, db, heard } = testClient()
  const { publicKey, privateKey } = await generateVaultKeyPair()
  const mailbox = computeMailboxChatId(publicKey)
  const id = computeVaultPoolId(publicKey)
  const dev = await testPool(addressFor(relay, 'anna'))
  await db.savePool({
    id,
    slug: computeVaultSlug(publicKey),
    name: 'Vault',
    type: 'vault',
    serverUrl: dev.serverUrl,
    poolKey: '',
    vaultPublicKey: publicKey,
    vaultPrivateKey: privateKey,
    createdAt: new Date(),
  })
  await db.savePool(dev)
  expect(JSON.stringify(await db.pools.toArray())).not.toContain(privateKey)

  await router.initialize()
  router.subscribe(mailbox)
  await router.connectAll()
  await expect.poll(() => router.getReadyPoolIds()).toEqual([dev.id])
  // The request must not even name the locked pool. Only pools whose secret is at hand are offered
  // to a relay.
  expect(relay.frames.find(({ type }) => type === 'pool_auth_request')!.text).not.toContain(id)
  expect(router.getConnections()[0]!.refusedPoolIds).toEqual([])

  const stored = (await db.pools.get(id))!
  // The opened key goes into the router's memory only. The last check of this test makes sure that
  // registering the pool did not write it back to the database.
  router.registerPool({ ...stored, vaultPrivateKey: (await openPoolKey(stored))! })
  await router.attachUnservedPools()
  await expect.poll(() => router.isSubscribed(mailbox)).toBe(true)
  const boris = await connectedClient(relay, 'boris')
  const knock = testEnvelope(mailbox, { route: 'knock' })
  expect(await boris.router.sendKnockAwaitingVerdict(knock)).toEqual({ outcome: 'accepted' })
  await expect.poll(() => heard).toEqual([knock])
  expect(JSON.stringify(await db.pools.toArray())).not.toContain(privateKey)
})

it('is also served by the relay that it has left, in every tab, while knocks to others go elsewhere', async () => {
  const club = { slug: 'club', key: 'k' }
  const [relay, next] = [await testRelay(), await testRelay({ pools: [club] })]
  const tabs = [testClient()]
  // The second tab opens the same database by name, so it can learn of the move although only the
  // first tab removes the pool.
  tabs.push(testClient({}, {}, new ChatDatabase(tabs[0]!.db.name)))
  const { publicKey, privateKey } = await generateVaultKeyPair()
  const chat = computeMailboxChatId(publicKey)
  const mailbox = await testPool(relay.url, undefined, {
    id: computeVaultPoolId(publicKey),
    slug: computeVaultSlug(publicKey),
    type: 'vault',
    vaultPrivateKey: privateKey,
  })
  const pools = [await testPool(relay.url), await testPool(next.url, club)]
  await tabs[0]!.db.pools.bulkPut([...pools, { ...mailbox, vaultPrivateKey: '' }])
  for (const { router } of tabs) {
    router.registerPool(mailbox)
    await router.initialize()
    onTestFinished(router.followOtherTabs())
    router.subscribe(chat)
    await router.connectAll()
  }

  await tabs[0]!.router.removePool(pools[0]!.id)
  for (const { router } of tabs) {
    await expect.poll(() => router.servingForChat(chat)).toEqual([relay.url, next.url])
    // The new relay serves both remaining pools, so the connection to the former one looks
    // redundant here. It must stay open because the mailbox still has two relays.
    await router.optimizeConnections([])
    const envelope = testEnvelope(chat)
    await router.sendTransportEnvelopeTracked(envelope)
    for (const each of [relay, next]) await each.seen({ type: 'envelope', id: envelope.id })
    expect(router.getConnectionForChat('__vother:knock:1')?.url).toBe(next.url)
    // Whether the former relay can be reached tells nothing of the user's chats.
    expect(router.getConnectionsInUse().map(({ url }) => url)).toEqual([next.url])
  }
})

it('does not stay at an address that was wrong and has been corrected', async () => {
  const [relay, next] = [await testRelay(), await testRelay()]
  const { router, db } = testClient()
  const pool = await testPool(relay.url)
  const mailbox = { ...pool, id: 'mailbox', slug: 'mailbox', type: 'vault' } as const
  await db.pools.bulkPut([pool, mailbox])
  await router.initialize()
  // The order matters. The first move leaves a relay that was in use, so that is kept as a former
  // one. The second leaves an unreachable address within an hour of the move, which counts as a
  // correction, so the wrong address is dropped and formerUrls stays [relay.url].
  for (const serverUrl of ['ws://127.0.0.1:1/ws', next.url])
    await router.updatePool({ ...pool, serverUrl })
  expect(await db.pools.get(mailbox.id)).toMatchObject({
    serverUrl: next.url,
    formerUrls: [relay.url],
  })
})

it('leaves its former relay after 90 days, unless another pool uses that', async () => {
  const [former, pool] = [await testPool('ws://former/ws'), await testPool('ws://next/ws')]
  const day = 86_400_000_000
  // Dates the move back by some days instead of moving the clock. The limit is 90 days, so 89
  // keeps the former relay and 91 drops it.
  const relaysAfter = (days: number, pools = [pool]) =>
    relaysOf(movedAddress(former, pool.serverUrl, { at: nowMicroseconds() - days * day }), pools)
  expect(relaysAfter(89)).toEqual([pool.serverUrl, former.serverUrl])
  expect(relaysAfter(91)).toEqual([pool.serverUrl])
  expect(relaysAfter(91, [pool, former])).toEqual([pool.serverUrl, former.serverUrl])
})
