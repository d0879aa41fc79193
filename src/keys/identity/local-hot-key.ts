/*
 * Performs hot key operations on rows of the local key database. Signing and key derivation use
 * one key, the avatar's current one or the one fixed by `forPublicKey`. Its row is read through a
 * cache, sealed if still in plaintext, checked against the key store and decrypted for a callback.
 * Decrypting messages and ECIES boxes instead walks through the avatar's other openable keys too,
 * since older keys stay in the table after a rotation. Both paths need an unlocked store and throw
 * `HotKeyLockedError` otherwise. Resealing and wiping change the rows themselves.
 */
import {
  computeBlindKid,
  DamagedContentError,
  openMessageContent,
  openWithPrivateKey,
  sealToPublicKey,
} from '@/protocol/crypto/boxes'
import { type Bytes, isRecord, safeJsonParse } from '@/protocol/encoding'
import type { EventContent } from '@/protocol/events/envelope'
import { createInviteToken, type InviteTokenOptions } from '@/protocol/contact/invites'
import { type ContentSignature, envelopeSigner, signContent } from '@/protocol/crypto/signatures'
import type { ProtocolEvent } from '@/protocol/types'
import {
  type HotKeyAccess,
  HotKeyLockedError,
  HotKeyUnavailableError,
  type ContentOpenRequest,
  type OpenedContent,
} from './key-access'
import {
  decryptWithECDH,
  importPrivateKeyForECDH,
  deriveKeyWithPeer,
  signData,
} from '../crypto/did-crypto'
import { getKeyStore, type KeyStore } from '../sealed/key-store'
import { keyPorts } from '../ports'
import type { HotKeyRow, KeyDatabase, SealedKeyRecord } from '../rows'
import { unsealWithPassword, resealRow, sealForBackup, sealPlainRow } from '../sealed/sealed-keys'

type SealedHotKey = HotKeyRow & { sealed: SealedKeyRecord }

/** Hot key access for keys stored on this device. */
export class LocalHotKey implements HotKeyAccess {
  readonly source = 'local'

  /**
   * Per avatar, the id of the key that last decrypted content. Consecutive old messages usually
   * share a key.
   */
  readonly #lastReaders = new Map<string, string>()
  readonly #byPublicKey = new Map<string, LocalHotKey>()

  /** @param hotPublicKey the key to use instead of the avatar's current one */
  constructor(
    private readonly database: () => KeyDatabase,
    private readonly store: KeyStore,
    private readonly hotPublicKey?: string,
  ) {}

  /**
   * Reuses one accessor per public key, so its cached row and its memory of the last matching key
   * survive between calls.
   */
  forPublicKey(hotPublicKey: string): LocalHotKey {
    const made =
      this.#byPublicKey.get(hotPublicKey) ??
      new LocalHotKey(this.database, this.store, hotPublicKey)
    this.#byPublicKey.set(hotPublicKey, made)
    return made
  }

  async status(avatarId: string): Promise<'present' | 'absent'> {
    const row = await this.#row(avatarId)
    // The store is not asked, so a locked key counts as present. A wiped row keeps its public key
    // but counts as absent.
    return row?.privateKey || row?.sealed ? 'present' : 'absent'
  }

  async publicKey(avatarId: string): Promise<string | null> {
    return (await this.#row(avatarId))?.publicKey ?? null
  }

  signMetadata(avatarId: string, event: ProtocolEvent): Promise<string> {
    return this.#withKey(avatarId, async (key) => (await envelopeSigner.sign(event, key)).sig)
  }

  signContent(avatarId: string, content: EventContent): Promise<ContentSignature> {
    return this.#withKey(avatarId, (key, publicKey) => signContent(content, key, publicKey))
  }

  signData(avatarId: string, data: unknown): Promise<string> {
    return this.#withKey(avatarId, (key) => signData(data, key))
  }

  signInviteToken(
    avatarId: string,
    chatId: string,
    inviterDid: string,
    options?: InviteTokenOptions,
  ): Promise<string> {
    return this.#withKey(avatarId, (key) => createInviteToken(chatId, inviterDid, key, options))
  }

  deriveSharedSecret(
    avatarId: string,
    peerPublicKey: Bytes,
    format: 'raw' | 'spki',
  ): Promise<CryptoKey> {
    return this.#withKey(avatarId, (key) => deriveKeyWithPeer(key, peerPublicKey, format))
  }

  /**
   * Also tries the avatar's other keys: after a key rotation on two devices at once, one of them may
   * have encrypted to the key that was given up.
   */
  async decryptECIES(avatarId: string, box: string): Promise<string> {
    const parts = safeJsonParse(box)
    const { epk, iv, enc } = isRecord(parts) ? parts : {}
    let failure: unknown
    for await (const { sealed } of this.#readers(avatarId)) {
      // Opening and importing stay outside the `try`: an error there ends the search, while a
      // failed decryption moves on to the next key.
      const key = await importPrivateKeyForECDH(await this.store.openWithKeyStore(sealed))
      try {
        return await decryptWithECDH(String(enc), String(epk), String(iv), key)
      } catch (error) {
        // Keeps the error of the first key tried. `#readers` yields at least the current key or
        // throws, so `failure` is set once the loop ends.
        failure ??= error
      }
    }
    throw failure
  }

  openSealed(avatarId: string, blob: string): Promise<string> {
    return this.#withKey(avatarId, (key) => openWithPrivateKey(blob, key))
  }

  ecdhHandle(avatarId: string): Promise<CryptoKey> {
    return this.#withKey(avatarId, importPrivateKeyForECDH)
  }

  /** Also tries the avatar's earlier keys, because a message may predate a key rotation. */
  async openContent(
    avatarId: string,
    did: string,
    items: ContentOpenRequest[],
  ): Promise<OpenedContent[]> {
    // Results keep the order of `items`, and null stands for "not opened" until a key settles the
    // entry.
    const texts = items.map((): OpenedContent => null)
    // Returning here spares an empty request from needing an unlocked key.
    if (!items.length) return texts

    // Entries addressed to another DID are dropped before any decryption, and indexes are kept for
    // writing results back. If item 1 of items 0 to 2 is not ours, `closed` holds 0 and 2, and
    // `texts[1]` stays null.
    let closed = [...items.entries()].filter(
      ([, { entry, messageId }]) => entry.d === computeBlindKid(did, messageId),
    )
    for await (const { id, sealed } of this.#readers(avatarId)) {
      const key = await importPrivateKeyForECDH(await this.store.openWithKeyStore(sealed))
      await Promise.all(
        closed.map(async ([at, { entry, messageId, contentPayload }]) => {
          const text = openMessageContent(entry, did, key, messageId, contentPayload)
          // A damaged-content error means this key did unwrap the message key, so it is stored as
          // the result and no other key is tried. Any other error leaves null, and the next key
          // gets its turn.
          texts[at] = await text.catch((error: unknown) =>
            error instanceof DamagedContentError ? error : null,
          )
        }),
      )
      const left = closed.filter(([at]) => texts[at] === null)
      // A shorter list means this key settled something. If 5 entries were closed and 2 remain,
      // its id is remembered and the next call starts with it.
      if (left.length < closed.length) this.#lastReaders.set(avatarId, id)
      closed = left
      // Leaving the loop also stops the generator, so the remaining keys are not decrypted.
      if (!closed.length) break
    }
    return texts
  }

  /** Yields the avatar's unlocked hot keys, most likely match first. */
  async *#readers(avatarId: string): AsyncGenerator<SealedHotKey> {
    const hotKeys = this.database().hotKeys
    // The current key is fetched first although it may be yielded second, so a missing or locked
    // one throws before any key is tried.
    const current = await this.#openableRow(avatarId)
    const lastId = this.#lastReaders.get(avatarId)
    // Left undefined when the last reader is the current key, which would otherwise be yielded
    // twice.
    const last = lastId && lastId !== current.id ? await hotKeys.get(lastId) : undefined
    // Filters out rows that were wiped, are still in plaintext or are sealed with something the
    // store cannot open.
    const opens = (row: HotKeyRow | undefined): row is SealedHotKey =>
      Boolean(row?.sealed && this.store.canOpen(row.sealed))

    if (opens(last)) yield last
    yield current
    // Read only if the keys above were not enough. For keys K1 to K4 in order of creation, with K4
    // current and K2 the last reader, the order is K2, K4, K3, K1.
    const newestFirst = await hotKeys.where({ avatarId }).reverse().sortBy('createdAt')
    for (const row of newestFirst)
      if (row.id !== current.id && row.id !== last?.id && opens(row)) yield row
  }

  async resealUnder(avatarId: string, from: string, to: string): Promise<void> {
    // A record that already has the store's salt gives `undefined`, and neither password is used.
    // Otherwise `from` must open the record, and `to` seals the new one.
    await this.#reseal(avatarId, async (sealed) =>
      sealed.kdf.salt === this.store.keyStoreSalt
        ? undefined
        : this.store.resealUnderStoreSalt(await unsealWithPassword(sealed, from), to),
    )
  }

  async adoptVaultSalt(avatarId: string, password: string): Promise<void> {
    await this.#reseal(avatarId, async (sealed) => {
      // Being openable is not enough under the default password: such a record still has to move
      // to the user's password.
      const isSettled = !sealed.byDefaultPassword && this.store.canOpen(sealed)
      if (isSettled || !this.store.keyStoreSalt || sealed.kdf.salt === this.store.keyStoreSalt)
        return undefined
      // A key created before the user set a password still uses the default one; move it to the
      // user's.
      const open = sealed.byDefaultPassword
        ? this.store.openWithKeyStore(sealed)
        : unsealWithPassword(sealed, password)
      // `password` has to be the user's password in both cases, because the new record is sealed
      // with it even when the old one was opened by the store.
      return this.store.resealUnderStoreSalt(await open, password)
    })
  }

  async #reseal(
    avatarId: string,
    reseal: (sealed: SealedKeyRecord) => Promise<SealedKeyRecord | undefined>,
  ): Promise<void> {
    const db = this.database()
    // `#usableRow` seals a plaintext key first, so the callback has a record to work on. The store
    // need not be able to open it, as the callback may use a password.
    const row = await this.#usableRow(avatarId)
    const stored = await resealRow<HotKeyRow>(
      db,
      db.hotKeys,
      row,
      async ({ sealed }) => sealed && reseal(sealed),
    )
    if (!stored) throw new HotKeyUnavailableError(avatarId)
  }

  async sealPrivateKeyWith(
    avatarId: string,
    fileKey: CryptoKey,
    password: string,
  ): Promise<string> {
    const { sealed } = await this.#usableRow(avatarId)
    return sealForBackup(this.database(), sealed, fileKey, password)
  }

  sealCurrentKeyTo(avatarId: string, recipientPublicKey: string): Promise<string> {
    return this.#withKey(avatarId, (key) => sealToPublicKey(key, recipientPublicKey))
  }

  async wipeLocalMaterial(avatarId: string): Promise<void> {
    const { hotKeys } = this.database()
    // Uses `#row` and not `#usableRow`, so that a locked key can be wiped and a plaintext one is
    // not sealed just before deletion.
    const current = await this.#row(avatarId)
    if (!current) throw new HotKeyUnavailableError(avatarId)
    // The second condition covers a current key whose row carries a different `avatarId`.
    const own = hotKeys.where('avatarId').equals(avatarId).or('id').equals(current.id)
    await own.modify((row) => {
      row.source = 'external'
      delete row.privateKey
      delete row.sealed
    })
    // Lets `#sealEarlierKeys` run again if plaintext keys are stored for this avatar later.
    this.store.sealedOnceAvatars.delete(avatarId)
  }

  async #withKey<Result>(
    avatarId: string,
    use: (privateKey: string, publicKey: string) => Promise<Result>,
  ): Promise<Result> {
    const { sealed, publicKey } = await this.#openableRow(avatarId)
    return use(await this.store.openWithKeyStore(sealed), publicKey)
  }

  async #openableRow(avatarId: string): Promise<SealedHotKey> {
    const row = await this.#usableRow(avatarId)
    if (!this.store.canOpen(row.sealed)) throw new HotKeyLockedError(avatarId)
    return row
  }

  async #usableRow(avatarId: string): Promise<SealedHotKey> {
    const row = await this.#row(avatarId)
    // Rows without any material skip sealing and end in `HotKeyUnavailableError`, which is how a
    // wiped key is reported.
    const stored = (row?.privateKey || row?.sealed) && (await this.#sealed(row))
    if (!stored || !stored.sealed) throw new HotKeyUnavailableError(avatarId)
    // Runs only once the requested key is known to be usable, and its failures do not reach the
    // caller.
    await this.#sealEarlierKeys(avatarId)
    return { ...stored, sealed: stored.sealed }
  }

  /**
   * Returns the hot key row to use. Cached, because it is read at least once for every signed
   * event.
   */
  readonly #row = cachedRead(
    ['avatars', 'hotKeys'],
    async (avatarId: string): Promise<HotKeyRow | undefined> => {
      const { avatars, hotKeys } = this.database()
      if (this.hotPublicKey !== undefined) {
        // The search is limited to the avatar's own keys, so a public key of another avatar gives
        // `undefined`.
        const own = await hotKeys.where({ avatarId }).toArray()
        return own.find(({ publicKey }) => publicKey === this.hotPublicKey)
      }
      const avatar = await avatars.get(avatarId)
      return avatar?.currentHotKeyId ? hotKeys.get(avatar.currentHotKeyId) : undefined
    },
  )

  #sealed(row: HotKeyRow): Promise<HotKeyRow | undefined> {
    const db = this.database()
    return sealPlainRow(db, db.hotKeys, row, this.store)
  }

  /**
   * Seals any of the avatar's older keys that are still stored in plaintext. Runs once per page
   * load.
   */
  async #sealEarlierKeys(avatarId: string): Promise<void> {
    const done = this.store.sealedOnceAvatars
    if (done.has(avatarId)) return
    // Marked before the first `await`, so that parallel operations do not start a second pass.
    done.add(avatarId)
    try {
      for (const row of await this.database().hotKeys.where({ avatarId }).toArray())
        if (row.privateKey) await this.#sealed(row)
    } catch (error) {
      // Only logged, because the requested key is already sealed and its operation can go ahead.
      console.warn('[HotKeyAccess] прежние ключи не запечатались:', error)
    }
  }
}

export const createLocalHotKeySigner = (
  db?: KeyDatabase,
  store: KeyStore = getKeyStore(),
): LocalHotKey => new LocalHotKey(() => db ?? keyPorts.get().database(), store)

/**
 * Wraps `read` in the cache of the ports, if they offer one, and otherwise returns it as is.
 * `tables` must name each table that `read` uses, or a change there would leave a stale row in
 * use. The ports are consulted while the accessor is being constructed, so they must be set up by
 * then.
 */
function cachedRead<Key, Result>(
  tables: readonly string[],
  read: (key: Key) => Promise<Result>,
): (key: Key) => Promise<Result> {
  return keyPorts.get().cacheUntilTablesChange?.(tables, read) ?? read
}
