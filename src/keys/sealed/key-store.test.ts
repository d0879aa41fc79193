/*
 * Runs the key store against records sealed on the spot, each under its own random salt. A record
 * is opened by the key held for its salt, iteration count and default-password flag, so most cases
 * turn on which keys the store holds and which one it seals new records with. The later cases
 * start unlocks that overlap with each other or with a lock, and depend on the order of the calls.
 */
import { describe, expect, it, vi } from 'vitest'
import { getCrypto } from '@/protocol/encoding'
import { KeyStore, newSealKey, sealWith } from './key-store'
import { DEFAULT_PASSWORD, VaultLockedError, WrongColdKeyPasswordError } from './sealing'

const recordUnder = async (password: string, text = 'key') =>
  sealWith(await newSealKey(password), text)

describe('a locked key store', () => {
  it('unlocks automatically for records sealed with the default password', async () => {
    const store = new KeyStore()
    // Both records have the same password but different salts, so each needs its own derivation.
    // The first opens the store and its key becomes the current one. The second key is only held
    // beside it, which is why the record sealed last carries the first salt.
    const [one, other] = [await recordUnder(DEFAULT_PASSWORD), await recordUnder(DEFAULT_PASSWORD)]
    expect(await store.openWithKeyStore(one)).toBe('key')
    expect(store.keyStoreSalt).toBe(one.kdf.salt)
    expect(await store.openWithKeyStore(other)).toBe('key')
    expect(await store.sealWithKeyStore('new')).toMatchObject({
      kdf: one.kdf,
      byDefaultPassword: true,
    })
  })

  it('requires the correct user password, and notifies listeners when it unlocks', async () => {
    const store = new KeyStore()
    const opened = vi.fn()
    const stop = store.onOpened(opened)
    const record = await recordUnder('tulip')
    await expect(store.openWithKeyStore(record)).rejects.toThrow(VaultLockedError)
    await expect(store.ensureKeyStoreOpen(record)).rejects.toThrow(
      'Хранилище ключей заперт паролем',
    )
    await expect(store.unlockKeyStore('', record)).rejects.toThrow(WrongColdKeyPasswordError)
    // Verification fails before `take` is reached, so a wrong password neither sets a key nor
    // notifies anyone.
    expect([store.isKeyStoreOpen, opened.mock.calls.length]).toEqual([false, 0])

    await store.unlockKeyStore('tulip', record)
    expect(await store.openWithKeyStore(record)).toBe('key')
    expect(await store.sealWithKeyStore('new')).toMatchObject({
      kdf: record.kdf,
      byDefaultPassword: false,
    })
    expect(opened).toHaveBeenCalledOnce()

    stop()
    store.lockKeyStore()
    // Locking drops the held keys, so this unlock adds one again and would bring the count to 2 if
    // the listener were still registered.
    await store.unlockKeyStore('tulip', record)
    expect(opened).toHaveBeenCalledOnce()
  })
})

it('opens records sealed with different passwords at the same time', async () => {
  const store = new KeyStore()
  // Each record's text is its own password, so the final comparison shows that every record was
  // opened with the right key.
  const [free, anna, boris] = await Promise.all(
    [DEFAULT_PASSWORD, 'anna', 'boris'].map((password) => recordUnder(password, password)),
  )
  await store.openWithKeyStore(free!)
  // The store is already open here, so the error is about the other salt and not about a locked
  // store.
  await expect(store.openWithKeyStore(anna!)).rejects.toThrow('под другой солью')
  await store.unlockKeyStore('anna', anna)
  await store.unlockKeyStore('boris', boris)
  expect(
    await Promise.all([free!, anna!, boris!].map((record) => store.openWithKeyStore(record))),
  ).toEqual([DEFAULT_PASSWORD, 'anna', 'boris'])
})

describe('while a key derivation is in flight', () => {
  it('shares the derivation between concurrent unlocks', async () => {
    const record = await recordUnder('tulip')
    // Spy only after the record is sealed, because sealing it derives a key too.
    const derive = vi.spyOn(getCrypto().subtle, 'deriveKey')
    const store = new KeyStore()
    // The second call waits for the first, then finds the record openable and returns. Its
    // password 'other' is never tried, so it resolves as well.
    await Promise.all([
      store.unlockKeyStore('tulip', record),
      store.unlockKeyStore('other', record),
    ])
    expect(derive).toHaveBeenCalledOnce()
    expect(derive.mock.lastCall?.[0]).toMatchObject({ hash: 'SHA-256', iterations: 600_000 })
  })

  it('lets a queued unlock try its own password after a wrong one fails', async () => {
    const record = await recordUnder('tulip')
    const store = new KeyStore()
    // The expectation is attached at once, so that the rejection is already handled while the next
    // unlock is awaited.
    const wrong = expect(store.unlockKeyStore('rose', record)).rejects.toThrow(
      WrongColdKeyPasswordError,
    )
    await store.unlockKeyStore('tulip', record)
    await wrong
    expect(store.isKeyStoreOpen).toBe(true)
  })

  it('stays locked if lock() is called before the derivation finishes', async () => {
    const store = new KeyStore()
    // The unlock notes the map of held keys before its first await. `lockKeyStore` replaces that
    // map, and the mismatch makes the finished derivation throw instead of opening the store.
    const unlocking = expect(store.unlockKeyStore('tulip')).rejects.toThrow(VaultLockedError)
    store.lockKeyStore()
    await unlocking
    expect(store.isKeyStoreOpen).toBe(false)
  })
})

it("resealUnderStoreSalt uses the store's salt only with the store's password", async () => {
  const store = new KeyStore()
  await store.unlockKeyStore('tulip')
  const own = await store.resealUnderStoreSalt('key', 'tulip')
  // A key derived from 'rose' with the store's salt yields a record that the store's key cannot
  // open, so it is sealed again under a new salt.
  const foreign = await store.resealUnderStoreSalt('key', 'rose')
  expect([own, foreign].map(({ kdf }) => kdf.salt === store.keyStoreSalt)).toEqual([true, false])
  expect(await store.openWithKeyStore(own)).toBe('key')
})
