/*
 * Tests the storage of avatars, their chat bindings, seats and private keys. Each test works on a
 * new, separately named database, filled either directly through its tables or through the methods
 * under test. The key tests also involve the key store that getKeyStore returns, which is locked
 * after each of them.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { newBase64KeyPair } from '@test/support/identity'
import { getKeyStore, KeyStore } from '@/keys/sealed/key-store'
import { ChatDatabase } from '../database'
import type { AvatarRow, ColdKeyRow, HotKeyRow, PoolConfig, SeatRow } from '../schema'
import { seatIdOf } from './identities'

let count = 0
let db: ChatDatabase
beforeEach(() => {
  db = new ChatDatabase(`identities-${++count}`)
})

const at = (ms: number) => new Date(ms)

const avatar = (id: string, more: Partial<AvatarRow> = {}): AvatarRow => ({
  id,
  localUserId: 'local-1',
  name: id,
  did: `did:kiv:avatar-${id}`,
  coldKeyId: `cold-${id}`,
  currentHotKeyId: `hot-${id}`,
  createdAt: at(1),
  isDefault: false,
  ...more,
})

it("lists a user's avatars oldest first", async () => {
  // Added out of order, so the expected c before b can come only from sorting by creation time.
  // The third avatar belongs to another user and must be left out.
  await db.avatars.bulkAdd([
    avatar('b', { createdAt: at(2) }),
    avatar('c', { createdAt: at(1) }),
    avatar('a', { localUserId: 'local-2' }),
  ])
  expect((await db.getAvatarsForUser('local-1')).map(({ id }) => id)).toEqual(['c', 'b'])
})

it('bumps the image stamp only when the image changes, even past a future stamp', async () => {
  // Far above any stamp taken from the clock, so a changed image must get the stored stamp plus 1.
  // Passing the same image again must leave the stamp alone.
  const ahead = Date.now() + 1e9
  await db.avatars.add(avatar('a', { image: 'old', imageStamp: ahead }))
  await db.updateAvatarDetails('a', { image: 'old', name: 'Anna' })
  expect(await db.avatars.get('a')).toMatchObject({ name: 'Anna', imageStamp: ahead })
  await db.updateAvatarDetails('a', { image: 'new' })
  expect(await db.avatars.get('a')).toMatchObject({ image: 'new', imageStamp: ahead + 1 })
  await db.updateAvatarDetails('nobody', { name: 'Boris' })
  expect(await db.avatars.count()).toBe(1)
})

it('binds a chat to a single avatar, even with two tabs writing', async () => {
  await db.avatars.bulkAdd([avatar('a'), avatar('b')])
  // A second connection to the same database acts as the other tab. IndexedDB runs overlapping
  // read-write transactions one after another, so the later one finds the first binding and reuses
  // its id.
  const other = new ChatDatabase(db.name)
  await Promise.all([
    db.saveAvatarBinding('chat', 'local-1', 'a'),
    other.saveAvatarBinding('chat', 'local-1', 'b'),
  ])
  expect(await db.chatAvatarBindings.count()).toBe(1)
  await db.saveAvatarBinding('chat', 'local-1', 'a')
  expect(await db.getLastUsedAvatarForChat('chat', 'local-1')).toBe('a')
  expect(await db.getLastUsedAvatarForChat('chat', 'local-2')).toBeUndefined()
  expect((await db.avatars.get('a'))!.lastUsedAt).toBeInstanceOf(Date)
})

it("finds the chat's active seats by avatar id first, then by DID", async () => {
  // The name is appended to the id because seats with the same DID and time would otherwise
  // collide. The start of the id stays intact, as seats are looked up by that prefix.
  const seat = (
    name: string,
    { chatId = 'chat', avatarDid = 'did:anna', ...more }: Partial<SeatRow>,
  ): SeatRow => ({
    id: seatIdOf(chatId, avatarDid, Number(at(1))) + name,
    chatId,
    avatarId: name,
    avatarDid,
    hotPublicKey: '',
    isActive: true,
    introducedAt: at(1),
    ...more,
  })
  await db.chatIntroductions.bulkAdd([
    seat('elsewhere', { chatId: 'other', hotPublicKey: 'key' }),
    seat('gone', { isActive: false, hotPublicKey: 'key' }),
    seat('invited', {}),
    seat('joined', { hotPublicKey: 'key' }),
    seat('boris', { avatarDid: 'did:boris' }),
  ])
  const found = async (...who: [string, string?]) => [
    (await db.getIntroductionByAvatarId('chat', ...who))?.avatarId,
    (await db.getJoinedIntroduction('chat', ...who))?.avatarId,
  ]
  expect(await found('boris', 'did:anna')).toEqual(['boris', 'joined'])
  // The seat named gone is inactive, so the DID decides. Its active seats are invited and joined,
  // introduced at the same time, and invited comes first by id. It has no key, so the joined
  // lookup passes over it.
  expect(await found('gone', 'did:anna')).toEqual(['invited', 'joined'])
  expect(await found('gone')).toEqual([undefined, undefined])
  const active = await db.getActiveIntroductions('chat')
  expect(active.map(({ avatarId }) => avatarId).sort()).toEqual(['boris', 'invited', 'joined'])
})

describe('private keys', () => {
  afterEach(() => getKeyStore().lockKeyStore())

  // All three rows carry the same private key, so one search and one comparison cover every table.
  async function makeRows() {
    const keys = await newBase64KeyPair()
    const cold: ColdKeyRow = { id: 'cold-a', ...keys, source: 'local', label: '', createdAt: at(1) }
    const hot: HotKeyRow = {
      id: 'hot-a',
      avatarId: 'a',
      ...keys,
      createdAt: at(1),
      validFrom: at(1),
    }
    const pool: PoolConfig = {
      id: 'pool',
      slug: '__v0',
      name: 'Vault',
      serverUrl: '',
      poolKey: '',
      vaultPrivateKey: keys.privateKey,
      createdAt: at(1),
    }
    return { keys, cold, hot, pool }
  }

  const allRows = () =>
    Promise.all([db.coldKeys, db.hotKeys, db.pools].map((table) => table.toArray()))

  it('are stored sealed in every table and can be unsealed', async () => {
    const { keys, cold, hot, pool } = await makeRows()
    await db.saveColdKey(cold)
    await db.saveHotKey(hot)
    await db.savePool(pool)
    // The pool passed here carries the plain private key again, so this path has to seal it too.
    await db.rekeyPool('pool', { ...pool, id: 'moved' })
    const rows = await allRows()
    // The first 20 characters are enough to notice a key that was stored in part.
    expect(JSON.stringify(rows)).not.toContain(keys.privateKey.slice(0, 20))
    for (const row of rows.flat())
      expect(await getKeyStore().openWithKeyStore(row.sealed!)).toBe(keys.privateKey)
    await expect(db.saveColdKey(cold)).rejects.toThrow('exists')
    await expect(db.saveHotKey(hot)).rejects.toThrow('exists')
  })

  it('are not stored while the key store is locked', async () => {
    const { keys, cold, hot, pool } = await makeRows()
    // Seals a row with a separate store, so the database already holds a sealed key while the
    // store from getKeyStore stays locked.
    const store = new KeyStore()
    await store.unlockKeyStore('tulip')
    const sealed = await store.sealWithKeyStore(keys.privateKey)
    const { privateKey: _, ...locked } = cold
    await db.coldKeys.add({ ...locked, id: 'locked', sealed })
    const before = await allRows()
    // Functions rather than promises, so that each save starts only when its rejection is awaited.
    for (const save of [
      () => db.saveColdKey(cold),
      () => db.saveHotKey(hot),
      () => db.savePool(pool),
    ])
      await expect(save()).rejects.toThrow('Хранилище ключей')
    expect(await allRows()).toEqual(before)
  })
})

it("returns the avatar's current hot key rather than the newest one", async () => {
  await db.avatars.add(avatar('a'))
  const key = { avatarId: 'a', publicKey: '', validFrom: at(1) }
  // The avatar's currentHotKeyId is hot-a, so picking by creation time would wrongly give
  // hot-newer.
  await db.hotKeys.bulkAdd([
    { ...key, id: 'hot-a', createdAt: at(1) },
    { ...key, id: 'hot-newer', createdAt: at(2) },
  ])
  expect((await db.getCurrentHotKeyForAvatar('a'))?.id).toBe('hot-a')
  expect(await db.getCurrentHotKeyForAvatar('b')).toBeUndefined()
})
