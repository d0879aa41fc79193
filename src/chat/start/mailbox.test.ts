/*
 * Checks when the chat service opens its user's mailbox and which rules it then applies to
 * incoming knocks. `owner` connects a client to a `TestMailbox`, whose `rules` hold what the
 * service configured last, or null if it closed the mailbox. A test normally stores the mailbox
 * first and calls `start` after that; then it sends a knock over the relay or calls the rules
 * directly. Starting again is part of several tests, because the service looks at the keys and the
 * pool afresh on every start.
 */
import { expect, it, vi } from 'vitest'
import { SharedAccount } from '@test/support/fakes/account'
import { ChatClient } from '@test/support/chat/chat-client'
import { makeIdentity } from '@test/support/identity'
import { TestMailbox } from '@test/support/fakes/mailbox'
import {
  addressFor,
  connectedClient,
  testEnvelope,
  testPool,
  testRelay,
} from '@test/support/relay/relay-client'
import { generateHotKeyPair } from '@/keys/crypto/did-crypto'
import { setCurrentHotKey } from '@/keys/identity/hot-key-lifecycle'
import { putHotKey } from '@/keys/sealed/sealed-keys'
import { sealToPublicKey } from '@/protocol/crypto/boxes'
import { BLOCKED, personBlockKey } from '../devices/blocks'
import {
  buildChatKeyAsk,
  CHATKEY_ASK_KIND,
  CHATKEY_GIVE_KIND,
} from '@/protocol/contact/knock-messages'
import type { ChatPorts } from '../ports'
import { until } from '@test/support/until'

async function owner(
  relay?: Awaited<ReturnType<typeof testRelay>>,
  ports: Partial<ChatPorts> = {},
) {
  const mailbox = await TestMailbox.make()
  // `anna` does not exist yet, so the database is passed as a function and looked up when a port
  // needs it.
  const mailboxPorts = mailbox.ports(() => anna.db)
  // The ports of the test come last and so replace the mailbox's own where both define one.
  const anna: ChatClient = await ChatClient.named('anna', relay, { ...mailboxPorts, ...ports })
  const { service, avatar, db } = anna
  const { keyStore } = service.keys
  const router = service.wsAdapter.getPoolRouter()
  // `Lifetime` shares a start only while it is running. A call after that goes through the
  // services again, the mailbox included.
  const start = () => service.initializeServices(avatar.id)
  return { anna, mailbox, service, avatar, db, keyStore, router, start }
}

it('receives knocks once the key store is unlocked and never stores the mailbox key in the clear', async () => {
  const relay = await testRelay()
  const { mailbox, service, db, keyStore, router, start } = await owner(relay)
  await keyStore.unlockKeyStore('a password')
  await mailbox.store(db, keyStore, addressFor(relay, 'anna'))
  // Storing the mailbox needs an open key store, while the first start has to meet a locked one.
  keyStore.lockKeyStore()
  await start()
  // Without usable keys `startKnockInbox` returns before it subscribes. The next start, after the
  // unlock, must make up for it.
  expect(router.isSubscribed(mailbox.chatId)).toBe(false)

  await keyStore.unlockKeyStore('a password')
  await start()
  await until(() => expect(router.isSubscribed(mailbox.chatId)).toBe(true))
  const heard: string[] = []
  service.onKnock(({ id }) => heard.push(id))
  const boris = await connectedClient(relay, 'boris')
  const knock = testEnvelope(mailbox.chatId, { route: 'knock' })
  await boris.router.sendKnockAwaitingVerdict(knock)
  await until(() => expect(heard).toEqual([knock.id]))

  // Counts the requests in which a client proves its right to a pool.
  const proofs = () => relay.frames.filter(({ type }) => type === 'pool_auth_request').length
  const before = proofs()
  const follow = vi.spyOn(router, 'onPoolReady')
  await start()
  // The router already has the pool with its key and the same URL, so a repeated start neither
  // proves anything again nor adds a listener for ready pools.
  expect([proofs(), follow.mock.calls]).toEqual([before, []])
  expect(JSON.stringify(await db.pools.toArray())).not.toContain(mailbox.keys.privateKey)
})

it('waits for a regular pool if the mailbox has no relay, then opens it for the latest identity', async () => {
  const relay = await testRelay()
  const { mailbox, service, db, keyStore, router, start } = await owner()
  await mailbox.store(db, keyStore)
  const other = await makeIdentity(db, 'other', keyStore)
  await service.keys.avatarKeys.loadFromDB(db, [other.id])
  // Both calls below find no relay. The second only replaces the identity that is waiting, so
  // `onPoolReady` is called once, not twice.
  const follow = vi.spyOn(router, 'onPoolReady')
  await start()
  await service.startKnockInbox(other.id)
  expect(follow).toHaveBeenCalledTimes(1)
  // Cleared so that the rules checked below can only come from the retry.
  mailbox.rules = null

  // This regular pool supplies the URL that the mailbox adopts.
  const pool = await testPool(addressFor(relay, 'anna'))
  await router.addPool(pool)
  await router.connectToServer(pool.serverUrl, [pool.id])
  await until(() => expect(router.isSubscribed(mailbox.chatId)).toBe(true))
  expect(mailbox.rules).toMatchObject({
    hotPublicKey: service.keys.avatarKeys.getHotPublicKey(other.id),
  })
  // `hotPublicKey` is a getter, so a changed cache shows in rules that were handed out earlier,
  // without another start.
  service.keys.avatarKeys.set(other.id, { hotPublicKey: 'the next key' })
  expect(mailbox.rules).toMatchObject({ hotPublicKey: 'the next key' })
  const stored = await db.pools.get(mailbox.poolId)
  // Adopting the URL updates that one field, so the sealed key must still be in the row.
  expect(stored).toMatchObject({ serverUrl: pool.serverUrl, sealed: {} })
  expect(JSON.stringify(stored)).not.toContain(mailbox.keys.privateKey)
})

it('opens knocks that are sealed to a hot key from before a rotation', async () => {
  const { mailbox, service, avatar, db, keyStore, start } = await owner()
  await mailbox.store(db, keyStore)
  await start()
  const { avatarKeys } = service.keys
  const earlier = avatarKeys.getHotPublicKey(avatar.id)!
  // Carries out a rotation by hand: store the new key, make it current, then reload the cache from
  // which the rules read.
  const next = await generateHotKeyPair(avatar.id)
  await putHotKey(db, next, keyStore)
  await setCurrentHotKey(db, avatar.id, next.id)
  await avatarKeys.loadFromDB(db, [avatar.id])

  const knock = await sealToPublicKey('Tea?', earlier)
  // `decrypt` tries only the current key. Knocks to earlier keys are the business of `otherKeys`,
  // which leaves the current one out; after one rotation exactly one entry remains.
  await expect(mailbox.rules!.decrypt(knock)).rejects.toThrow()
  const [key, ...others] = await mailbox.rules!.otherKeys()
  expect([key?.hotPublicKey, others]).toEqual([earlier, []])
  expect(await key!.decrypt(knock)).toBe('Tea?')
})

it('opens the mailbox also before the hot key is cached, but not without one', async () => {
  const { mailbox, service, avatar, db, keyStore, router, start } = await owner()
  await mailbox.store(db, keyStore)
  // With an empty cache the rules fall back on the key that `startKnockInbox` read from `hotKeys`.
  service.keys.avatarKeys.remove(avatar.id)
  await start()
  expect(mailbox.rules).not.toBeNull()
  vi.spyOn(service.keys.hotKeys, 'status').mockResolvedValue('absent')
  // The spy is set after the first start, so it sees only the second, which must take the rules
  // back and stop before subscribing.
  const subscribe = vi.spyOn(router, 'subscribe')
  await start()
  expect(mailbox.rules).toBeNull()
  expect(subscribe).not.toHaveBeenCalled()
})

it('logs a mailbox failure and still starts the services', async () => {
  // Throws at the call instead of returning a rejected promise. The `catch` on
  // `ensureMailboxPool()` therefore never sees the error, which leaves `startKnockInbox` and has
  // to be logged further up.
  const broken = () => {
    throw new Error('broken')
  }
  const mailbox = { ensureMailboxPool: broken, mailboxKey: broken }
  // `named` starts the services itself, so the failure has already happened when it returns.
  const { service } = await ChatClient.named('anna', undefined, { mailbox })
  expect(service.servicesUp).toBe(true)
  expect(console.warn).toHaveBeenCalledWith('[ChatService] Ящик не поднят:', new Error('broken'))
})

it('answers a key request that has overtaken its sender’s join', async () => {
  const relay = await testRelay()
  const { anna, mailbox, service, db, keyStore, start } = await owner(relay)
  await mailbox.store(db, keyStore, addressFor(relay, 'anna'))
  await start()
  const seal = vi.fn(async () => true)
  service.ports.knocks!.seal = seal
  const tea = await anna.create()
  await service.rotateChatKey(tea, 'test')
  const boris = await ChatClient.named('boris', relay)

  const ask = buildChatKeyAsk(tea, [], [], 'mailbox')
  // Boris has no seat yet, so the outcome is 'no-seat' and the request is put aside until his
  // join.
  await mailbox.rules!.onProtocolKnock(CHATKEY_ASK_KIND, boris.did, ask)
  expect(seal).not.toHaveBeenCalled()
  // The request is not repeated. The answer that follows comes from the one put aside.
  await anna.admit(boris, tea)
  await until(() =>
    expect(seal).toHaveBeenCalledWith(
      expect.anything(),
      expect.objectContaining({ did: boris.did }),
      expect.objectContaining({ kind: CHATKEY_GIVE_KIND }),
    ),
  )
})

it('filters knocks by the block list and the privacy settings', async () => {
  const account = new SharedAccount().device()
  // The rules read the settings at each call, so the change to this object further down takes
  // effect without a new start.
  const settings: Record<string, unknown> = {}
  const seal = vi.fn(async () => true)
  const { mailbox, avatar, service, db, keyStore, start } = await owner(undefined, { account })
  service.ports.identity.settings = () => settings
  await mailbox.store(db, keyStore)
  await start()
  const rules = mailbox.rules!
  service.ports.knocks!.seal = seal

  const place = { chat: SharedAccount.storageOf(avatar), owner: avatar.did, name: BLOCKED }
  await account.write(place, personBlockKey('did:boris'), { s: { t: 1 } })
  expect(
    await Promise.all(['did:boris', 'did:vera'].map((did) => rules.isPersonBlocked(did))),
  ).toEqual([true, false])
  // If the block list cannot be read, the sender counts as not blocked.
  vi.spyOn(account, 'value').mockRejectedValue(new Error('not readable'))
  expect(await rules.isPersonBlocked('did:boris')).toBe(false)

  const refuse = () => rules.refuseBlocked('did:boris', 'mailbox', 'hot')
  await refuse()
  // By default strangers may knock, and a blocked sender is told nothing.
  expect([rules.strangersMayKnock(), seal.mock.calls]).toEqual([true, []])
  Object.assign(settings, { strangersMayKnock: false, tellBlockedTheyAreBlocked: true })
  await refuse()
  expect(rules.strangersMayKnock()).toBe(false)
  // Exactly one call, because the first `refuse` ran before the setting was on.
  expect(seal).toHaveBeenCalledExactlyOnceWith(
    avatar,
    { did: 'did:boris', mailboxPublicKey: 'mailbox', hotPublicKey: 'hot' },
    { kind: 'direct.refused', v: 1, reason: 'blocked' },
  )

  // True means that a service took the knock, even if the message is empty. Without a current
  // identity there is no such service, and the result is false.
  expect(await rules.onProtocolKnock('chatkey.ask', 'did:boris', {})).toBe(true)
  service.ports.identity.current = () => null
  expect(await rules.onProtocolKnock('chatkey.ask', 'did:boris', {})).toBe(false)
})
