import { expect, it } from 'vitest'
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
  expect(relay.frames.find(({ type }) => type === 'pool_auth_request')!.text).not.toContain(id)
  expect(router.getConnections()[0]!.refusedPoolIds).toEqual([])

  const stored = (await db.pools.get(id))!
  router.registerPool({ ...stored, vaultPrivateKey: (await openPoolKey(stored))! })
  await router.attachUnservedPools()
  await expect.poll(() => router.isSubscribed(mailbox)).toBe(true)
  const boris = await connectedClient(relay, 'boris')
  const knock = testEnvelope(mailbox, { route: 'knock' })
  expect(await boris.router.sendKnockAwaitingVerdict(knock)).toEqual({ outcome: 'accepted' })
  await expect.poll(() => heard).toEqual([knock])
  expect(JSON.stringify(await db.pools.toArray())).not.toContain(privateKey)
})
