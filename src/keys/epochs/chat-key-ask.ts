import {
  buildChatKeyAsk,
  buildChatKeyGive,
  type ChatKeyAsk as AskMessage,
  type ChatKeyReply as GiveMessage,
  CHATKEY_ASK_COOLDOWN_SECONDS,
  CHATKEY_ASK_FANOUT,
  CHATKEY_EPOCH_FUTURE_MS,
  CHATKEY_EPOCH_MATERIAL_LIMIT,
  isChatKeyAskKnock,
  isChatKeyGiveKnock,
} from '@/protocol/contact/knock-messages'
import { isRecord, safeJsonParse } from '@/protocol/encoding'
import type { EpochAnswer } from './chat-key-records'
import type { EpochMaterials } from './key-materials'

/** Maximum number of epochs sent for the undecryptable envelopes listed in one request. */
export const CHATKEY_BLIND_SERVE_LIMIT = 2

/** A member's mailbox key (where a knock is sent) and hot key (what it is encrypted to). */
export interface ChatKeyPeer {
  did: string
  mailboxPublicKey: string
  hotPublicKey: string
}

/** What `holdsEpochKeys` needs to enforce the limit on keys per epoch. */
export interface EpochKeyLimitDeps {
  epochMaterials(chatId: string, keyText: string): Promise<EpochMaterials>
  /** Whether the key decrypts any of the chat's envelopes that are waiting for a key. */
  opensBlind(chatId: string, keyText: string): Promise<boolean>
}

export interface ChatKeyAskDeps extends EpochKeyLimitDeps {
  /** Returns the fingerprints of our keys for the chat, newest last. */
  fingerprints(chatId: string): Promise<string[]>
  /** Returns the ids of the envelopes that are waiting for a key, oldest first. */
  blindEnvelopes(chatId: string): Promise<string[]>
  /** Returns our mailbox key, or an empty string if there is none. */
  myMailbox(chatId: string): Promise<string>
  /** Returns the other active, reachable members in seat order. */
  peers(chatId: string): Promise<ChatKeyPeer[]>
  /**
   * Sends a message as a knock that only the peer can decrypt. Returns false if it cannot be
   * encrypted.
   */
  seal(peer: ChatKeyPeer, message: AskMessage | GiveMessage): Promise<boolean>
  currentEpoch(chatId: string): Promise<EpochAnswer | null>
  /** Returns the keys of the epoch that decrypts an envelope in our log. */
  epochOfEnvelope(chatId: string, envelopeId: string): Promise<EpochAnswer | null>
  /** Returns the hot key from a member's active seat, or null. */
  seatPeer(chatId: string, did: string): Promise<{ hotPublicKey: string } | null>
  seatActive(chatId: string, did: string): Promise<boolean>
  mySeatActive(chatId: string): Promise<boolean>
  /** Whether a member may be given an epoch that we hold. */
  mayGive(chatId: string, did: string, epoch: EpochAnswer): Promise<boolean>
  /** Stores a key that a peer offered for this chat. */
  importEpoch(chatId: string, keyText: string): Promise<unknown>
  /** Retries the chat's waiting envelopes and requests its history. */
  wake(chatId: string): Promise<void>
  /** Returns the time in milliseconds. Defaults to `Date.now`. */
  now?(): number
}

export interface KeyRequestResult {
  /** Number of members the request was sent to. */
  asked: number
  outcome: 'nobody-to-ask' | 'cooldown' | 'asked'
}

export type KeyRequestOutcome =
  | 'malformed'
  | 'no-seat'
  | 'no-epoch'
  | 'nobody-to-ask'
  | 'already-has'
  | 'given'

export type KeyGrantOutcome =
  | 'malformed'
  | 'not-member'
  | 'no-seat-of-mine'
  | 'future-epoch'
  | 'over-limit'
  | 'taken'

/** Requests missing chat keys from other members, and answers their requests. */
export class ChatKeyAsk {
  /** Time of the last request per chat, in milliseconds. */
  private readonly asked = new Map<string, number>()

  constructor(readonly deps: ChatKeyAskDeps) {}

  clock(): number {
    return this.deps.now?.() ?? Date.now()
  }

  /** Returns the time in milliseconds until the chat's members may be asked again. */
  cooldownLeft(chatId: string): number {
    const last = this.asked.get(chatId)
    if (last === undefined) return 0
    return Math.max(0, last + CHATKEY_ASK_COOLDOWN_SECONDS * 1000 - this.clock())
  }

  /** Ends the cooldown, after a change that may let the members answer differently. */
  allowNow(chatId: string): void {
    this.asked.delete(chatId)
  }

  async ask(chatId: string): Promise<KeyRequestResult> {
    if (!chatId) return { asked: 0, outcome: 'nobody-to-ask' }
    if (this.cooldownLeft(chatId) > 0) return { asked: 0, outcome: 'cooldown' }
    this.asked.set(chatId, this.clock())

    const message = buildChatKeyAsk(
      chatId,
      await this.deps.fingerprints(chatId),
      await orElse([], () => this.deps.blindEnvelopes(chatId)),
      await orElse('', () => this.deps.myMailbox(chatId)),
    )
    let reached = 0
    for (const peer of await this.deps.peers(chatId)) {
      if (reached === CHATKEY_ASK_FANOUT) break
      if (await this.send(peer, message)) reached++
    }
    if (reached > 0) return { asked: reached, outcome: 'asked' }

    // The request reached nobody, so skip the cooldown.
    this.asked.delete(chatId)
    return { asked: 0, outcome: 'nobody-to-ask' }
  }

  /** Answers a member's key request. `senderDid` must be the knock's verified sender. */
  async onAsk(senderDid: string, message: unknown): Promise<KeyRequestOutcome> {
    if (!isChatKeyAskKnock(message)) return 'malformed'
    const { chatId, have = [] } = message
    if (!(await this.deps.seatActive(chatId, senderDid))) return 'no-seat'
    const current = await this.deps.currentEpoch(chatId)
    if (!current) return 'no-epoch'
    const peer = await this.answerTo(message, senderDid)
    if (!peer) return 'nobody-to-ask'

    const served = await this.serveBlind(peer, message)
    if (have.includes(current.fingerprint) && have.includes(current.contentFingerprint))
      return served > 0 ? 'given' : 'already-has'
    return (await this.give(peer, chatId, current)) ? 'given' : 'nobody-to-ask'
  }

  /**
   * Finds where to send the reply. The hot key always comes from our copy of the seat; the request
   * may only supply the mailbox key.
   */
  async answerTo({ chatId, mb }: AskMessage, senderDid: string): Promise<ChatKeyPeer | null> {
    const known = (await this.deps.peers(chatId)).find(({ did }) => did === senderDid)
    if (known) return known
    if (!mb) return null
    const seat = await orElse(null, () => this.deps.seatPeer(chatId, senderDid))
    if (!seat?.hotPublicKey) return null
    return { did: senderDid, hotPublicKey: seat.hotPublicKey, mailboxPublicKey: mb }
  }

  /**
   * Sends the epochs of the envelopes that the requester cannot decrypt. Returns how many were
   * sent.
   */
  async serveBlind(peer: ChatKeyPeer, { chatId, blind = [] }: AskMessage): Promise<number> {
    const sent = new Set<string>()
    for (const id of blind) {
      if (sent.size === CHATKEY_BLIND_SERVE_LIMIT) break
      const epoch = await orElse(null, () => this.deps.epochOfEnvelope(chatId, id))
      if (!epoch || sent.has(epoch.fingerprint)) continue
      if (await this.give(peer, chatId, epoch)) sent.add(epoch.fingerprint)
    }
    return sent.size
  }

  /**
   * Imports both keys of an offered epoch, or neither. `senderDid` must be the knock's verified
   * sender.
   */
  async onGive(senderDid: string, message: unknown): Promise<KeyGrantOutcome> {
    if (!isChatKeyGiveKnock(message)) return 'malformed'
    const { chatId, meta, content } = message
    if (!(await this.deps.seatActive(chatId, senderDid))) return 'not-member'
    if (!(await this.deps.mySeatActive(chatId))) return 'no-seat-of-mine'

    for (const keyText of [meta, content]) {
      const refusal = await this.refusalOf(chatId, keyText)
      if (refusal) return refusal
    }
    // The content key goes first: an envelope arriving between the two would otherwise open its
    // metadata but not its content, and be dropped as damaged instead of waiting for the key.
    for (const keyText of [content, meta]) {
      // Never overwrite a stored key, or the sender could mark the current one as expired.
      const { has } = await this.deps.epochMaterials(chatId, keyText)
      if (!has) await this.deps.importEpoch(chatId, keyText)
    }
    await this.deps.wake(chatId)
    return 'taken'
  }

  epochHasRoom(chatId: string, keyText: string): Promise<boolean> {
    return holdsEpochKeys(this.deps, chatId, keyText)
  }

  private async refusalOf(chatId: string, keyText: string): Promise<KeyGrantOutcome | null> {
    const named = tryParseObject(keyText)
    if (named && named.chatId !== chatId) return 'malformed'
    if (isFutureEpoch(keyText, this.clock())) {
      console.info(
        `[ChatKeyAsk] вручение эпохи из будущего не взято: номер дальше суток вперёд от наших часов (${chatId.slice(-12)})`,
      )
      return 'future-epoch'
    }
    if (await this.epochHasRoom(chatId, keyText)) return null
    console.info(
      `[ChatKeyAsk] вручение сверх предела материала эпохи не взято: ничего нечитаемого им не открылось (${chatId.slice(-12)})`,
    )
    return 'over-limit'
  }

  private async give(peer: ChatKeyPeer, chatId: string, epoch: EpochAnswer): Promise<boolean> {
    if (!(await orElse(false, () => this.deps.mayGive(chatId, peer.did, epoch)))) {
      console.info(
        `[ChatKeyAsk] Epoch withheld from ${peer.did.slice(-12)} until its cause is known`,
      )
      return false
    }
    return this.send(peer, buildChatKeyGive(chatId, epoch.meta, epoch.content))
  }

  private send(peer: ChatKeyPeer, message: AskMessage | GiveMessage): Promise<boolean> {
    return orElse(false, () => this.deps.seal(peer, message))
  }
}

/**
 * Whether an offered key may be stored. Once an epoch is at its key limit, a new key must decrypt a
 * waiting envelope. Throws if the string is not a key of this chat.
 */
export async function holdsEpochKeys(
  deps: EpochKeyLimitDeps,
  chatId: string,
  keyText: string,
): Promise<boolean> {
  const { has, distinct } = await deps.epochMaterials(chatId, keyText)
  return has || distinct < CHATKEY_EPOCH_MATERIAL_LIMIT || deps.opensBlind(chatId, keyText)
}

/**
 * Whether a key's version is more than a day ahead. Such a key would outrank every real rotation
 * until then.
 */
export function isFutureEpoch(keyText: string, now = Date.now()): boolean {
  const version = tryParseObject(keyText)?.version
  return typeof version === 'number' && isFutureVersion(version, now)
}

export const isFutureVersion = (version: number, now = Date.now()): boolean =>
  version > now + CHATKEY_EPOCH_FUTURE_MS

function tryParseObject(keyText: string): Record<string, unknown> | null {
  try {
    const members = safeJsonParse(keyText)
    return isRecord(members) ? members : null
  } catch {
    return null
  }
}

async function orElse<Value>(fallback: Value, ask: () => Promise<Value>): Promise<Value> {
  try {
    return await ask()
  } catch {
    return fallback
  }
}
