/*
 * Runs the chat key manager through its public methods and checks which keys it stores, picks,
 * hands out and refuses as epochs come and go. Each test builds its own people, a database plus a
 * manager, and rotates keys or imports made-up ones through small helpers. A second manager over
 * the same database plays another tab or a reload, because the two share stored rows but no cache.
 * Tests that change rows behind a manager's back must therefore call one of its invalidation
 * methods or `noteStored` before reading again. Spies and fake clocks are undone after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { ChatDatabase } from '@/storage/database'
import { ChatKeyManager } from './chat-key-manager'
import {
  type ChatKeyRecord,
  GIVEN_ON_REQUEST,
  type PreparedEpoch,
  storedKeyId,
  UNANNOUNCED,
} from './chat-key-records'
import type { SealedEpochLink } from './epoch-links'
import { setKeySharingPolicy } from './key-sharing'

const CHAT = 'dev:tea:2NEpo7TZRRrL'
const OTHER = 'dev:wine:9hTnPq4mWxYz'
const OWN = { purpose: 'own-copy' } as const

/**
 * Numbers the databases so that no two people share rows. A repeated name would let keys leak from
 * one test into another.
 */
let people = 0
function newPerson() {
  const db = new ChatDatabase(`epochs-${people++}`)
  return { db, keys: new ChatKeyManager(db) }
}

/** Rotates the chat's keys and returns the epoch links that the rotation would publish. */
async function rotate(keys: ChatKeyManager): Promise<SealedEpochLink[]> {
  const epoch = await keys.prepareEpoch(CHAT)
  // The links have to be made between preparing and committing. `linksTo` looks up the current key
  // as the old one, and after the commit that lookup would find the new epoch instead.
  const links = await linksTo(keys, epoch)
  await keys.commitEpoch(CHAT, epoch)
  return links
}

/**
 * Seals each stream's current key under the same stream's key of the new epoch, so whoever holds
 * the new key can step back one epoch. A rotation thus yields two links, one for metadata and one
 * for content.
 */
async function linksTo(keys: ChatKeyManager, epoch: PreparedEpoch): Promise<SealedEpochLink[]> {
  return Promise.all(
    (['meta', 'content'] as const).map(async (stream) => {
      const before = (await keys.getCurrentKeyByType(CHAT, stream))!
      const exported = (await keys.exportStreamKey(CHAT, before.version, stream))!
      return { stream, sealed: await keys.sealUnder(epoch[stream], exported) }
    }),
  )
}

/** Builds an exported chat key from random bytes, as an attacker could. */
async function madeUp(version: unknown = 1, changes: object = {}): Promise<string> {
  // 32 random bytes make a 256-bit AES key. The handle must be extractable, or the JWK export two
  // lines down would be rejected.
  const raw = crypto.getRandomValues(new Uint8Array(32))
  const handle = await crypto.subtle.importKey('raw', raw, 'AES-GCM', true, ['encrypt', 'decrypt'])
  const key = await crypto.subtle.exportKey('jwk', handle)
  // `changes` is spread last, so it can override any field. A field set to undefined disappears
  // from the JSON, which is how tests produce keys without a version or a type.
  return JSON.stringify({ chatId: CHAT, key, version, keyType: 'meta', ...changes })
}

const idsOf = (keys: readonly (ChatKeyRecord | null)[]) => keys.map((key) => key?.id)

afterEach(() => {
  // Some tests freeze `Date.now` or silence the console. Left in place, those spies would affect
  // later epoch versions and warning counts.
  vi.restoreAllMocks()
  vi.useRealTimers()
})

test('a new member with only the newest key pair restores all older epochs from links', async () => {
  const { keys } = newPerson()
  await keys.generateDualKeys(CHAT)
  // The awaits run one after another, so each rotation starts from the epoch the previous one
  // committed. Three rotations give 3 × 2 = 6 links, and with the first epoch the chain holds 4 ×
  // 2 = 8 keys.
  const links = [...(await rotate(keys)), ...(await rotate(keys)), ...(await rotate(keys))]
  const { metaKey, contentKey } = await keys.exportDualKeys(CHAT, OWN)
  const chain = await keys.getChatKeyChain(CHAT)
  expect(chain).toHaveLength(8)

  // Order must not matter. In `links` the oldest link comes first, yet it opens only with a key
  // that later links provide, so a single pass from front to back would not reach it.
  for (const found of [links, links.toReversed()]) {
    const late = newPerson()
    await late.keys.importDualKeys(CHAT, metaKey, contentKey)
    expect(await late.keys.restoreEpochChain(CHAT, found)).toBe(6)
    expect(idsOf(await late.keys.getChatKeyChain(CHAT))).toEqual(idsOf(chain))
    expect(await late.keys.restoreEpochChain(CHAT, found)).toBe(0)

    for (const { key, keyType } of chain) {
      const sealed = await keys.sealUnder(key, 'Чай в пять 🍵')
      const opened = await late.keys.openUnderAnyEpoch(CHAT, keyType, sealed)
      expect(opened).toMatchObject({ text: 'Чай в пять 🍵', key: { keyType } })
    }

    // After the keys are erased externally, already used links must work again.
    await late.db.chatKeys.clear()
    // The rows were cleared directly in the database, so the manager still has the old keys cached
    // until it is told to drop them.
    late.keys.invalidateChat(CHAT)
    await late.keys.importDualKeys(CHAT, metaKey, contentKey)
    expect(await late.keys.restoreEpochChain(CHAT, found)).toBe(6)
  }
})

test('a sending key pair is available throughout a rotation', async () => {
  const { db, keys } = newPerson()
  await keys.generateDualKeys(CHAT)
  const before = await keys.getSendingPair(CHAT)
  const epoch = await keys.prepareEpoch(CHAT)

  // Simulate the page closing while the new epoch is written.
  const put = vi.spyOn(db.chatKeys, 'bulkPut').mockRejectedValueOnce(new Error('closed'))
  await expect(keys.commitEpoch(CHAT, epoch)).rejects.toThrow('closed')
  put.mockRestore()
  // A new manager has nothing cached, so the next check shows what the failed write left in the
  // database: the old pair, still fit for sending.
  const reopened = new ChatKeyManager(db)
  expect((await reopened.getSendingPair(CHAT))?.content.id).toBe(before?.content.id)

  let committed = false
  const rotation = reopened.commitEpoch(CHAT, epoch).then(() => (committed = true))
  // Keeps asking while the commit is under way, so reads land between its steps. Both halves of
  // the pair must come from the same epoch at every moment, and the pair may never be missing.
  while (!committed) {
    const pair = await reopened.getSendingPair(CHAT)
    expect(pair?.meta.version).toBe(pair?.content.version)
    // A fresh manager stands in for another tab with an empty cache.
    expect(await new ChatKeyManager(db).getSendingPair(CHAT)).not.toBeNull()
  }
  await rotation
  expect((await reopened.getSendingPair(CHAT))?.meta.version).toBe(epoch.version)
  expect(await reopened.getKeyByVersion(CHAT, 1)).toHaveProperty('validTo')
})

test('epoch versions increase even if the clock stands still', async () => {
  const { keys } = newPerson()
  vi.spyOn(Date, 'now').mockReturnValue(1_700_000_000_000)
  // The clock wins when it is ahead of the known versions. When it equals the highest one, as in
  // the next line, the result is that version plus one, so a new epoch still sorts after the old.
  expect(keys.nextEpochVersion(1, 1)).toBe(1_700_000_000_000)
  expect(keys.nextEpochVersion(1_700_000_000_000, 1)).toBe(1_700_000_000_001)
  expect(keys.nextEpochVersion()).toBe(1_700_000_000_000)
})

test('of two keys in one epoch, the one that last decrypted traffic becomes current', async () => {
  const said = vi.spyOn(console, 'warn').mockReturnValue()
  const { db, keys } = newPerson()
  const texts = await Promise.all([madeUp(), madeUp()])
  for (const text of texts) await keys.importChatKey(CHAT, text)
  const [first, second] = await keys.getChatKeyChain(CHAT)
  const current = async () => (await keys.getCurrentMetaKey(CHAT))?.id
  const hear = (key = first) => keys.noteOpenedEpoch(CHAT, 'meta', key!.id)

  // Asks twice on purpose: the answer must be stable, and the two lookups together may produce
  // just one warning.
  expect([await current(), await current()]).toEqual([first?.id, first?.id])
  expect(said).toHaveBeenCalledOnce()

  await hear(second)
  expect(await current()).toBe(second?.id)
  await hear(first)
  expect(await current()).toBe(first?.id)
  await Promise.all([hear(first), hear(second), hear(first)])
  // The order in which the three parallel calls take effect is left open. This call starts after
  // all of them have finished, so it alone decides the expected result.
  await hear(first)
  expect(await current()).toBe(first?.id)

  // The chosen key stays current after a re-import and after a reload.
  await hear(second)
  // The imported texts carry no trace of use, so saving them again must not wipe out which key was
  // last heard. The fresh manager below shows that this choice is kept in the database, not just
  // in a cache.
  for (const text of texts) await keys.importChatKey(CHAT, text)
  expect(await current()).toBe(second?.id)
  expect((await new ChatKeyManager(db).getCurrentMetaKey(CHAT))?.id).toBe(second?.id)

  // Exporting an expired epoch returns the key that the chat actually used.
  await db.chatKeys.update(second!.id, { validTo: new Date(0) })
  keys.invalidateChat(CHAT)
  const exported = await keys.exportStreamKey(CHAT, 1, 'meta')
  expect(JSON.parse(exported!)).toMatchObject({ id: second?.id, validTo: new Date(0).toJSON() })
})

test('traffic under the original key makes it current again after a competing key is imported', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const { keys } = newPerson()
  const { id } = await keys.importChatKey(CHAT, await madeUp())
  await keys.noteOpenedEpoch(CHAT, 'meta', id)
  // Which of several keys in one epoch wins before any new traffic depends on random material, so
  // rivals are added until one displaces the original.
  while ((await keys.getCurrentMetaKey(CHAT))?.id === id)
    await keys.importChatKey(CHAT, await madeUp())
  // This key was already noted once, before the rivals came. The repeated note must still take
  // effect and not be skipped as old news.
  await keys.noteOpenedEpoch(CHAT, 'meta', id)
  expect((await keys.getCurrentMetaKey(CHAT))?.id).toBe(id)
})

test('traffic under the original key makes it current again after another tab stores a competing key', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const { db, keys } = newPerson()
  const { id } = await keys.importChatKey(CHAT, await madeUp())
  await keys.noteOpenedEpoch(CHAT, 'meta', id)
  const otherTab = new ChatKeyManager(db)
  while ((await keys.getCurrentMetaKey(CHAT))?.id === id) {
    const rival = await otherTab.importChatKey(CHAT, await madeUp())
    // The rival was written through another manager, so this one has to be told its id before the
    // loop condition can see it.
    keys.noteStored([rival.id])
  }
  await keys.noteOpenedEpoch(CHAT, 'meta', id)
  expect((await keys.getCurrentMetaKey(CHAT))?.id).toBe(id)
})

test('a given key encrypts only once it has been announced, also if another tab sees that', async () => {
  const { db, keys } = newPerson()
  const { metaKey } = await keys.generateDualKeys(CHAT)
  // Epoch 5 is newer than the generated epoch 1, yet the unannounced key must not be picked. Only
  // the changed reason, saved below under the same id, lets it take over.
  const given = await keys.importChatKey(CHAT, await madeUp(5), 'meta', UNANNOUNCED)
  expect((await keys.getCurrentMetaKey(CHAT))?.id).toBe(metaKey.id)
  await new ChatKeyManager(db).updateKeys(CHAT, [{ ...given, reason: GIVEN_ON_REQUEST }])
  keys.noteStored([given.id])
  expect((await keys.getCurrentMetaKey(CHAT))?.id).toBe(given.id)
})

test('traffic never makes an older epoch current, and expired keys are a last resort', async () => {
  const { db, keys } = newPerson()
  const old = await keys.generateDualKeys(CHAT)
  await rotate(keys)
  await keys.noteOpenedEpoch(CHAT, 'meta', old.metaKey.id)
  const current = await keys.getCurrentMetaKey(CHAT)
  expect(current?.version).toBeGreaterThan(1)

  // Expires every row directly. A current key is still returned, so something can be selected, but
  // there is no longer a pair for sending.
  await db.chatKeys.toCollection().modify({ validTo: new Date(0) })
  keys.invalidateAll()
  expect((await keys.getCurrentMetaKey(CHAT))?.id).toBe(current?.id)
  expect(await keys.getSendingPair(CHAT)).toBeNull()
})

test('a key imported from a device with a fast clock is usable immediately', async () => {
  const { keys } = newPerson()
  const validFrom = new Date(Date.now() + 5000).toJSON()
  // The second key has no type of its own, so `importDualKeys` falls back to treating it as the
  // content key. Without that fallback there would be no complete pair.
  await keys.importDualKeys(
    CHAT,
    await madeUp(1, { validFrom }),
    await madeUp(1, { validFrom, keyType: undefined }),
  )
  expect(await keys.getSendingPair(CHAT)).not.toBeNull()
})

test('the newest keys stay in use after the clock is set back', async () => {
  const { keys } = newPerson()
  // Only `Date` is faked, so real timers keep running for the asynchronous work. Keys made now
  // start three hours in the future once the real clock returns, and must be chosen all the same.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3 * 3_600_000 })
  await keys.generateDualKeys(CHAT)
  await rotate(keys)
  const pair = await keys.getSendingPair(CHAT)
  vi.useRealTimers()
  expect(pair).not.toBeNull()
  expect(await keys.getSendingPair(CHAT)).toEqual(pair)
  expect(await keys.getCurrentMetaKey(CHAT)).toEqual(pair?.meta)
})

test('every import method rejects a key with another chat id or an invalid version', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const { db, keys } = newPerson()
  const own = await madeUp()
  const foreign = await madeUp(5, { chatId: OTHER })
  // In the two-key calls the first key is valid and the second is foreign. Both are read before
  // anything is saved, so the row count at the end of the test stays 0.
  for (const take of [
    () => keys.importChatKey(CHAT, foreign),
    () => keys.importChatKey(CHAT, foreign),
    () => keys.importDualKeys(CHAT, own, foreign),
    () => keys.importMissingDualKeys(CHAT, own, foreign, { keepCurrent: true }),
    () => keys.importedKeyRecord(CHAT, foreign),
    () => keys.epochMaterials(CHAT, foreign),
  ])
    await expect(take()).rejects.toMatchObject({ name: 'ForeignChatKeyError', chatId: CHAT })

  for (const version of ['5', 0, -1, null, undefined])
    await expect(keys.importChatKey(CHAT, await madeUp(1, { version }))).rejects.toThrow(
      'номера эпохи',
    )
  await expect(keys.importChatKey(CHAT, 'null')).rejects.toThrow()
  await expect(keys.importedKeyRecord(CHAT, '{"version":1}')).rejects.toThrow('нет chatId')
  // Unlike the other imports, this one catches the error of each key, warns and goes on, so bad
  // entries show up only as a count of 0.
  expect(await keys.importKeyChain(CHAT, [foreign, '{'])).toBe(0)
  expect(await db.chatKeys.count()).toBe(0)
})

test('accepts an epoch link only if it leads to an earlier epoch of the same chat and key type', async () => {
  const refused = vi.spyOn(console, 'warn').mockReturnValue()
  const { keys } = newPerson()
  await keys.generateDualKeys(CHAT)
  await rotate(keys)
  const pair = (await keys.getSendingPair(CHAT))!
  const old = (await keys.getMetaKeyOfVersion(CHAT, 1))!

  // All five are sealed correctly under the first epoch's key, so opening them succeeds and the
  // content must be judged: a later epoch, the current epoch, another chat, the other key type,
  // and text that is no key.
  const planted = await Promise.all(
    [
      madeUp(Date.now() + 1000),
      madeUp(pair.meta.version),
      madeUp(1.5, { chatId: OTHER }),
      madeUp(1, { keyType: 'content' }),
      'no key',
    ].map(async (text) => ({
      stream: 'meta' as const,
      sealed: await keys.sealUnder(old.key, await text),
    })),
  )
  expect(await keys.restoreEpochChain(CHAT, planted)).toBe(0)
  expect(refused).toHaveBeenCalledTimes(planted.length)
  expect(await keys.getSendingPair(CHAT)).toEqual(pair)
  expect(await keys.getChatKeyChain(OTHER)).toEqual([])
})

test('restores the real first epoch even if a local key pair was generated for it', async () => {
  const { keys } = newPerson()
  const { metaKey } = await keys.generateDualKeys(CHAT)
  const links = await rotate(keys)

  const early = newPerson()
  await early.keys.generateDualKeys(CHAT)
  const newest = await keys.exportDualKeys(CHAT, OWN)
  await early.keys.importDualKeys(CHAT, newest.metaKey, newest.contentKey)
  // The local pair already occupies epoch 1, but with different key material. The two real keys
  // must be added beside it, not taken for duplicates.
  expect(await early.keys.restoreEpochChain(CHAT, links)).toBe(2)
  const sealed = await keys.sealUnder(metaKey.key, 'founded')
  expect(await early.keys.openUnderAnyEpoch(CHAT, 'meta', sealed)).toMatchObject({
    text: 'founded',
  })
})

test('epoch links add keys to an epoch only up to the limit of eight, whatever members have given', async () => {
  const { keys } = newPerson()
  await keys.generateDualKeys(CHAT)
  await rotate(keys)
  const { meta } = (await keys.getSendingPair(CHAT))!
  const links = Array.from({ length: 10 }, async () => ({
    stream: 'meta' as const,
    sealed: await keys.sealUnder(meta.key, await madeUp(1)),
  }))
  for (let count = 0; count < 8; count++)
    await keys.importChatKey(CHAT, await madeUp(1), 'meta', UNANNOUNCED)
  // Epoch 1 holds one generated metadata key, leaving room for 8 − 1 = 7 of the ten linked keys.
  // The eight unannounced ones do not use up that room.
  expect(await keys.restoreEpochChain(CHAT, await Promise.all(links))).toBe(7)
})

test('importing with keepCurrent never changes the sending key pair', async () => {
  const { keys } = newPerson()
  await keys.generateDualKeys(CHAT)
  await rotate(keys)
  const pair = await keys.getSendingPair(CHAT)
  const take = async (version?: number, options = {}) =>
    keys.importMissingDualKeys(
      CHAT,
      await madeUp(version),
      await madeUp(version, { keyType: 'content' }),
      options,
    )

  expect(await take(Date.now() + 9000, { keepCurrent: true })).toBe(false)
  expect(await take(pair!.meta.version, { keepCurrent: true })).toBe(false)
  // Versions after a rotation come from the clock, so 2 lies between the first epoch and the
  // current one. Being older than the current epoch, it is stored without touching the sending
  // pair.
  expect(await take(2, { keepCurrent: true })).toBe(true)
  expect(await keys.getSendingPair(CHAT)).toEqual(pair)

  const held = await keys.exportDualKeys(CHAT, OWN)
  expect(await keys.importMissingDualKeys(CHAT, held.metaKey, held.contentKey)).toBe(false)
  // A legacy key without a version belongs to the first epoch.
  expect(
    await keys.importMissingDualKeys(OTHER, await madeUp(1, { version: undefined, chatId: OTHER })),
  ).toBe(true)
  expect(await keys.hasStreamEpoch(OTHER, 1, 'meta')).toBe(true)
})

test('concurrent callers share one key chain read, which is repeated if the keys change during it', async () => {
  const { db, keys } = newPerson()
  await keys.generateDualKeys(CHAT)
  const reading = new ChatKeyManager(db)
  const [first, second] = await Promise.all([
    reading.getChatKeyChain(CHAT),
    reading.getChatKeyChain(CHAT),
  ])
  expect(first).toBe(second)
  // Two handles were imported, one per stored key. Two separate reads would have imported four.
  expect(reading.getCacheStats()).toMatchObject({ imports: 2, cacheSize: 2 })

  // Each change happens after the rows are read but before the chain is built.
  const changes = [
    async () => reading.importChatKey(CHAT, await madeUp(3)),
    async () => {
      await db.chatKeys.clear()
      reading.invalidateChat(CHAT)
    },
  ]
  for (const [at, change] of changes.entries()) {
    reading.invalidateL1Cache(CHAT)
    const importKey = vi.spyOn(crypto.subtle, 'importKey')
    reading.invalidateChat(CHAT)
    // Building the chain imports each key, so the first such call marks the point where rows are
    // read but unused. The change runs there, then the real import continues. The result must have
    // 2 + 1 = 3 keys after the added one and 0 after the clearing, not the outdated rows.
    importKey.mockImplementationOnce(async (...args) => {
      await change()
      return crypto.subtle.importKey(...(args as Parameters<typeof crypto.subtle.importKey>))
    })
    expect(await reading.getChatKeyChain(CHAT)).toHaveLength([3, 0][at]!)
    importKey.mockRestore()
  }
})

test('reads legacy rows that have no key type or an unserialized JWK', async () => {
  const { db, keys } = newPerson()
  const { key } = JSON.parse(await madeUp())
  const created = { createdBy: 'current-user', createdAt: new Date(0), validFrom: new Date(0) }
  // The JWK is stored as an object and the key type is left out. Such a row has to read as a
  // metadata key, both through the chain and through `hasKeyMaterial`, which is given the database
  // itself.
  await db.chatKeys.put({ id: 'old', chatId: CHAT, key, version: 1, ...created })
  expect(await keys.getCurrentMetaKey(CHAT)).toMatchObject({ id: 'old', keyType: 'meta' })
  expect(await keys.hasKeyMaterial(CHAT, 'meta', 1, key.k)).toBe(true)
})

test('exported keys round-trip through import', async () => {
  const { db, keys } = newPerson()
  await keys.generateDualKeys(CHAT)
  await rotate(keys)
  const texts = await keys.exportKeyChain(CHAT, OWN)
  expect(texts.map((text) => JSON.parse(text).keyType)).toEqual([
    'content',
    'content',
    'meta',
    'meta',
  ])
  expect(JSON.parse(texts[0]!).version).toBe(1)
  expect(Object.keys(JSON.parse(texts[0]!))).toEqual([
    'id',
    'chatId',
    'key',
    'version',
    'validFrom',
    'validTo',
    'keyType',
  ])

  const copy = newPerson()
  expect(await copy.keys.importKeyChain(CHAT, texts)).toBe(4)
  // Stored ids are derived from chat, type, version and key material, so a copy on another device
  // gets the same ids. A made-up key of the same epoch differs in material and does not match.
  expect(await copy.keys.hasExactEpoch(texts[0]!)).toBe(true)
  expect(await copy.keys.hasExactEpoch(await madeUp())).toBe(false)
  expect(await copy.keys.importedKeyRecord(CHAT, texts[0]!)).toMatchObject({
    ...(await copy.db.chatKeys.get(JSON.parse(texts[0]!).id)),
    createdAt: expect.any(Date),
  })

  // Newest last, because a key request keeps only the end of the list.
  const fingerprints = await keys.askFingerprints(CHAT)
  const answer = (await keys.currentEpochForAnswer(CHAT))!
  expect(fingerprints.slice(-2).sort()).toEqual(
    [answer.fingerprint, answer.contentFingerprint].sort(),
  )
  expect(await keys.epochMaterials(CHAT, answer.meta)).toEqual({ has: true, distinct: 1 })
  // An unknown key for epoch 1 is not held, while `distinct` still counts the one metadata key
  // stored there.
  expect(await keys.epochMaterials(CHAT, await madeUp(1))).toEqual({ has: false, distinct: 1 })

  const { key, version, id } = (await keys.getCurrentContentKey(CHAT))!
  const raw = await keys.exportRawKey(key, CHAT, version, 'content')
  expect(id).toBe(`${JSON.parse(raw).id}-${answer.contentFingerprint}`)
  expect(id).toBe(storedKeyId(CHAT, 'content', version, JSON.parse(raw).key))
  expect(await db.chatKeys.get(id)).toMatchObject({ key: expect.stringContaining('"oct"') })
})

test('materialOpensAny tests an offered key against waiting envelopes', async () => {
  const { keys } = newPerson()
  const { metaKey, contentKey } = await keys.generateDualKeys(CHAT)
  // The empty and the malformed frame come first, so the search has to get past them without
  // throwing. Either key alone is enough, since one opens `sealed` and the other `payload`.
  const frames = [
    {},
    { sealed: 'AAAA', payload: '?' },
    {
      sealed: await keys.sealUnder(metaKey.key, 'who'),
      payload: await keys.sealUnder(contentKey.key, 'what'),
    },
  ]
  for (const key of [metaKey, contentKey])
    expect(await keys.materialOpensAny(await keys.serializeKey(key), frames)).toBe(true)
  expect(await keys.materialOpensAny(await madeUp(), frames)).toBe(false)
  expect(await keys.openUnderAnyContent(CHAT, frames[2]!.payload!)).toBe('what')
  expect(await keys.openUnderAnyContent(CHAT, frames[2]!.sealed!)).toBeNull()
  // Malformed input makes `openUnderAnyEpoch` throw, which `openUnderAnyContent` turns into null,
  // the same answer as for a key that does not fit.
  expect(await keys.openUnderAnyContent(CHAT, '?')).toBeNull()
})

test("exporting keys to non-members requires the user's confirmation", async () => {
  const { keys } = newPerson()
  await keys.generateDualKeys(CHAT)
  const invite = { purpose: 'invite' } as const
  const refusal = { name: 'KeySharingNotConfirmedError', purpose: 'invite' }

  await expect(keys.exportDualKeys(CHAT, invite)).rejects.toMatchObject(refusal)
  await expect(keys.exportKeyChain(CHAT, invite)).rejects.toMatchObject(refusal)
  await keys.exportDualKeys(CHAT, { ...invite, confirmed: true })
  await keys.exportDualKeys(CHAT, OWN)
  await expect(keys.exportDualKeys(OTHER, OWN)).rejects.toMatchObject({
    name: 'ChatKeysMissingError',
    chatId: OTHER,
  })
  setKeySharingPolicy(() => false)
  await keys.exportDualKeys(CHAT, invite)
  // The policy is set for the whole module and `afterEach` does not reset it, so confirmation is
  // required again from here on.
  setKeySharingPolicy(() => true)
})

test('creating a chat stores its keys and its row', async () => {
  vi.spyOn(console, 'log').mockReturnValue()
  const { db, keys } = newPerson()
  const anna = { id: 'avatar-1', name: 'Anna', did: 'did:kiv:anna' }
  // The founder's `did` is listed as participant in preference to the plain id. The chat's row is
  // added within the same save as its keys, so the checks below look for both.
  expect(await keys.createEnhancedChat('Tea', anna, CHAT, { isSystem: true })).toMatchObject({
    securityMode: 'enhanced',
    participants: [anna.did],
  })
  expect(await db.chats.get(CHAT)).toMatchObject({ encryptionMode: 'enhanced', isSystem: true })
  expect(await keys.getSendingPair(CHAT)).not.toBeNull()
})
