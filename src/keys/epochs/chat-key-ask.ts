import {
  buildChatKeyAsk,
  buildChatKeyGive,
  type ChatKeyAsk as AskMessage,
  type ChatKeyGive as GiveMessage,
  CHATKEY_ASK_COOLDOWN_SECONDS,
  CHATKEY_ASK_FANOUT,
  CHATKEY_EPOCH_FUTURE_MS,
  CHATKEY_EPOCH_MATERIAL_LIMIT,
  isChatKeyAskKnock,
  isChatKeyGiveKnock,
} from '@/protocol/contact/asks'
import { isRecord, safeJsonParse } from '@/protocol/encoding'
import type { EpochAnswer } from './chat-key-records'
import type { EpochMaterials } from './key-materials'

/** Epochs handed out at most for the envelopes that one ask lists. */
export const CHATKEY_BLIND_SERVE_LIMIT = 2

/** Where a knock goes, and whom it is sealed to. */
export interface ChatKeyPeer {
  did: string
  mailboxPublicKey: string
  hotPublicKey: string
}

/** What the room rule asks of the stored keys and of the envelopes held. */
export interface EpochRoomDeps {
  epochMaterials(chatId: string, keyText: string): Promise<EpochMaterials>
  /** Whether the key opens one of the chat's envelopes that wait for theirs. */
  opensBlind(chatId: string, keyText: string): Promise<boolean>
}

export interface ChatKeyAskDeps extends EpochRoomDeps {
  /** Fingerprints of the own keys, newest last. */
  fingerprints(chatId: string): Promise<string[]>
  /** Ids of the envelopes that wait for their key, oldest first. */
  blindEnvelopes(chatId: string): Promise<string[]>
  /** The own mailbox key, or an empty text. */
  myMailbox(chatId: string): Promise<string>
  /** The other active members that can be reached, in the order of their seats. */
  peers(chatId: string): Promise<ChatKeyPeer[]>
  /** Sends a message as a knock that only the peer can open. False when it cannot be sealed. */
  seal(peer: ChatKeyPeer, message: AskMessage | GiveMessage): Promise<boolean>
  currentEpoch(chatId: string): Promise<EpochAnswer | null>
  /** The epoch that opens an envelope of the own log. */
  epochOfEnvelope(chatId: string, envelopeId: string): Promise<EpochAnswer | null>
  /** The hot key of a member's active seat. */
  seatPeer(chatId: string, did: string): Promise<{ hotPublicKey: string } | null>
  seatActive(chatId: string, did: string): Promise<boolean>
  mySeatActive(chatId: string): Promise<boolean>
  /** Stores a key that was offered for this chat. */
  importEpoch(chatId: string, keyText: string): Promise<unknown>
  /** Tries the chat's waiting envelopes again and asks for its history. */
  wake(chatId: string): Promise<void>
  /** Milliseconds; the device's clock unless given. */
  now?(): number
}

export interface AskResult {
  /** Members reached. */
  asked: number
  outcome: 'nobody-to-ask' | 'cooldown' | 'asked'
}

export type AskOutcome =
  | 'malformed'
  | 'no-seat'
  | 'no-epoch'
  | 'nobody-to-ask'
  | 'already-has'
  | 'given'

export type GiveOutcome =
  | 'malformed'
  | 'not-member'
  | 'no-seat-of-mine'
  | 'future-epoch'
  | 'over-limit'
  | 'taken'

/** Asks other members for the chat keys that are missing here, and answers them when they ask. */
export class ChatKeyAsk {
  /** When each chat was last asked for, in milliseconds. */
  private readonly asked = new Map<string, number>()

  constructor(readonly deps: ChatKeyAskDeps) {}

  clock(): number {
    return this.deps.now?.() ?? Date.now()
  }

  async ask(chatId: string): Promise<AskResult> {
    if (!chatId) return { asked: 0, outcome: 'nobody-to-ask' }
    const last = this.asked.get(chatId)
    if (last !== undefined && this.clock() - last < CHATKEY_ASK_COOLDOWN_SECONDS * 1000)
      return { asked: 0, outcome: 'cooldown' }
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

    // Nobody heard it, so the next ask need not wait.
    this.asked.delete(chatId)
    return { asked: 0, outcome: 'nobody-to-ask' }
  }

  /** Answers a member. The sender is the proven one of the knock. */
  async onAsk(senderDid: string, message: unknown): Promise<AskOutcome> {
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

  /** The hot key is always the one of the member's seat here; only the mailbox may be told. */
  async answerTo({ chatId, mb }: AskMessage, senderDid: string): Promise<ChatKeyPeer | null> {
    const known = (await this.deps.peers(chatId)).find(({ did }) => did === senderDid)
    if (known) return known
    if (!mb) return null
    const seat = await orElse(null, () => this.deps.seatPeer(chatId, senderDid))
    if (!seat?.hotPublicKey) return null
    return { did: senderDid, hotPublicKey: seat.hotPublicKey, mailboxPublicKey: mb }
  }

  /** Sends the epochs of the envelopes that the asker cannot open, and says how many. */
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

  /** Takes both keys of a given epoch, or neither. The sender is the proven one of the knock. */
  async onGive(senderDid: string, message: unknown): Promise<GiveOutcome> {
    if (!isChatKeyGiveKnock(message)) return 'malformed'
    const { chatId, meta, content } = message
    if (!(await this.deps.seatActive(chatId, senderDid))) return 'not-member'
    if (!(await this.deps.mySeatActive(chatId))) return 'no-seat-of-mine'

    for (const keyText of [meta, content]) {
      const refusal = await this.refusalOf(chatId, keyText)
      if (refusal) return refusal
    }
    for (const keyText of [meta, content]) {
      // A key that is held stays as it is: the giver could close the one in use.
      const { has } = await this.deps.epochMaterials(chatId, keyText)
      if (!has) await this.deps.importEpoch(chatId, keyText)
    }
    await this.deps.wake(chatId)
    return 'taken'
  }

  epochHasRoom(chatId: string, keyText: string): Promise<boolean> {
    return holdsEpochKeys(this.deps, chatId, keyText)
  }

  private async refusalOf(chatId: string, keyText: string): Promise<GiveOutcome | null> {
    const named = membersOf(keyText)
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

  private give(peer: ChatKeyPeer, chatId: string, epoch: EpochAnswer): Promise<boolean> {
    return this.send(peer, buildChatKeyGive(chatId, epoch.meta, epoch.content))
  }

  private send(peer: ChatKeyPeer, message: AskMessage | GiveMessage): Promise<boolean> {
    return orElse(false, () => this.deps.seal(peer, message))
  }
}

/**
 * Whether an offered key may be stored: nobody fills an epoch with keys that open nothing.
 * Fails when the text is no key of this chat.
 */
export async function holdsEpochKeys(
  deps: EpochRoomDeps,
  chatId: string,
  keyText: string,
): Promise<boolean> {
  const { has, distinct } = await deps.epochMaterials(chatId, keyText)
  return has || distinct < CHATKEY_EPOCH_MATERIAL_LIMIT || deps.opensBlind(chatId, keyText)
}

/** Whether a key would stay the newest for more than a day, whatever the chat does. */
export function isFutureEpoch(keyText: string, now = Date.now()): boolean {
  const version = membersOf(keyText)?.version
  return typeof version === 'number' && version > now + CHATKEY_EPOCH_FUTURE_MS
}

function membersOf(keyText: string): Record<string, unknown> | null {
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
