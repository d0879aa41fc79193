import { isNonEmptyString } from '@/base/values'
import type { ProtocolEvent } from '@/protocol/types'
import { importPublicKeyForECDH } from '../crypto/did-crypto'

/** Priority of each source of a member's key. A higher one replaces a lower one. */
const WEIGHTS = {
  /** Supplied by the inviter, so it is used only while no other key is known. */
  invite: 0,
  join: 1,
  /** From the member's seat, from our own key when sending, or set explicitly by a caller. */
  settled: 2,
}

export type KeyOrigin = keyof typeof WEIGHTS

interface RecipientKey {
  key: CryptoKey
  /** The encoded public key; empty if only a `CryptoKey` was supplied. */
  text: string
  origin: KeyOrigin
}

/** The seat fields needed to wrap message keys for a member. */
export interface RecipientSeat {
  avatarDid: string
  hotPublicKey?: string | undefined
  /** An invitee's public key as given by the inviter, used until they join. */
  wrapPublicKey?: string | undefined
}

/** Placeholder chat id for keys that are not tied to a chat. */
const ANY_CHAT = ''

/**
 * The public keys that message keys are wrapped for. They are kept per chat, so that a forged seat
 * in one chat cannot expose the messages of another.
 */
export class RecipientKeys {
  readonly #members = new Map<string, Map<string, RecipientKey>>()

  find(did: string, chatId = ANY_CHAT): CryptoKey | undefined {
    return this.#known(did, chatId)?.key
  }

  /** Whether a key is known for this DID in any chat. */
  has(did: string): boolean {
    return this.#members.has(did)
  }

  set(did: string, key: CryptoKey): void {
    this.#keep(did, ANY_CHAT, { key, text: '', origin: 'settled' })
  }

  /**
   * Stores a key unless one of higher priority is known. Returns the error message if the import
   * fails, otherwise null.
   */
  async register(
    did: string,
    text: string,
    origin: KeyOrigin,
    chatId = ANY_CHAT,
  ): Promise<string | null> {
    const known = this.#known(did, chatId)
    if (!text || (known && !replaces(origin, known))) return null
    try {
      const key = known?.text === text ? known.key : await importPublicKeyForECDH(text)
      // Check again: another key may have been registered during the import.
      const present = this.#known(did, chatId)
      if (!present || replaces(origin, present)) this.#keep(did, chatId, { key, text, origin })
      return null
    } catch (error) {
      return failureText(error)
    }
  }

  async registerJoin({ T, S: did, pk, cb }: ProtocolEvent): Promise<void> {
    if (T !== 'J' || !isNonEmptyString(pk)) return
    const failure = await this.register(did, pk, 'join', chatOf(cb))
    if (failure)
      console.error(`[EnvelopeEncryption] Failed to register keys from Join envelope: ${failure}`)
  }

  async registerInvite({ T, p: did, ppk, cb }: ProtocolEvent): Promise<void> {
    if (T !== 'I' || !isNonEmptyString(did) || !isNonEmptyString(ppk)) return
    const failure = await this.register(did, ppk, 'invite', chatOf(cb))
    if (failure)
      console.error(`[EnvelopeEncryption] Failed to register keys from Invite envelope: ${failure}`)
  }

  /**
   * Registers the public keys from a chat's seats. Returns the DIDs that have a usable key, in seat
   * order.
   */
  async registerSeats(seats: readonly RecipientSeat[], chatId: string): Promise<string[]> {
    const recipients: string[] = []
    const missing: string[] = []
    const refused: { did: string; failure: string }[] = []
    for (const { avatarDid: did, hotPublicKey, wrapPublicKey } of seats) {
      const text = hotPublicKey || wrapPublicKey
      const origin = hotPublicKey ? 'settled' : 'invite'
      const failure = text && (await this.register(did, text, origin, chatId))
      if (!text) missing.push(did)
      else if (failure) refused.push({ did, failure })
      if (this.find(did, chatId)) recipients.push(did)
    }

    const facts = { chatId, recipients: recipients.length }
    if (missing.length)
      console.warn(
        '[EnvelopeEncryption] закрытый чат: участник без ключа заворота пропущен — он не прочитает отправку',
        { ...facts, missing },
      )
    for (const each of refused)
      console.warn(
        '[EnvelopeEncryption] закрытый чат: ключ заворота участника не принят — он не прочитает отправку',
        { ...facts, ...each },
      )
    return recipients
  }

  #known(did: string, chatId: string): RecipientKey | undefined {
    const keys = this.#members.get(did)
    return keys?.get(chatId) ?? keys?.get(ANY_CHAT)
  }

  #keep(did: string, chatId: string, key: RecipientKey): void {
    const keys = this.#members.get(did) ?? new Map<string, RecipientKey>()
    this.#members.set(did, keys.set(chatId, key))
  }
}

const replaces = (origin: KeyOrigin, known: RecipientKey): boolean =>
  origin !== 'invite' && WEIGHTS[origin] >= WEIGHTS[known.origin]

/** Returns the chat id from an event's binding field. Unbound events do not have one. */
const chatOf = (binding: unknown): string => (isNonEmptyString(binding) ? binding : ANY_CHAT)

const failureText = (error: unknown): string =>
  error instanceof Error ? `${error.name}: ${error.message}` : String(error)
