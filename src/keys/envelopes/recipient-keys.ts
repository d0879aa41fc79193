import { isNonEmptyString } from '@/protocol/encoding'
import type { ProtocolEvent } from '@/protocol/types'
import { importPublicKeyForECDH } from '../crypto/did-crypto'

/** What tells a member's key, by how much it counts. */
const WEIGHTS = {
  /** Somebody else named it: it counts only while nothing better is known. */
  invite: 0,
  join: 1,
  /** The chat's own record, the sender's own key, or a caller that knows. */
  settled: 2,
}

export type KeyOrigin = keyof typeof WEIGHTS

interface RecipientKey {
  key: CryptoKey
  /** Empty when only the handle was given. */
  text: string
  origin: KeyOrigin
}

/** A seat as far as messages are wrapped for it. */
export interface RecipientSeat {
  avatarDid: string
  hotPublicKey?: string | undefined
  /** What an invited person's key was said to be, before they joined. */
  wrapPublicKey?: string | undefined
}

/** Keys that were not learned from a chat. */
const ANY_CHAT = ''

/**
 * The public keys that messages are wrapped for. Each chat has its own: a forged seat in one must
 * not open the messages of another.
 */
export class RecipientKeys {
  readonly #members = new Map<string, Map<string, RecipientKey>>()

  find(did: string, chatId = ANY_CHAT): CryptoKey | undefined {
    return this.#known(did, chatId)?.key
  }

  /** Whether any key of this member is known. */
  has(did: string): boolean {
    return this.#members.has(did)
  }

  set(did: string, key: CryptoKey): void {
    this.#keep(did, ANY_CHAT, { key, text: '', origin: 'settled' })
  }

  /** Takes a key unless a better one is known. Answers why it could not be read, or null. */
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
      // Another key may have come while this one was read.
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

  /** Takes the keys of a chat's seats. Answers who can be written to, in the order of the seats. */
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

/** Only events that are bound to their chat name it. */
const chatOf = (binding: unknown): string => (isNonEmptyString(binding) ? binding : ANY_CHAT)

const failureText = (error: unknown): string =>
  error instanceof Error ? `${error.name}: ${error.message}` : String(error)
