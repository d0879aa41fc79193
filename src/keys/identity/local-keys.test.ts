/*
 * Exercises the local cold and hot key signers on real databases, one per test. `openPage` puts a
 * new, locked key store over a database, so whatever a second page can do must come from the
 * stored rows and a password, not from memory. Tests usually create an identity, change the
 * password or the stored rows through one page, and then check on another page what opens, what
 * stays locked and with which error. Key rows and pools share the same sealing, so several tests
 * follow a vault pool along with the avatar's own keys.
 */
import { afterEach, describe, expect, it } from 'vitest'
import { makeIdentity } from '@test/support/identity'
import { wrapMessageKey } from '@/protocol/crypto/boxes'
import { verifyDidOwnership } from '@/protocol/crypto/did'
import { getCrypto } from '@/protocol/encoding'
import { envelopeSigner } from '@/protocol/crypto/signatures'
import { generateVaultKeyPair } from '@/protocol/crypto/vault-keys'
import { ChatDatabase } from '@/storage/database'
import {
  ColdKeyDidMismatchError,
  ColdKeyLockedError,
  ColdKeyUnavailableError,
  HotKeyLockedError,
} from './key-access'
import { encryptWithECDH, generateHotKeyPair, importPublicKeyForECDH } from '../crypto/did-crypto'
import { EncryptionManager } from '../crypto/encryption-manager'
import { KeyStore } from '../sealed/key-store'
import { createLocalColdKeySigner } from './local-cold-key'
import { createLocalHotKeySigner } from './local-hot-key'
import type { AvatarRow, PoolConfig } from '../rows'
import { openPoolKey, putHotKey, resealRow, sealPoolKey } from '../sealed/sealed-keys'
import { DEFAULT_PASSWORD, WrongColdKeyPasswordError } from '../sealed/sealing'

/**
 * Filled by `makeDatabase` and emptied after each test, so a test never deletes a database itself.
 */
const databases: ChatDatabase[] = []
afterEach(async () => {
  // `splice(0)` empties the array while handing over its contents, so the next cleanup does not
  // delete the same databases again.
  for (const db of databases.splice(0)) await db.delete()
})

function makeDatabase(): ChatDatabase {
  // The random name keeps tests from finding each other's rows.
  const db = new ChatDatabase(`keys-${Math.random()}`)
  databases.push(db)
  return db
}

/** Simulates a page load on the database, starting with a locked key store. */
function openPage(db: ChatDatabase) {
  // Both signers work on this one store. It is also returned, so that tests can seal and open
  // pools or rows with the page's current lock state.
  const store = new KeyStore()
  return {
    store,
    cold: createLocalColdKeySigner(db, store),
    hot: createLocalHotKeySigner(db, store),
  }
}

type Page = ReturnType<typeof openPage>

/**
 * Proves that both keys are usable on this page: the hot key signs an event and the cold key
 * proves the DID. Nothing is unlocked here, so a key that still needs a password makes a call
 * reject and the test fail.
 */
async function expectSignatures({ cold, hot }: Page, { id, did }: AvatarRow): Promise<void> {
  const publicKey = (await hot.publicKey(id))!
  // The signature covers the event without `sig`; the verifier then gets the same fields with
  // `sig` added.
  const event = { T: 'M', S: did, ts: 1 }
  const sig = await hot.signMetadata(id, event)
  expect(await envelopeSigner.verify({ ...event, sig }, publicKey)).toMatchObject({ valid: true })
  const proof = await cold.proveOwnership(id, did, publicKey)
  expect(await verifyDidOwnership(did, publicKey, proof)).toBe(true)
}

/**
 * The cold key goes first, so a wrong password rejects there and the hot signer is not asked to
 * adopt anything.
 */
async function unlock({ cold, hot }: Page, avatar: AvatarRow, password: string): Promise<void> {
  await cold.unlock(avatar.id, password)
  await hot.adoptVaultSalt(avatar.id, password)
}

async function expectNoReadableKey(db: ChatDatabase): Promise<void> {
  // Whole rows are serialized, so a private key left in any field is found, be it `privateKey` in
  // a key row or `vaultPrivateKey` in a pool.
  const rows = await Promise.all(
    [db.coldKeys, db.hotKeys, db.pools].map((table) => table.toArray()),
  )
  // The prefix of every P-256 PKCS #8 private key, in both base64 and base64url.
  expect(JSON.stringify(rows)).not.toContain('MIGHAgEAMBMGByqGSM49')
}

/**
 * Builds a pool as it exists in memory, with a readable `vaultPrivateKey`. Callers must pass it
 * through `sealPoolKey` before storing it, and can keep this object to compare with what they open
 * later.
 */
async function makeVaultPool(): Promise<PoolConfig> {
  const { publicKey, privateKey } = await generateVaultKeyPair()
  return {
    id: `vlt:${publicKey}`,
    slug: '__v0',
    name: 'Vault',
    serverUrl: '',
    poolKey: '',
    type: 'vault',
    vaultPublicKey: publicKey,
    vaultPrivateKey: privateKey,
    createdAt: new Date(),
  }
}

describe('without a user password', () => {
  it('stores keys sealed and unlocks them automatically after a reload', async () => {
    const db = makeDatabase()
    // The identity gets its own key store, which is then dropped. The page opened below starts
    // locked and has only the database to work from.
    const anna = await makeIdentity(db, 'anna', new KeyStore())
    await expectNoReadableKey(db)
    const page = openPage(db)
    expect(await page.cold.hasUserPassword(anna.id)).toBe(false)
    await expectSignatures(page, anna)
    // No `unlock` call was made, so signing itself must have opened the store.
    expect(page.store.isKeyStoreOpen).toBe(true)
  })

  it('seals legacy plaintext keys, including non-current ones', async () => {
    const db = makeDatabase()
    // This already stores one sealed hot key, which counts towards the total of three checked at
    // the end.
    const anna = await makeIdentity(db, 'anna', new KeyStore())
    const [current, earlier] = [
      await generateHotKeyPair(anna.id),
      await generateHotKeyPair(anna.id),
    ]
    // Writing straight to the table bypasses `putHotKey` and its sealing, which leaves the rows as
    // older data would have them.
    await db.hotKeys.bulkPut([current, earlier])
    // One plaintext key becomes the current one and the other stays unreferenced, so sealing only
    // the key in use would leave `earlier` readable.
    await db.avatars.update(anna.id, { currentHotKeyId: current.id })
    const page = openPage(db)
    expect(await page.hot.status(anna.id)).toBe('present')
    await expectSignatures(page, anna)
    await expectNoReadableKey(db)
    // One key from `makeIdentity` plus the two added here makes three: sealing must rewrite rows
    // in place, neither dropping nor duplicating them.
    expect(await db.hotKeys.where({ avatarId: anna.id }).count()).toBe(3)
  })
})

describe('changing the password', () => {
  /** Creates Anna, with an older hot key and a vault pool, and Vera, who has no password. */
  async function makeHousehold() {
    const db = makeDatabase()
    const page = openPage(db)
    const anna = await makeIdentity(db, 'anna', page.store)
    const vera = await makeIdentity(db, 'vera', page.store)
    // This key is stored, but the avatar row is not pointed at it, so it stands for a key that
    // signing does not touch.
    const earlier = await putHotKey(db, await generateHotKeyPair(anna.id), page.store)
    const pool = await makeVaultPool()
    // Only the sealed copy is stored. The `pool` returned below keeps the plaintext private key
    // for comparison.
    await db.pools.put(await sealPoolKey(pool, db, page.store))
    return { db, page, anna, vera, earlier, pool }
  }

  it("reseals all of the avatar's keys and leaves other avatars alone", async () => {
    const { db, page, anna, vera, earlier, pool } = await makeHousehold()
    // A failed attempt must change nothing: the next call still succeeds with the default password
    // as the old one.
    await expect(page.cold.changePassword(anna.id, 'wrong', 'tulip')).rejects.toThrow(
      WrongColdKeyPasswordError,
    )
    // An avatar without a user password is sealed with `DEFAULT_PASSWORD`, so that is what has to
    // be given as its old password.
    await page.cold.changePassword(anna.id, DEFAULT_PASSWORD, 'tulip')
    // The hot signer gets the same pair of passwords after the cold change. The page must still be
    // able to sign afterwards, without unlocking again.
    await page.hot.resealUnder(anna.id, DEFAULT_PASSWORD, 'tulip')
    await expectSignatures(page, anna)
    await expectNoReadableKey(db)

    const next = openPage(db)
    // Vera signs first on purpose: opening her keys on this page must not open Anna's, which the
    // next checks expect to be locked.
    await expectSignatures(next, vera)
    await expect(next.hot.signData(anna.id, 'text')).rejects.toThrow(HotKeyLockedError)
    await expect(next.cold.deriveVaultKeys(anna.id)).rejects.toThrow(ColdKeyLockedError)
    expect(await next.cold.isUnlocked(anna.id)).toBe(false)
    // The default password must stop working, otherwise Anna's keys would still open
    // automatically.
    await expect(unlock(next, anna, DEFAULT_PASSWORD)).rejects.toThrow(WrongColdKeyPasswordError)
    await unlock(next, anna, 'tulip')
    await expectSignatures(next, anna)
    await expectSignatures(next, vera)

    const storedPool = (await db.pools.get(pool.id))!
    // Opening the pool with the store that 'tulip' unlocked shows that its key was resealed too,
    // and still holds the same value.
    expect(await openPoolKey(storedPool, next.store)).toBe(pool.vaultPrivateKey)
    const storedEarlier = (await db.hotKeys.get(earlier.id))!
    // The older key is opened directly, because the signature checks do not show whether a
    // non-current key survived. `MIGH` is how the base64 of these private keys begins.
    expect(await next.store.openWithKeyStore(storedEarlier.sealed!)).toMatch(/^MIGH/)
  })

  it('keeps the old password working if any write fails', async () => {
    const { db, page, anna } = await makeHousehold()
    await page.cold.changePassword(anna.id, DEFAULT_PASSWORD, 'tulip')
    // Each round breaks the writes to one table. Whichever write fails, changes already made to
    // the other tables must be undone, or some keys would need 'rose' and others 'tulip'.
    for (const table of [db.coldKeys, db.hotKeys, db.pools]) {
      const fail = () => {
        throw new Error('The tab was closed')
      }
      // Dexie runs this hook before it changes an existing row, so throwing here makes the write
      // fail.
      table.hook('updating', fail)
      await expect(page.cold.changePassword(anna.id, 'tulip', 'rose')).rejects.toThrow()
      // Needs the same function that was registered. Without this, the hook would still fail in
      // later rounds and the later tables would not be tested on their own.
      table.hook('updating').unsubscribe(fail)
    }
    // A new page reads the rows afresh, so keys still open in the old page's memory cannot hide a
    // half-finished change.
    const next = openPage(db)
    await unlock(next, anna, 'tulip')
    await expectSignatures(next, anna)
  })

  it('also reseals other avatars that share the password', async () => {
    const { db, page, anna } = await makeHousehold()
    await page.cold.changePassword(anna.id, DEFAULT_PASSWORD, 'tulip')
    // Zoe is created while 'tulip' is the user password, so her keys are sealed with it although
    // only Anna's password was ever set explicitly.
    const zoe = await makeIdentity(db, 'zoe', page.store)
    await page.cold.changePassword(anna.id, 'tulip', DEFAULT_PASSWORD)
    // Zoe signs on a new page with no password given. Had only Anna's keys been resealed, hers
    // would still need 'tulip'.
    await expectSignatures(openPage(db), zoe)
  })

  it('seals new keys without the password that another tab has removed', async () => {
    const db = makeDatabase()
    const anna = await makeIdentity(db, 'anna', new KeyStore())
    // Two pages on one database act as two tabs: they share rows, but each has its own key store
    // in memory.
    const [page, tab] = [openPage(db), openPage(db)]
    await page.cold.changePassword(anna.id, DEFAULT_PASSWORD, 'secret')
    await tab.cold.unlock(anna.id, 'secret')
    // The other tab stays unlocked with 'secret', which from here on no longer matches the stored
    // keys.
    await page.cold.changePassword(anna.id, 'secret', DEFAULT_PASSWORD)
    const pool = await makeVaultPool()
    // Sealing has to go by the password state in the database, not by what this tab remembers.
    // Otherwise the pool would need 'secret', which the user has removed.
    const stored = await sealPoolKey(pool, db, tab.store)
    expect(await openPoolKey(stored, openPage(db).store)).toBe(pool.vaultPrivateKey)
  })
})

it("seals a new hot key with its own avatar's password", async () => {
  const db = makeDatabase()
  const page = openPage(db)
  const anna = await makeIdentity(db, 'anna', page.store)
  const vera = await makeIdentity(db, 'vera', page.store)
  await page.cold.changePassword(anna.id, DEFAULT_PASSWORD, 'tulip')

  // The store is open with Anna's 'tulip', but Vera has no password. Sealing her key with 'tulip'
  // would lock her out after a reload until Anna's password was entered.
  const ofVera = await putHotKey(db, await generateHotKeyPair(vera.id), page.store)
  expect(ofVera.sealed?.byDefaultPassword).toBe(true)
  const locked = openPage(db).store
  // A locked store cannot seal for Anna. It must reject rather than fall back to the default
  // password, which would leave her new key open without 'tulip'.
  await expect(putHotKey(db, await generateHotKeyPair(anna.id), locked)).rejects.toThrow(
    'Хранилище ключей',
  )
})

describe('decrypting per-recipient content', () => {
  // Builds an item the way a sender does: a fresh AES key encrypts the text, and that key is then
  // wrapped for one reader's hot public key, together with the DID and message id.
  async function makeContent(did: string, publicKey: string, messageId: string, text: string) {
    const { subtle } = getCrypto()
    const usages: KeyUsage[] = ['encrypt', 'decrypt']
    const key = await subtle.generateKey({ name: 'AES-GCM', length: 256 }, true, usages)
    const { ciphertext, iv } = await new EncryptionManager().encryptSymmetric(text, key)
    const reader = await importPublicKeyForECDH(publicKey)
    return {
      messageId,
      entry: await wrapMessageKey(key, did, reader, messageId),
      contentPayload: Buffer.concat([iv, ciphertext]).toString('base64'),
    }
  }

  it('decrypts with current and earlier hot keys, keeping the item order', async () => {
    const db = makeDatabase()
    const page = openPage(db)
    const anna = await makeIdentity(db, 'anna', page.store)
    // Read before the current key changes, so `first` ends up as the earlier key.
    const first = (await page.hot.publicKey(anna.id))!
    const second = await putHotKey(db, await generateHotKeyPair(anna.id), page.store)
    await db.avatars.update(anna.id, { currentHotKeyId: second.id })

    // The cases are an earlier key, another person's DID, the current key and a broken payload.
    // The second is wrapped to Anna's own public key, so holding the private key must not be
    // enough. 'AAAA' decodes to three bytes, fewer than an AES-GCM tag alone takes.
    const items = [
      await makeContent(anna.did, first, 'm1', 'old'),
      await makeContent('did:kiv:avatar-other', first, 'm2', 'not hers'),
      await makeContent(anna.did, second.publicKey, 'm3', 'new'),
      { ...(await makeContent(anna.did, first, 'm4', 'damaged')), contentPayload: 'AAAA' },
    ]
    // Content for somebody else gives null, while damaged content gives an error object in its own
    // slot. Neither makes the call reject, so the other items still arrive, each at its original
    // index.
    const expected = ['old', null, 'new', expect.objectContaining({ name: 'DamagedContentError' })]
    expect(await page.hot.openContent(anna.id, anna.did, items)).toEqual(expected)
    // A repeated call must give the same answers now that the page has already used these keys.
    expect(await page.hot.openContent(anna.id, anna.did, items)).toEqual(expected)
  })

  it('throws while the key is locked instead of reporting content as unreadable', async () => {
    const db = makeDatabase()
    const page = openPage(db)
    const anna = await makeIdentity(db, 'anna', page.store)
    const item = await makeContent(anna.did, (await page.hot.publicKey(anna.id))!, 'm1', 'text')
    await page.cold.changePassword(anna.id, DEFAULT_PASSWORD, 'tulip')
    // A new page has not been given 'tulip', so Anna's hot key is locked here.
    const { hot } = openPage(db)
    // A null would tell the caller that the content is not for Anna, although entering the
    // password would make it readable.
    await expect(hot.openContent(anna.id, anna.did, [item])).rejects.toThrow(HotKeyLockedError)
    // An empty list needs no key, so it succeeds even while locked.
    expect(await hot.openContent(anna.id, anna.did, [])).toEqual([])
  })
})

it('opens a box for any of the hot keys, and none for somebody else', async () => {
  const db = makeDatabase()
  const { hot, store } = openPage(db)
  const anna = await makeIdentity(db, 'anna', store)
  const first = (await hot.publicKey(anna.id))!
  const second = await putHotKey(db, await generateHotKeyPair(anna.id), store)
  await db.avatars.update(anna.id, { currentHotKeyId: second.id })
  // Encrypts to a given public key and packs the result as JSON with the field names `epk`, `iv`
  // and `enc`, which `decryptECIES` reads.
  const box = async (publicKey: string) => {
    const sealed = await encryptWithECDH('snapshot', await importPublicKeyForECDH(publicKey))
    return JSON.stringify({ epk: sealed.ephemeralPublicKey, iv: sealed.iv, enc: sealed.encrypted })
  }
  // `first` is no longer current at this point, so decryption has to try the earlier keys as well.
  // The box does not name its recipient key.
  for (const publicKey of [first, second.publicKey])
    expect(await hot.decryptECIES(anna.id, await box(publicKey))).toBe('snapshot')
  // This key pair is never stored, so none of Anna's keys fits and the call must reject instead of
  // returning a value.
  const { publicKey: foreign } = await generateHotKeyPair('boris')
  await expect(hot.decryptECIES(anna.id, await box(foreign))).rejects.toThrow()
})

it('refuses to sign for a DID that is not derived from the cold key', async () => {
  const db = makeDatabase()
  const { cold, store } = openPage(db)
  const anna = await makeIdentity(db, 'anna', store)
  const claimed = 'did:kiv:avatar-other'
  // The promise is kept so that the error class and its fields can both be checked on the same
  // rejection.
  const refused = cold.proveOwnership(anna.id, claimed, 'key')
  await expect(refused).rejects.toThrow(ColdKeyDidMismatchError)
  await expect(refused).rejects.toMatchObject({ claimedDid: claimed, derivedDid: anna.did })
  // The list of hot keys is empty, yet the call still rejects: the DID check does not depend on
  // there being anything to prove.
  await expect(cold.proveHotKeys(anna.id, claimed, [])).rejects.toThrow(ColdKeyDidMismatchError)
})

it("exports every avatar's key for backup with the one user password", async () => {
  const db = makeDatabase()
  const page = openPage(db)
  const anna = await makeIdentity(db, 'anna', page.store)
  const vera = await makeIdentity(db, 'vera', page.store)
  const usages: KeyUsage[] = ['encrypt', 'decrypt']
  const kind = { name: 'AES-GCM', length: 256 }
  const fileKey = await getCrypto().subtle.generateKey(kind, false, usages)
  // Each backup runs on a newly opened page, so the password passed in has to be enough by itself,
  // without an earlier unlock.
  const backup = ({ id }: AvatarRow, password: string) =>
    openPage(db).hot.sealPrivateKeyWith(id, fileKey, password)
  // No user password is set yet. A password that does not match is rejected, even though the key
  // would open automatically.
  await expect(backup(vera, 'tulip')).rejects.toThrow(WrongColdKeyPasswordError)

  await page.cold.changePassword(anna.id, DEFAULT_PASSWORD, 'tulip')
  await expect(backup(anna, 'rose')).rejects.toThrow(WrongColdKeyPasswordError)
  // Vera's keys were not changed along with Anna's, but her backup is now held to the one user
  // password too: 'rose' fails and 'tulip' works for both.
  await expect(backup(vera, 'rose')).rejects.toThrow(WrongColdKeyPasswordError)
  for (const avatar of [anna, vera]) {
    const box = Buffer.from(await backup(avatar, 'tulip'), 'base64')
    // The box is a 12-byte IV followed by the ciphertext. Both parts are copied out of the Buffer
    // into plain arrays.
    const [iv, ciphertext] = [new Uint8Array(box.subarray(0, 12)), new Uint8Array(box.subarray(12))]
    expect(await new EncryptionManager().decryptWithKey(ciphertext, iv, fileKey)).toMatch(/^MIGH/)
  }
})

describe('wiping the local keys', () => {
  it('removes the private keys but keeps the vault pool usable', async () => {
    const db = makeDatabase()
    const page = openPage(db)
    const anna = await makeIdentity(db, 'anna', page.store)
    const pool = await makeVaultPool()
    await db.pools.put(await sealPoolKey(pool, db, page.store))
    // The pool was stored before this change, so it is now resealed under 'tulip' and would not
    // open on a new page without it.
    await page.cold.changePassword(anna.id, DEFAULT_PASSWORD, 'tulip')
    // After wiping, the pool has to open without a password. Getting there takes an unlocked
    // store, so a locked page is refused.
    await expect(openPage(db).cold.wipeLocalMaterial(anna.id)).rejects.toThrow(ColdKeyLockedError)

    await page.cold.wipeLocalMaterial(anna.id)
    await page.hot.wipeLocalMaterial(anna.id)
    expect(page.store.isKeyStoreOpen).toBe(false)
    // The cold key counts as held elsewhere, while the hot key is simply gone.
    expect([await page.cold.status(anna.id), await page.hot.status(anna.id)]).toEqual([
      'external',
      'absent',
    ])
    // The error is "unavailable" and not "locked", because no password can bring the key back on
    // this device.
    await expect(page.cold.deriveVaultKeys(anna.id)).rejects.toThrow(ColdKeyUnavailableError)
    const stored = (await db.pools.get(pool.id))!
    // A brand-new store with no password opens the pool, so wiping must have freed it from
    // 'tulip'.
    expect(await openPoolKey(stored, new KeyStore())).toBe(pool.vaultPrivateKey)
  })
})

it('resealRow retries on a row changed by another tab instead of overwriting it', async () => {
  const db = makeDatabase()
  const { store } = openPage(db)
  const anna = await makeIdentity(db, 'anna', store)
  // This copy goes stale during the test, which is the situation `resealRow` has to notice.
  const row = (await db.hotKeys.get(anna.currentHotKeyId))!
  const ofOtherTab = await store.sealWithKeyStore('other')
  const seen: unknown[] = []
  // The callback gets the row as last read and returns its new sealed record, or undefined to
  // leave the row as it is.
  const stored = await resealRow(db, db.hotKeys, row, async ({ sealed }) => {
    seen.push(sealed)
    // Changes the row after it was read but before 'mine' can be written, and only on the first
    // pass, so the second attempt meets no further conflict.
    if (seen.length === 1) await db.hotKeys.update(row.id, { sealed: ofOtherTab })
    return seen.length === 1 ? store.sealWithKeyStore('mine') : undefined
  })
  // Two calls are expected: one with the original record, then one with the record that the other
  // tab wrote.
  expect(seen).toEqual([row.sealed, ofOtherTab])
  // The second pass returned undefined, so the other tab's record stays and 'mine' is dropped.
  expect(stored?.sealed).toEqual(ofOtherTab)
})
