/*
 * Answers two kinds of question: which cold key belongs to a DID, and which keys the current
 * avatar uses. DID lookups check stored candidates by deriving the DID again from each key.
 * Current-avatar calls first resolve an avatar row, then go to the cold key holder or to the
 * public key cache with the database behind it.
 */
import type { Bytes } from '@/protocol/encoding'
import type { ColdKeyAccess } from './key-access'
import { type AvatarKeyCache, avatarKeyCache } from './avatar-key-cache'
import { generateDID } from '../crypto/did-crypto'
import { getColdKeyAccess } from './key-source'
import { keyPorts } from '../ports'
import type { AvatarRow, KeyDatabase } from '../rows'

export type AvatarProvider = () => { id: string } | null | undefined

/** Resolves DIDs to cold public keys, and gives access to the current avatar's keys. */
export class DIDService {
  avatarProvider: AvatarProvider | undefined

  /**
   * `coldKeys` is a function called at each use, so a change of key holder takes effect without
   * building a new service.
   */
  constructor(
    private db?: KeyDatabase,
    private readonly coldKeys: () => ColdKeyAccess = getColdKeyAccess,
    private readonly publicKeys: AvatarKeyCache = avatarKeyCache,
  ) {}

  /**
   * The database is fetched from the ports on first use and then kept, so the service can be
   * constructed before the ports are set up.
   */
  ensureDb(): KeyDatabase {
    return (this.db ??= keyPorts.get().database())
  }

  setAvatarProvider(provider: AvatarProvider): void {
    this.avatarProvider = provider
  }

  /**
   * The provider supplies only an id; the row is read afresh each time. With no provider, no id or
   * no matching row, the default avatar is used, and the result is undefined if there is none.
   */
  async resolveActiveAvatar(): Promise<AvatarRow | undefined> {
    const { avatars } = this.ensureDb()
    const id = this.avatarProvider?.()?.id
    const current = id && (await avatars.get(id))
    return current || (await avatars.toArray()).find(({ isDefault }) => Boolean(isDefault))
  }

  /**
   * Finds a DID's cold public key in contacts or seats. The DID must derive from the key, because
   * callers encrypt to it.
   */
  async resolveColdPublicKey(did: string): Promise<string> {
    const { contacts, chatIntroductions } = this.ensureDb()
    const contact = await contacts.where({ avatarDid: did }).first()
    // A contact's key is decisive: a mismatch throws instead of falling through to the seats. A
    // contact without a key does fall through.
    if (contact?.coldPublicKey) {
      if ((await generateDID(contact.coldPublicKey)) === did) return contact.coldPublicKey
      throw new Error(`Contact cold key does not match DID: ${did}`)
    }
    const seats = await chatIntroductions.where({ avatarDid: did }).toArray()
    // Inactive seats and empty keys become `[]`, which `flatMap` removes. The set avoids repeated
    // derivations: active seats with keys A, A and B need at most two.
    const keys = new Set(seats.flatMap((seat) => (seat.isActive && seat.coldPublicKey) || []))
    for (const key of keys) if ((await generateDID(key)) === did) return key
    throw new Error(
      `Cold key unknown for DID: ${did}. Add the contact by their key (business card) or wait for their join event.`,
    )
  }

  async deriveColdSharedSecret(peerPublicKey: Bytes): Promise<CryptoKey> {
    const avatar = await this.#activeAvatar()
    return this.coldKeys().deriveSharedSecret(avatar.id, peerPublicKey)
  }

  /**
   * The cache is tried first, and a miss reads the hot key row without filling the cache.
   */
  async getCurrentPublicKey(): Promise<string> {
    const avatar = await this.#activeAvatar()
    const cached = this.publicKeys.getHotPublicKey(avatar.id)
    if (cached) return cached
    const row =
      avatar.currentHotKeyId && (await this.ensureDb().hotKeys.get(avatar.currentHotKeyId))
    if (row && row.publicKey) return row.publicKey
    throw new Error('No public key available for current avatar')
  }

  async #activeAvatar(): Promise<AvatarRow> {
    const avatar = await this.resolveActiveAvatar()
    if (!avatar) throw new Error('No active avatar found')
    return avatar
  }
}
