/*
 * Adapts the Lockhold extension to the cold and hot key interfaces, so that callers can use keys
 * that stay inside the extension. Operations that need it look the extension up first and fail
 * with the cold or hot key error if there is none. The extension holds one identity, so avatar ids
 * mostly serve error messages here. What it cannot do rejects: cold operations through `outside`,
 * hot ones through `refusal`. Text signatures travel through `signMetadata` in a raw wrapper, and
 * invite tokens for a named recipient are built on top of that.
 */
import { omitNullish } from '@/base/values'
import { type InviteTokenOptions, signInviteClaim } from '@/protocol/contact/invites'
import type { EventContent } from '@/protocol/events/envelope'
import { type ContentSignature, isContentSignature } from '@/protocol/crypto/signatures'
import type { DidOwnershipProof, ProtocolEvent } from '@/protocol/types'
import {
  type ColdKeyAccess,
  ColdKeyBackupNotPossibleError,
  ColdKeyDidMismatchError,
  ColdKeyUnavailableError,
  type HotKeyAccess,
  HotKeyNotInVaultError,
  type ContentOpenRequest,
} from './key-access'
import { generateDID } from '../crypto/did-crypto'
import { keyPorts, type Lockhold } from '../ports'

/**
 * Looks up the extension's adapter. Called on every use, because the extension can appear or
 * disappear.
 */
type FindLockhold = () => Lockhold | null

/** Cold key access through the Lockhold extension, which never reveals the private key. */
export class LockholdColdKey implements ColdKeyAccess {
  readonly source = 'lockhold'

  constructor(private readonly find: FindLockhold) {}

  /**
   * The profile is checked first: without one there is no key, whatever the other flags say. With
   * a profile but `unlocked` or `connected` false, the key exists but cannot be used now, so the
   * result is 'external'. A missing extension rejects instead of giving 'absent'.
   */
  async status(): Promise<'present' | 'external' | 'absent'> {
    const { hasProfile, unlocked, connected } = await this.#lockhold().status()
    if (!hasProfile) return 'absent'
    return unlocked && connected ? 'present' : 'external'
  }

  async publicKey(): Promise<string> {
    return (await this.#lockhold().identity()).coldPublicKey
  }

  /**
   * The extension proves the identity it holds, which need not be the avatar asked about. Deriving
   * the DID from the returned key catches this before the caller gets the proof.
   */
  async proveOwnership(avatarId: string, did: string): Promise<DidOwnershipProof> {
    const proof = await this.#lockhold().proveDidOwnership()
    const derived = await generateDID(proof.coldPublicKey)
    if (derived !== did) throw new ColdKeyDidMismatchError(avatarId, did, derived)
    return proof
  }

  async proveHotKeys(avatarId: string): Promise<never> {
    throw outside(
      avatarId,
      'Хранилище не доказывает прежние hot-ключи: миграцию старых чатов делают на устройстве, где холодный ключ лежит локально',
    )
  }

  async deriveSharedSecret(avatarId: string): Promise<never> {
    throw outside(
      avatarId,
      'Хранилище не отдаёт общий секрет: personal-инвайт открывается операцией openPersonalInvite целиком внутри расширения',
    )
  }

  async deriveVaultKeys(avatarId: string): Promise<never> {
    throw outside(
      avatarId,
      'Хранилище не выводит пул учётки: правило вывода обязано жить в том, кто держит холодный ключ — пока расширение его не умеет, хранилище берётся из файла учётки',
    )
  }

  async sealPrivateKeyWith(): Promise<never> {
    throw new ColdKeyBackupNotPossibleError(this.source)
  }

  /**
   * Throws instead of returning null, so methods can chain on the result; since they are async,
   * callers see a rejection. The '-' fills the avatar id argument, because this method is not
   * given one.
   */
  #lockhold(): Lockhold {
    const lockhold = this.find()
    if (lockhold) return lockhold
    throw new ColdKeyUnavailableError(
      'absent',
      '-',
      'Выбрано хранилище KIV Lockhold, но расширение не установлено в этой вкладке',
    )
  }
}

/**
 * State 'external' tells callers that the key exists elsewhere, unlike the 'absent' used for a
 * missing extension. The class above can use this constant because its methods run only after the
 * module has loaded.
 */
const outside = (avatarId: string, message: string) =>
  new ColdKeyUnavailableError('external', avatarId, message)

/**
 * Hot key access through the Lockhold extension. It can sign and decrypt messages; other operations
 * reject.
 */
export class LockholdHotKey implements HotKeyAccess {
  readonly source = 'lockhold'

  constructor(private readonly find: FindLockhold) {}

  /**
   * Needs all three flags. This interface has no 'external', so a locked or disconnected extension
   * looks the same as one without a profile.
   */
  async status(): Promise<'present' | 'absent'> {
    const { hasProfile, unlocked, connected } = await this.#lockhold().status()
    return hasProfile && unlocked && connected ? 'present' : 'absent'
  }

  async publicKey(): Promise<string> {
    return (await this.#lockhold().identity()).hotPublicKey
  }

  async signMetadata(_avatarId: string, event: ProtocolEvent): Promise<string> {
    return (await this.#lockhold().signMetadata(event)).sig
  }

  async signContent(_avatarId: string, content: EventContent): Promise<ContentSignature> {
    const { csg } = await this.#lockhold().signContent(content)
    // The port types `csg` as unknown, so its shape is checked before it is returned as a
    // signature.
    if (!isContentSignature(csg)) throw new Error('[Lockhold] Not a content signature')
    return csg
  }

  async signData(_avatarId: string, data: unknown): Promise<string> {
    // Text has to be wrapped, because the extension takes only objects: 'text' becomes `{type:
    // 'raw', value: 'text'}` and the bare string is signed. Other data is passed on as it is and
    // signed as an event.
    const value = typeof data === 'string' ? { type: 'raw', value: data } : data
    return (await this.#lockhold().signMetadata(value as Record<string, unknown>)).sig
  }

  async signInviteToken(
    avatarId: string,
    chatId: string,
    inviterDid: string,
    options: InviteTokenOptions = {},
  ): Promise<string> {
    // The extension cannot create tokens for a single recipient, so it only signs this one.
    if (options.recipientDid) {
      // An arrow function keeps `this`, and sends the claim's text through `signData`, so it is
      // signed as a raw string.
      const sign = (text: string) => this.signData(avatarId, text)
      return signInviteClaim(chatId, inviterDid, sign, options)
    }
    // `expiresIn` is left out entirely when it is not given, so the extension gets no field with
    // an undefined value.
    const claim = { chatId, inviterDid, ...omitNullish({ expiresIn: options.expiresIn }) }
    return (await this.#lockhold().signInviteToken(claim)).token
  }

  async openContent(
    _avatarId: string,
    _did: string,
    items: ContentOpenRequest[],
  ): Promise<(string | null)[]> {
    // Returns before the lookup, so an empty list succeeds even when the extension is missing.
    if (!items.length) return []
    // Flattens each wrapped key into the entry shape of the port. Results are passed on as they
    // come, so callers depend on the extension keeping the order of the entries.
    return this.#lockhold().openContent(
      items.map(({ messageId, entry, contentPayload }) => ({
        messageId,
        d: entry.d,
        k: entry.k,
        p: contentPayload,
      })),
    )
  }

  /** No-op: the extension's key is not stored in our database. */
  async adoptVaultSalt(): Promise<void> {}

  /**
   * These are fields, so `refusal` runs once for each when an instance is constructed, and the
   * functions it returns reject only when called. The text names the operation in the error.
   */
  deriveSharedSecret = refusal('вывод общего секрета')
  decryptECIES = refusal('расшифровка vault')
  openSealed = refusal('распечатывание стука')
  ecdhHandle = refusal('ручка ECDH')
  resealUnder = refusal('смена пароля ключа')
  sealPrivateKeyWith = refusal('шифрование ключа для копии')
  sealCurrentKeyTo = refusal('передача ключа своим устройствам')

  #lockhold(): Lockhold {
    const lockhold = this.find()
    if (lockhold) return lockhold
    throw new HotKeyNotInVaultError('подпись: расширение не установлено в этой вкладке')
  }
}

/**
 * Returns a rejected promise instead of throwing, so callers can handle it like any other failed
 * call. It must be initialized before the first instance is constructed, because the field
 * initializers above call it.
 */
const refusal = (operation: string) => (): Promise<never> =>
  Promise.reject(new HotKeyNotInVaultError(operation))

/**
 * Reads the port on each call, so an extension plugged in later is found. Both an unset port and a
 * port that returns nothing give null.
 */
const installed: FindLockhold = () => keyPorts.get().lockhold?.() ?? null

/**
 * Callers may pass their own lookup; by default the one registered in `keyPorts` is used.
 */
export const createLockholdColdKeySigner = (find = installed): LockholdColdKey =>
  new LockholdColdKey(find)
export const createLockholdHotKeySigner = (find = installed): LockholdHotKey =>
  new LockholdHotKey(find)
