import { Listeners } from '@/base/listeners'
import { base64ToUint8Array, uint8ArrayToBase64 } from '@/protocol/encoding'
import type { SealedKeyRecord } from '../rows'
import {
  DEFAULT_PASSWORD,
  deriveSealKey,
  KDF_ITERATIONS,
  randomSalt,
  sealKeyForRecord,
  sealPrivateKey,
  unsealPrivateKey,
  VaultLockedError,
} from './sealing'

/**
 * A record's key derivation parameters. Records that share them are decrypted with the same key.
 */
type Lock = Pick<SealedKeyRecord, 'kdf' | 'byDefaultPassword'>

export interface SealKey extends Lock {
  key: CryptoKey
}

const nameOf = ({ kdf, byDefaultPassword }: Lock) =>
  [kdf.salt, kdf.iterations, byDefaultPassword].join()

const STORE = 'Хранилище ключей'
const OTHER_LOCK = 'Ключ запечатан под другой солью и не режимом «без пароля»: хранилище'

/**
 * Caches the password-derived keys that decrypt sealed private keys, so that each is derived once
 * per page. Records sealed with the default password unlock automatically; others need `unlockKeyStore`.
 */
export class KeyStore {
  /** Avatars whose older rows have already been checked for plaintext private keys. */
  readonly sealedOnceAvatars = new Set<string>()

  /** The key that new records are sealed with. */
  #current: SealKey | undefined
  #held = new Map<string, Promise<CryptoKey>>()
  #unlocking: Promise<void> | undefined
  readonly #listeners = new Listeners('[KeyStore] A listener failed:')

  get isKeyStoreOpen(): boolean {
    return this.#current !== undefined
  }

  get keyStoreSalt(): string | undefined {
    return this.#current?.kdf.salt
  }

  /** Whether a record can be decrypted without prompting for a password. */
  canOpen(record: SealedKeyRecord): boolean {
    return record.byDefaultPassword || this.#held.has(nameOf(record))
  }

  /** Unlocks the store. If a record is given, the password is verified against it. */
  async unlockKeyStore(password: string, record?: SealedKeyRecord): Promise<void> {
    while (this.#unlocking) await this.#unlocking.catch(() => {})
    if (this.isKeyStoreOpen && (!record || this.canOpen(record))) return

    this.#unlocking = this.#unlock(password, record).finally(() => (this.#unlocking = undefined))
    return this.#unlocking
  }

  async #unlock(password: string, record?: SealedKeyRecord): Promise<void> {
    const held = this.#held
    const key = record ? await deriveVerifiedSealKey(password, record) : await newSealKey(password)
    const lockedMeanwhile = held !== this.#held
    if (lockedMeanwhile) throw new VaultLockedError(STORE)
    this.take(key)
  }

  /**
   * Unlocks the store with the default password if it is locked. Throws if `anchor` needs a user
   * password.
   */
  async ensureKeyStoreOpen(anchor?: SealedKeyRecord): Promise<void> {
    // Another tab may have removed the password. Nobody would be asked for it again, so a key that is
    // sealed with it now could not be opened after a reload.
    if (anchor?.byDefaultPassword && this.#current?.byDefaultPassword === false)
      this.take(await deriveVerifiedSealKey(DEFAULT_PASSWORD, anchor))
    if (this.isKeyStoreOpen) return
    if (anchor && !anchor.byDefaultPassword) throw new VaultLockedError(STORE)
    await this.unlockKeyStore(DEFAULT_PASSWORD, anchor)
  }

  lockKeyStore(): void {
    this.#current = undefined
    this.#held = new Map()
  }

  /** Unlocks the store with this key and uses it for new records. */
  take(key: SealKey): void {
    this.#current = key
    if (this.#held.has(nameOf(key))) return
    this.#held.set(nameOf(key), Promise.resolve(key.key))
    // Deferred, so that a listener that throws cannot fail the unlock.
    queueMicrotask(() => this.#listeners.emit())
  }

  /**
   * Calls the listener whenever the store gains a key and can decrypt more records. Returns a stop
   * function.
   */
  onOpened(listener: () => void): () => void {
    return this.#listeners.add(listener)
  }

  /** Call this when keys that are held elsewhere become usable. Informs the `onOpened` listeners. */
  noteKeysUsable(): void {
    this.#listeners.emit()
  }

  async sealWithKeyStore(privateKey: string): Promise<SealedKeyRecord> {
    if (!this.#current) throw new VaultLockedError(STORE)
    return sealWith(this.#current, privateKey)
  }

  /** Seals a private key with the same password and salt as the given record. */
  async sealWithSameKey(record: SealedKeyRecord, privateKey: string): Promise<SealedKeyRecord> {
    return sealWith({ ...record, key: await this.#keyOf(record) }, privateKey)
  }

  async openWithKeyStore(record: SealedKeyRecord): Promise<string> {
    return unsealPrivateKey(record, await this.#keyOf(record))
  }

  async #keyOf(record: SealedKeyRecord): Promise<CryptoKey> {
    if (!this.isKeyStoreOpen && !record.byDefaultPassword) throw new VaultLockedError(STORE)
    if (!this.isKeyStoreOpen) await this.unlockKeyStore(DEFAULT_PASSWORD, record)

    const held = this.#held.get(nameOf(record))
    if (held) return held
    if (!record.byDefaultPassword) throw new VaultLockedError(OTHER_LOCK)

    const derived = sealKeyForRecord(DEFAULT_PASSWORD, record)
    this.#held.set(nameOf(record), derived)
    return derived
  }

  /**
   * Seals a private key with a password, reusing the store's salt if it is the store's password.
   */
  async resealUnderStoreSalt(privateKey: string, password: string): Promise<SealedKeyRecord> {
    const current = this.#current
    if (!current) return sealWith(await newSealKey(password), privateKey)

    const key = await sealKeyForRecord(password, current)
    const byDefaultPassword = password === DEFAULT_PASSWORD
    const record = await sealWith({ kdf: current.kdf, byDefaultPassword, key }, privateKey)
    // Keep the store's salt only if the store's key opens the record. The salt selects the key, so
    // a record sealed with another password under this salt could never be decrypted.
    const opens = await unsealPrivateKey(record, current.key).catch(() => undefined)
    return opens === undefined ? sealWith(await newSealKey(password), privateKey) : record
  }
}

export async function newSealKey(password: string): Promise<SealKey> {
  const salt = randomSalt()
  return {
    key: await deriveSealKey(password, salt),
    kdf: {
      name: 'PBKDF2',
      hash: 'SHA-256',
      iterations: KDF_ITERATIONS,
      salt: uint8ArrayToBase64(salt),
    },
    byDefaultPassword: password === DEFAULT_PASSWORD,
  }
}

/** Derives a record's key from a password. Throws if the password is wrong. */
export async function deriveVerifiedSealKey(
  password: string,
  record: SealedKeyRecord,
): Promise<SealKey> {
  const key = await sealKeyForRecord(password, record)
  await unsealPrivateKey(record, key)
  return { kdf: record.kdf, byDefaultPassword: record.byDefaultPassword, key }
}

export const sealWith = (
  { key, kdf, byDefaultPassword }: SealKey,
  privateKey: string,
): Promise<SealedKeyRecord> =>
  sealPrivateKey(privateKey, key, base64ToUint8Array(kdf.salt), byDefaultPassword, kdf.iterations)

const pageKeyStore = new KeyStore()

/** Returns the page-wide instance. */
export const getKeyStore = (): KeyStore => pageKeyStore
