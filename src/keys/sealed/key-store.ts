import { base64ToUint8Array, uint8ArrayToBase64 } from '@/protocol/encoding'
import type { SealedKeyRecord } from '../ports'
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

/** What a record was sealed under. Records with the same lock open with the same key. */
type Lock = Pick<SealedKeyRecord, 'kdf' | 'byDefaultPassword'>

export interface SealKey extends Lock {
  key: CryptoKey
}

const nameOf = ({ kdf, byDefaultPassword }: Lock) =>
  [kdf.salt, kdf.iterations, byDefaultPassword].join()

const STORE = 'Хранилище ключей'
const OTHER_LOCK = 'Ключ запечатан под другой солью и не режимом «без пароля»: хранилище'

/**
 * Keeps the keys that open sealed records, so that a page pays for their derivation once.
 * Records under the default password open by themselves, all others after `unlock`.
 */
export class KeyStore {
  /** Identities whose older rows were looked through for private keys in the clear. */
  readonly sealedOnceAvatars = new Set<string>()

  /** What new records are sealed with. */
  #current: SealKey | undefined
  #held = new Map<string, Promise<CryptoKey>>()
  #unlocking: Promise<void> | undefined
  readonly #listeners = new Set<() => void>()

  get isOpen(): boolean {
    return this.#current !== undefined
  }

  get salt(): string | undefined {
    return this.#current?.kdf.salt
  }

  /** Whether a record opens without a password being asked for. */
  canOpen(record: SealedKeyRecord): boolean {
    return record.byDefaultPassword || this.#held.has(nameOf(record))
  }

  /** Opens the store, and proves the password when a record is given. */
  async unlock(password: string, record?: SealedKeyRecord): Promise<void> {
    while (this.#unlocking) await this.#unlocking.catch(() => {})
    if (this.isOpen && (!record || this.canOpen(record))) return

    this.#unlocking = this.#unlock(password, record).finally(() => (this.#unlocking = undefined))
    return this.#unlocking
  }

  async #unlock(password: string, record?: SealedKeyRecord): Promise<void> {
    const held = this.#held
    const key = record ? await provenKey(password, record) : await newSealKey(password)
    const lockedMeanwhile = held !== this.#held
    if (lockedMeanwhile) throw new VaultLockedError(STORE)
    this.take(key)
  }

  /** Opens the store for sealing, unless keys rest here under a password of the user. */
  async ensureOpen(anchor?: SealedKeyRecord): Promise<void> {
    if (this.isOpen) return
    if (anchor && !anchor.byDefaultPassword) throw new VaultLockedError(STORE)
    await this.unlock(DEFAULT_PASSWORD, anchor)
  }

  lock(): void {
    this.#current = undefined
    this.#held = new Map()
  }

  /** Opens the store with this key, and seals with it from now on. */
  take(key: SealKey): void {
    this.#current = key
    if (this.#held.has(nameOf(key))) return
    this.#held.set(nameOf(key), Promise.resolve(key.key))
    // A listener that fails must not make the unlock fail.
    for (const listener of this.#listeners) queueMicrotask(listener)
  }

  /** Tells whenever the store has taken a key, and so opens more than before. */
  onOpened(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  async seal(privateKey: string): Promise<SealedKeyRecord> {
    if (!this.#current) throw new VaultLockedError(STORE)
    return sealWith(this.#current, privateKey)
  }

  /** Seals a key so that it opens whenever the given record does. */
  async sealBeside(record: SealedKeyRecord, privateKey: string): Promise<SealedKeyRecord> {
    return sealWith({ ...record, key: await this.#keyOf(record) }, privateKey)
  }

  async open(record: SealedKeyRecord): Promise<string> {
    return unsealPrivateKey(record, await this.#keyOf(record))
  }

  async #keyOf(record: SealedKeyRecord): Promise<CryptoKey> {
    if (!this.isOpen && !record.byDefaultPassword) throw new VaultLockedError(STORE)
    if (!this.isOpen) await this.unlock(DEFAULT_PASSWORD, record)

    const held = this.#held.get(nameOf(record))
    if (held) return held
    if (!record.byDefaultPassword) throw new VaultLockedError(OTHER_LOCK)

    const derived = sealKeyForRecord(DEFAULT_PASSWORD, record)
    this.#held.set(nameOf(record), derived)
    return derived
  }

  /** Seals under a password, with the store's salt when that password is the store's own. */
  async resealUnderStoreSalt(privateKey: string, password: string): Promise<SealedKeyRecord> {
    const current = this.#current
    if (!current) return sealWith(await newSealKey(password), privateKey)

    const key = await sealKeyForRecord(password, current)
    const byDefaultPassword = password === DEFAULT_PASSWORD
    const record = await sealWith({ kdf: current.kdf, byDefaultPassword, key }, privateKey)
    // Another password under the same salt would pass for the store's own, and never open.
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

/** Proves a password on a record that it must open. */
export async function provenKey(password: string, record: SealedKeyRecord): Promise<SealKey> {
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

/** The page's own. */
export const getKeyStore = (): KeyStore => pageKeyStore
