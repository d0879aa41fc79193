/*
 * Creates signed chat events by hand and processes them without a relay or a full chat service. An
 * Author holds an identity and its current hot key, and every envelope it creates except the
 * genesis goes through `write`, which hashes the content, signs the metadata and packs both. A
 * ChatDevice stores such envelopes as raw event rows in a database of its own and passes them to
 * the real membership processor. Event times are seconds after a fixed start, so they do not
 * depend on the machine's clock.
 */
import { createChatState, type ChatState } from '@/chat/chat-state'
import type { MembershipResult } from '@/chat/membership/membership-context'
import { MembershipProcessor } from '@/chat/membership/processor'
import { MembershipSources } from '@/chat/membership/membership-sources'
import { ChatKeyManager } from '@/keys/epochs/chat-key-manager'
import { HotKeyPending } from '@/keys/identity/hot-key-pending'
import * as build from '@/protocol/events/builders'
import { classifyStream } from '@/protocol/codes'
import { proveDidOwnership } from '@/protocol/crypto/did'
import { opaqueId } from '@/protocol/encoding'
import {
  type EventContent,
  bindEnvelope,
  decodePayload,
  encodePayload,
  hashPayloadJson,
  readEvent,
  splitEnvelope,
} from '@/protocol/events/envelope'
import { genesisBuilder, type GenesisParameters } from '@/protocol/events/genesis'
import { createInviteToken } from '@/protocol/contact/invites'
import { eventToMessage } from '@/protocol/events/event-to-message'
import { envelopeSigner } from '@/protocol/crypto/signatures'
import { computeChunkId } from '@/protocol/time'
import type { MessageView, ProtocolEvent, TransportEnvelope, TrustVerdict } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import { newChatRow } from '@/storage/new-chat-row'
import type { RawEventRow } from '@/storage/schema'
import { type Base64KeyPair, newIdentity, newBase64KeyPair, type TestIdentity } from '../identity'

/** A time in a test chat, in seconds after its first event. */
export type ChatSeconds = number

/**
 * Fixed, so that the same moment gives the same time in every run. Moment 90 is a minute and a
 * half later, and moment 0.5 is 500 ms later.
 */
const START_MS = Date.UTC(2024, 0, 1)
export const dateAt = (moment: ChatSeconds): Date => new Date(START_MS + moment * 1000)

interface WritingOptions {
  /** False creates a legacy event whose signature does not cover the chat and the time. */
  bound?: boolean
  /**
   * Fixes the event's id, for instance to give two events the same one. Without it, `write` makes
   * a new id.
   */
  id?: string
  /** Signs with this key instead of the current hot key. */
  key?: Base64KeyPair
}

interface JoiningOptions extends WritingOptions, build.JoinOptions {
  /** False omits the DID proof, in which the cold key vouches for the hot key. */
  proof?: boolean
}

/** A test identity that creates signed, unencrypted chat events. */
export class Author {
  /**
   * `hot` is public and replaceable because changeKey swaps it. `identity.hot` keeps the first
   * key.
   */
  private constructor(
    readonly name: string,
    readonly identity: TestIdentity,
    public hot: Base64KeyPair = identity.hot,
  ) {}

  static async named(name: string): Promise<Author> {
    return new Author(name, await newIdentity())
  }

  get did(): string {
    return this.identity.did
  }

  /** Creates a chat and returns its id and genesis event. */
  async found(
    parameters: Partial<GenesisParameters> = {},
  ): Promise<{ chatId: string; genesis: TransportEnvelope }> {
    // The given parameters override the defaults, even the creator and the public key named in the
    // event, but the signature is still made with this author's hot key.
    const { genesis, chatId } = await genesisBuilder.create(
      {
        creatorDid: this.did,
        chatName: 'Tea',
        chatType: 'group',
        encryptionMode: 'basic',
        inviteMode: 'open',
        hotPublicKey: this.hot.publicKey,
        ...parameters,
      },
      this.hot.privateKey,
    )
    // The genesis stands at moment 0, from which the times of all other events are counted.
    return { chatId, genesis: envelopeOf(chatId, 0, opaqueId(), genesis) }
  }

  async write(
    chatId: string,
    at: ChatSeconds,
    event: ProtocolEvent,
    { bound = true, id = opaqueId(), key = this.hot }: WritingOptions = {},
  ): Promise<TransportEnvelope> {
    const { metadata, content } = splitEnvelope(event)
    // Only the metadata is signed, so the content is covered through its hash in `ph`. Content
    // changed afterwards no longer matches the signed hash. An event without content gets no `ph`.
    const hashed = { ...metadata, ...(content && { ph: hashPayloadJson(content) }) }
    // Protocol times are in microseconds, so moment 2 lies 2,000,000 after the start. The value
    // must equal the one envelopeOf computes, or a bound signature would cover another time than
    // the envelope shows.
    const ts = dateAt(at).getTime() * 1000
    const placed = bound ? bindEnvelope(hashed, { chatId, id, ts }) : hashed
    return envelopeOf(chatId, at, id, await envelopeSigner.sign(placed, key.privateKey), content)
  }

  async join(
    chatId: string,
    at: ChatSeconds,
    options: JoiningOptions = {},
  ): Promise<TransportEnvelope> {
    // Separates the options for `write` from the claims that go into the join itself.
    const { proof = true, bound, id, key = this.hot, ...claims } = options
    // Vouches for the key that also signs the event and is named in it, so a join made with
    // another `key` still agrees with its proof.
    const didProof = proof ? await this.vouchFor(key) : undefined
    const join = build.buildJoinEnvelope(this.did, key.publicKey, this.name, {
      didProof,
      ...claims,
    })
    // `bound` is compared with undefined because false is a real choice here and must reach
    // `write`.
    return this.write(chatId, at, join, {
      key,
      ...(bound !== undefined && { bound }),
      ...(id && { id }),
    })
  }

  /**
   * Only the invitee's DID is read, so another Author or a plain object will do.
   */
  invite(
    chatId: string,
    at: ChatSeconds,
    invitee: { did: string },
    claims: Parameters<typeof build.buildInviteEnvelope>[2] = {},
    options?: WritingOptions,
  ): Promise<TransportEnvelope> {
    return this.write(chatId, at, build.buildInviteEnvelope(this.did, invitee.did, claims), options)
  }

  leave(chatId: string, at: ChatSeconds, options?: WritingOptions): Promise<TransportEnvelope> {
    return this.write(chatId, at, build.buildLeaveEnvelope(this.did), options)
  }

  remove(
    chatId: string,
    at: ChatSeconds,
    member: { did: string },
    options?: WritingOptions,
  ): Promise<TransportEnvelope> {
    return this.write(chatId, at, build.buildRemoveEnvelope(this.did, member.did), options)
  }

  say(
    chatId: string,
    at: ChatSeconds,
    text: string,
    options?: WritingOptions,
  ): Promise<TransportEnvelope> {
    return this.write(chatId, at, build.buildMessageEnvelope(this.did, text), options)
  }

  /** Creates a key rotation event signed with the old hot key, and switches to the new key. */
  async changeKey(chatId: string, at: ChatSeconds): Promise<TransportEnvelope> {
    const before = this.hot
    const next = await newBase64KeyPair()
    const { signature, coldPublicKey } = await this.vouchFor(next)
    const change = build.buildKeyRotationEnvelope(
      this.did,
      before.publicKey,
      next.publicKey,
      signature,
      coldPublicKey,
    )
    const envelope = await this.write(chatId, at, change)
    // Switched only after the write, which signs with the current hot key by default: the rotation
    // must carry the old key's signature. If the write fails, the author keeps the old key.
    this.hot = next
    return envelope
  }

  /**
   * Signs the event as it stands. Unlike `write`, it adds no content hash and does not bind the
   * event to a chat or time.
   */
  sign(event: ProtocolEvent) {
    return envelopeSigner.sign(event, this.hot.privateKey)
  }

  /**
   * Used for both joins and key rotations. The cold key never changes here, so it can vouch for
   * each new hot key.
   */
  vouchFor({ publicKey }: Base64KeyPair) {
    const { cold } = this.identity
    return proveDidOwnership(this.did, publicKey, cold.privateKey, cold.publicKey)
  }

  /**
   * Signed with the hot key of the moment, so a token made before changeKey carries the old key's
   * signature.
   */
  token(chatId: string): Promise<string> {
    return createInviteToken(chatId, this.did, this.hot.privateKey)
  }
}

/**
 * Signs nothing, so the metadata must be signed already, and for a bound event with the same chat,
 * id and time as given here. `p` is left out when there is no content.
 */
export const envelopeOf = (
  chatId: string,
  at: ChatSeconds,
  id: string,
  metadata: ProtocolEvent,
  content?: EventContent | null,
): TransportEnvelope => ({
  v: 3,
  id,
  c: chatId,
  ts: dateAt(at).getTime() * 1000,
  e: encodePayload(metadata),
  ...(content && { p: encodePayload(content) }),
})

/**
 * The assertion checks nothing at run time, so the envelope must hold a readable event.
 */
export const decodeEvent = ({ e }: TransportEnvelope): ProtocolEvent => readEvent(decodePayload(e))!

export const decodeMessage = (envelope: TransportEnvelope): MessageView =>
  eventToMessage(
    decodeEvent(envelope),
    envelope.p ? (decodePayload(envelope.p) as EventContent) : null,
    envelope,
  )!

/**
 * Derives the stream from the event type, and the chunk from the chat, stream and time. The row
 * starts as not materialized, and `take` marks it once the event is accepted and its message
 * saved.
 */
export function rawEventOf(envelope: TransportEnvelope): RawEventRow {
  const { id, c: chatId, ts: timestamp } = envelope
  const { T: envelopeType } = decodeEvent(envelope)
  const streamType = classifyStream(envelopeType)
  // Turns microseconds back into the milliseconds that Date expects.
  const wallClockTime = new Date(timestamp / 1000)
  return {
    id,
    chatId,
    streamType,
    envelopeType,
    timestamp,
    wallClockTime,
    envelope: JSON.stringify(envelope),
    chunkId: computeChunkId(chatId, streamType, wallClockTime),
    materialized: false,
  }
}

/** A test device that processes a chat's membership events as if they had just been received. */
export class ChatDevice {
  /**
   * Each device gets a database name of its own, so several can run in one test without sharing
   * data. The fields are initialized from top to bottom, so the database must come before the
   * parts that use it.
   */
  readonly db = new ChatDatabase(`device-${opaqueId()}`)
  readonly chatKeys = new ChatKeyManager(this.db)
  readonly pending = new HotKeyPending()
  readonly state: ChatState = createChatState()
  readonly sources = new MembershipSources(this.db, this.chatKeys)
  readonly processor: MembershipProcessor

  constructor() {
    const { db, sources, chatKeys, pending, state } = this
    const { eventStore } = state
    this.processor = new MembershipProcessor({ db, sources, chatKeys, eventStore, pending })
  }

  /** Creates the chat's row, which must exist before its first event is processed. */
  async open(chatId: string): Promise<void> {
    await this.db.chats.put(newChatRow(chatId))
  }

  /**
   * Stores the events without applying them. `syncedAt` is the present time, while `timestamp`
   * stays the event's own.
   */
  async log(...envelopes: TransportEnvelope[]): Promise<void> {
    const received = envelopes.map((envelope) => ({
      ...rawEventOf(envelope),
      syncedAt: new Date(),
    }))
    await this.db.saveRawEventsTracked(received)
  }

  /** Logs and applies one event. An accepted event is also added to the timeline. */
  async take(envelope: TransportEnvelope): Promise<MembershipResult> {
    await this.log(envelope)
    const message = decodeMessage(envelope)
    const result = await this.processor.processMessage(message)
    // An event that is rejected or deferred stays in the log as not materialized and adds no
    // message.
    if (!result.accepted) return result
    await this.db.saveMessage(message)
    await this.db.markEventsMaterialized([envelope.id])
    return result
  }

  /** Applies events in order, retrying the deferred ones until no more progress is made. */
  async takeAll(envelopes: readonly TransportEnvelope[]): Promise<void> {
    let waiting = envelopes
    // Each pass keeps only the retryable events, and the loop ends when a pass has not made the
    // list shorter. If a join comes before the genesis it needs, the first pass cuts the list from
    // 2 to 1 and the second to 0. Events still waiting at the end are dropped without an error.
    for (let before = Infinity; waiting.length && waiting.length < before;) {
      before = waiting.length
      const still: TransportEnvelope[] = []
      for (const envelope of waiting)
        if ((await this.take(envelope)).retryable) still.push(envelope)
      waiting = still
    }
  }

  /**
   * Asks only for the verdict, and neither logs the event nor passes it to the processor.
   */
  judge(envelope: TransportEnvelope): Promise<TrustVerdict> {
    return this.sources.verifier.verify(decodeEvent(envelope), envelope)
  }

  /**
   * Finds the user's rows by DID and then picks the one for this chat. The result is undefined if
   * there is none.
   */
  async seat(chatId: string, { did }: { did: string }) {
    const seats = await this.db.chatIntroductions.where({ avatarDid: did }).toArray()
    return seats.find((seat) => seat.chatId === chatId)
  }
}
