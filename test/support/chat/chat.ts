import { createChatState, type ChatState } from '@/chat/state'
import type { MembershipResult } from '@/chat/membership/context'
import { getMembershipProcessor, type MembershipProcessor } from '@/chat/membership/processor'
import { getSignatureVerifier } from '@/chat/membership/sources'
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
import { messageOfEvent } from '@/protocol/events/message-views'
import { envelopeSigner } from '@/protocol/crypto/signatures'
import { computeChunkId } from '@/protocol/time'
import type { MessageView, ProtocolEvent, TransportEnvelope, TrustVerdict } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import type { RawEventRow } from '@/storage/schema'
import { type KeyTexts, newIdentity, newKeyTexts, type TestIdentity } from '../identity'

/** Seconds after the first event of a test chat. */
export type Moment = number

const START_MS = Date.UTC(2024, 0, 1)
export const dateAt = (moment: Moment): Date => new Date(START_MS + moment * 1000)

interface WritingOptions {
  /** Older events name neither the chat nor the time that they were signed for. */
  bound?: boolean
  id?: string
  /** Signs with another key than the present one. */
  key?: KeyTexts
}

interface JoiningOptions extends WritingOptions, build.JoinOptions {
  /** Leaves out the cold key's word for the hot key. */
  proof?: boolean
}

/** Somebody who writes signed chat events. Nothing is sealed. */
export class Author {
  private constructor(
    readonly name: string,
    readonly identity: TestIdentity,
    public hot: KeyTexts = identity.hot,
  ) {}

  static async named(name: string): Promise<Author> {
    return new Author(name, await newIdentity())
  }

  get did(): string {
    return this.identity.did
  }

  /** Founds a chat. */
  async found(
    parameters: Partial<GenesisParameters> = {},
  ): Promise<{ chatId: string; genesis: TransportEnvelope }> {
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
    return { chatId, genesis: envelopeOf(chatId, 0, opaqueId(), genesis) }
  }

  async write(
    chatId: string,
    at: Moment,
    event: ProtocolEvent,
    { bound = true, id = opaqueId(), key = this.hot }: WritingOptions = {},
  ): Promise<TransportEnvelope> {
    const { metadata, content } = splitEnvelope(event)
    const hashed = { ...metadata, ...(content && { ph: hashPayloadJson(content) }) }
    const ts = dateAt(at).getTime() * 1000
    const placed = bound ? bindEnvelope(hashed, { chatId, id, ts }) : hashed
    return envelopeOf(chatId, at, id, await envelopeSigner.sign(placed, key.privateKey), content)
  }

  async join(chatId: string, at: Moment, options: JoiningOptions = {}): Promise<TransportEnvelope> {
    const { proof = true, bound, id, key = this.hot, ...claims } = options
    const didProof = proof ? await this.vouchFor(key) : undefined
    const join = build.buildJoinEnvelope(this.did, key.publicKey, this.name, {
      didProof,
      ...claims,
    })
    return this.write(chatId, at, join, {
      key,
      ...(bound !== undefined && { bound }),
      ...(id && { id }),
    })
  }

  invite(
    chatId: string,
    at: Moment,
    invitee: { did: string },
    claims: Parameters<typeof build.buildInviteEnvelope>[2] = {},
    options?: WritingOptions,
  ): Promise<TransportEnvelope> {
    return this.write(chatId, at, build.buildInviteEnvelope(this.did, invitee.did, claims), options)
  }

  leave(chatId: string, at: Moment, options?: WritingOptions): Promise<TransportEnvelope> {
    return this.write(chatId, at, build.buildLeaveEnvelope(this.did), options)
  }

  remove(
    chatId: string,
    at: Moment,
    member: { did: string },
    options?: WritingOptions,
  ): Promise<TransportEnvelope> {
    return this.write(chatId, at, build.buildRemoveEnvelope(this.did, member.did), options)
  }

  say(
    chatId: string,
    at: Moment,
    text: string,
    options?: WritingOptions,
  ): Promise<TransportEnvelope> {
    return this.write(chatId, at, build.buildMessageEnvelope(this.did, text), options)
  }

  /** Announces a new hot key, signed with the one before, and uses it from then on. */
  async changeKey(chatId: string, at: Moment): Promise<TransportEnvelope> {
    const before = this.hot
    const next = await newKeyTexts()
    const { signature, coldPublicKey } = await this.vouchFor(next)
    const change = build.buildKeyRotationEnvelope(
      this.did,
      before.publicKey,
      next.publicKey,
      signature,
      coldPublicKey,
    )
    const envelope = await this.write(chatId, at, change)
    this.hot = next
    return envelope
  }

  sign(event: ProtocolEvent) {
    return envelopeSigner.sign(event, this.hot.privateKey)
  }

  vouchFor({ publicKey }: KeyTexts) {
    const { cold } = this.identity
    return proveDidOwnership(this.did, publicKey, cold.privateKey, cold.publicKey)
  }

  token(chatId: string): Promise<string> {
    return createInviteToken(chatId, this.did, this.hot.privateKey)
  }
}

export const envelopeOf = (
  chatId: string,
  at: Moment,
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

export const eventIn = ({ e }: TransportEnvelope): ProtocolEvent => readEvent(decodePayload(e))!

export const messageIn = (envelope: TransportEnvelope): MessageView =>
  messageOfEvent(
    eventIn(envelope),
    envelope.p ? (decodePayload(envelope.p) as EventContent) : null,
    envelope,
  )!

export function rawEventOf(envelope: TransportEnvelope): RawEventRow {
  const { id, c: chatId, ts: timestamp } = envelope
  const { T: envelopeType } = eventIn(envelope)
  const streamType = classifyStream(envelopeType)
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

/** A device that takes in the events of a chat, as it does when they arrive. */
export class ChatDevice {
  readonly db = new ChatDatabase(`device-${opaqueId()}`)
  readonly chatKeys = new ChatKeyManager(this.db)
  readonly pending = new HotKeyPending()
  readonly state: ChatState = createChatState()
  readonly processor: MembershipProcessor

  constructor() {
    const { chatKeys, pending, state } = this
    const { eventStore } = state
    this.processor = getMembershipProcessor(this.db, { eventStore, chatKeys, pending })
  }

  /** Makes the row of a chat, which is there before its first event. */
  async open(chatId: string): Promise<void> {
    await this.db.chats.put({
      id: chatId,
      name: '',
      createdAt: new Date(),
      lastActivity: new Date(),
      unreadCount: 0,
      isArchived: false,
      isPinned: false,
    })
  }

  async log(...envelopes: TransportEnvelope[]): Promise<void> {
    await this.db.saveRawEventsTracked(envelopes.map(rawEventOf))
  }

  /** Logs and applies one event. What is accepted also gets its line in the timeline. */
  async take(envelope: TransportEnvelope): Promise<MembershipResult> {
    await this.log(envelope)
    const message = messageIn(envelope)
    const result = await this.processor.processMessage(message)
    if (!result.accepted) return result
    await this.db.saveMessage(message)
    await this.db.markEventsMaterialized([envelope.id])
    return result
  }

  /** Applies events in the given order, and again those that wait, until nothing more comes of it. */
  async takeAll(envelopes: readonly TransportEnvelope[]): Promise<void> {
    let waiting = envelopes
    for (let before = Infinity; waiting.length && waiting.length < before;) {
      before = waiting.length
      const still: TransportEnvelope[] = []
      for (const envelope of waiting)
        if ((await this.take(envelope)).retryable) still.push(envelope)
      waiting = still
    }
  }

  judge(envelope: TransportEnvelope): Promise<TrustVerdict> {
    return getSignatureVerifier(this.db).verify(eventIn(envelope), envelope)
  }

  async seat(chatId: string, { did }: { did: string }) {
    const seats = await this.db.chatIntroductions.where({ avatarDid: did }).toArray()
    return seats.find((seat) => seat.chatId === chatId)
  }
}
