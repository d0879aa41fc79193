/*
 * Performs cold key operations on rows of the local key database. A lookup goes from the avatar to
 * its `coldKeyId` and then to the key row. Operations that use the private key go on to seal a row
 * still held in plaintext, check that the key store can open the record, and hand the decrypted
 * key to a callback, so callers receive only the callback's result. The store must therefore be
 * unlocked before proofs or derivations are requested. Backup and password change work from the
 * sealed record and the given passwords instead.
 */
import { proveDidOwnership } from '@/protocol/crypto/did'
import type { Bytes } from '@/protocol/encoding'
import { proveHotKeys } from '@/protocol/events/genesis'
import type { DidOwnershipProof, KeyProof } from '@/protocol/types'
import { deriveVaultKeyPair, type VaultKeyPair } from '@/protocol/crypto/vault-keys'
import {
  type ColdKeyAccess,
  ColdKeyDidMismatchError,
  type ColdKeyLock,
  ColdKeyLockedError,
  ColdKeyUnavailableError,
} from './key-access'
import { generateDID, deriveKeyWithPeer } from '../crypto/did-crypto'
import { getKeyStore, type KeyStore, newSealKey, sealWith } from '../sealed/key-store'
import { changePassword } from '../sealed/password-change'
import { keyPorts } from '../ports'
import type { ColdKeyRow, KeyDatabase, SealedKeyRecord } from '../rows'
import { sealForBackup, sealPlainRow } from '../sealed/sealed-keys'
import { DEFAULT_PASSWORD } from '../sealed/sealing'

type SealedColdKey = ColdKeyRow & { sealed: SealedKeyRecord }

/** Cold key access for keys stored on this device. */
export class LocalColdKey implements ColdKeyAccess, ColdKeyLock {
  readonly source = 'local'

  constructor(
    private readonly database: () => KeyDatabase,
    private readonly store: KeyStore,
  ) {}

  async status(avatarId: string): Promise<'present' | 'external' | 'absent'> {
    const row = await this.#row(avatarId)
    if (!row) return 'absent'
    if (row.source !== 'local') return 'external'
    // A locked key still counts as present, because the store is not consulted. A local row with
    // neither form of the key counts as absent.
    return row.sealed || row.privateKey ? 'present' : 'absent'
  }

  async publicKey(avatarId: string): Promise<string | null> {
    return (await this.#row(avatarId))?.publicKey ?? null
  }

  proveOwnership(avatarId: string, did: string, hotPublicKey: string): Promise<DidOwnershipProof> {
    return this.#withKeyOf(avatarId, did, (privateKey, publicKey) =>
      proveDidOwnership(did, hotPublicKey, privateKey, publicKey),
    )
  }

  proveHotKeys(avatarId: string, did: string, hotPublicKeys: string[]): Promise<KeyProof[]> {
    return this.#withKeyOf(avatarId, did, (privateKey, publicKey) =>
      proveHotKeys(did, hotPublicKeys, privateKey, publicKey),
    )
  }

  deriveVaultKeys(avatarId: string): Promise<VaultKeyPair> {
    return this.#withKey(avatarId, deriveVaultKeyPair)
  }

  deriveSharedSecret(avatarId: string, peerPublicKey: Bytes): Promise<CryptoKey> {
    return this.#withKey(avatarId, (key) => deriveKeyWithPeer(key, peerPublicKey, 'raw'))
  }

  async sealPrivateKeyWith(
    avatarId: string,
    fileKey: CryptoKey,
    password: string,
  ): Promise<string> {
    // No `canOpen` check is needed here, since `sealForBackup` receives the password along with
    // the sealed record.
    const { sealed } = await this.#usableRow(avatarId)
    return sealForBackup(this.database(), sealed, fileKey, password)
  }

  async isUnlocked(avatarId?: string): Promise<boolean> {
    const sealed = avatarId ? (await this.#row(avatarId))?.sealed : undefined
    // An avatar with no sealed record adds no condition, so the answer then depends on the store
    // alone.
    return this.store.isKeyStoreOpen && (!sealed || this.store.canOpen(sealed))
  }

  async hasUserPassword(avatarId: string): Promise<boolean> {
    // The strict comparison makes a missing row or an unsealed key answer false, as `undefined` is
    // not `false`.
    return (await this.#row(avatarId))?.sealed?.byDefaultPassword === false
  }

  async unlock(avatarId: string, password: string): Promise<void> {
    await this.store.unlockKeyStore(password, (await this.#row(avatarId))?.sealed)
  }

  async lock(): Promise<void> {
    this.store.lockKeyStore()
  }

  async changePassword(avatarId: string, from: string, to: string): Promise<void> {
    const row = await this.#presentRow(avatarId)
    // A plaintext key is sealed first, so that there is a record to change. A row that still has
    // none is reported as absent, whatever its source.
    const sealed = (await this.#sealed(row))?.sealed
    if (!sealed) throw new ColdKeyUnavailableError('absent', avatarId, 'Нечего перепечатывать')
    const db = this.database()
    await changePassword(db, this.store, { avatarId, coldKeyId: row.id, record: sealed, from, to })
  }

  async wipeLocalMaterial(avatarId: string): Promise<void> {
    // Both forms of the key are dropped here because `put` below replaces the whole row. The
    // public key stays, so `publicKey` still answers and `status` turns to "external".
    const { privateKey: _, sealed: __, ...row } = await this.#presentRow(avatarId)
    const db = this.database()
    // Resealing runs before the transaction: IndexedDB commits a transaction left idle while other
    // promises, such as encryption, are pending. It also means that a locked pool key stops the
    // wipe before anything is written.
    const pools = await this.#poolsWithoutPassword(avatarId)
    // The pool updates and the wipe succeed or fail together. Wiping alone would leave pool keys
    // sealed with a password the user is no longer asked for.
    await db.transaction('rw', db.coldKeys, db.pools, async () => {
      for (const { id, sealed } of pools) await db.pools.update(id, { sealed })
      await db.coldKeys.put({ ...row, source: 'external' })
    })
    // The lock comes last because resealing the pools needs the open store.
    this.store.lockKeyStore()
  }

  /**
   * Reseals vault pool keys with the default password. Once the cold key is wiped the user is never
   * asked for theirs, so these keys would be lost.
   */
  async #poolsWithoutPassword(avatarId: string) {
    // Pools of the whole database are considered, not just those of this avatar. Unsealed pools
    // and those already under the default password are left out.
    const pools = (await this.database().pools.toArray()).flatMap(({ id, sealed }) =>
      sealed && !sealed.byDefaultPassword ? { id, sealed } : [],
    )
    if (!pools.length) return []
    // One record that cannot be opened rejects the whole set: with three pools and one locked,
    // none is resealed. If no pool needs resealing, the return above lets the wipe go ahead even
    // with a locked store.
    if (!pools.every(({ sealed }) => this.store.canOpen(sealed)))
      throw new ColdKeyLockedError(avatarId)
    const key = await newSealKey(DEFAULT_PASSWORD)
    return Promise.all(
      pools.map(async ({ id, sealed }) => ({
        id,
        sealed: await sealWith(key, await this.store.openWithKeyStore(sealed)),
      })),
    )
  }

  /** Like `#withKey`, but throws unless `did` is derived from the cold key. */
  #withKeyOf<Result>(
    avatarId: string,
    did: string,
    use: (privateKey: string, publicKey: string) => Promise<Result>,
  ): Promise<Result> {
    return this.#withKey(avatarId, async (privateKey, publicKey) => {
      // The DID is recomputed from the stored public key before `use` runs, so no proof is signed
      // for a DID that belongs to another key.
      const derived = await generateDID(publicKey)
      if (derived !== did) throw new ColdKeyDidMismatchError(avatarId, did, derived)
      return use(privateKey, publicKey)
    })
  }

  async #withKey<Result>(
    avatarId: string,
    use: (privateKey: string, publicKey: string) => Promise<Result>,
  ): Promise<Result> {
    const { sealed, publicKey } = await this.#usableRow(avatarId)
    // Checking first gives callers an error with the code `keys-locked`, which they can tell apart
    // from a failed decryption.
    if (!this.store.canOpen(sealed)) throw new ColdKeyLockedError(avatarId)
    return use(await this.store.openWithKeyStore(sealed), publicKey)
  }

  /**
   * Returns a row that is certain to have a sealed record, or throws. The source is checked before
   * the material, so a key held elsewhere is reported as "external" and not as "absent".
   */
  async #usableRow(avatarId: string): Promise<SealedColdKey> {
    const row = await this.#row(avatarId)
    const unavailable = (state: 'absent' | 'external', message: string) =>
      new ColdKeyUnavailableError(state, avatarId, message)
    if (!row)
      throw unavailable(
        'absent',
        `У аватара ${avatarId} нет холодного ключа: доказать владение DID нечем`,
      )
    if (row.source !== 'local')
      throw unavailable(
        'external',
        `Холодный ключ аватара ${avatarId} вне устройства (${row.source}): операцию должен выполнить его держатель`,
      )
    const sealed = (await this.#sealed(row))?.sealed
    if (sealed) return { ...row, sealed }
    throw unavailable(
      'absent',
      `У холодного ключа аватара ${avatarId} нет материала на этом устройстве`,
    )
  }

  async #presentRow(avatarId: string): Promise<ColdKeyRow> {
    const row = await this.#row(avatarId)
    if (row) return row
    throw new ColdKeyUnavailableError('absent', avatarId, `У аватара ${avatarId} нет ключа`)
  }

  async #row(avatarId: string): Promise<ColdKeyRow | undefined> {
    const db = this.database()
    const avatar = await db.avatars.get(avatarId)
    return avatar?.coldKeyId ? db.coldKeys.get(avatar.coldKeyId) : undefined
  }

  async #sealed(row: ColdKeyRow): Promise<ColdKeyRow | undefined> {
    const db = this.database()
    return sealPlainRow(db, db.coldKeys, row, this.store)
  }
}

/**
 * Without `db`, the ports are asked for the database at each operation, not when the accessor is
 * created.
 */
export const createLocalColdKeySigner = (
  db?: KeyDatabase,
  store: KeyStore = getKeyStore(),
): LocalColdKey => new LocalColdKey(() => db ?? keyPorts.get().database(), store)
