/*
 * Lets a test act as several users who talk through a real relay with real keys. An event is
 * sealed to text, sent, awaited on each connection, opened and verified, and then applied to that
 * person's log and seats. Those seats decide for whom the person's next event is encrypted, so
 * joins must be applied before later events are sealed. `createJoinedChat` does this setup in the
 * needed order and returns one connection per name.
 */
import { RawClient } from '@dev/relay/raw-client'
import { buildJoinEnvelope } from '@/protocol/events/builders'
import { opaqueId } from '@/protocol/encoding'
import {
  contentHashMatches,
  decodePayload,
  type EventContent,
  isEncodedPayload,
  type PackedEvent,
  packSignedPayload,
  readEvent,
  readTransport,
} from '@/protocol/events/envelope'
import { ProtocolV3Adapter } from '@/protocol/events/protocol-adapter'
import { microsToDate, nowMicroseconds } from '@/protocol/time'
import type {
  ChatType,
  EncryptionMode,
  MessageView,
  ProtocolEvent,
  TransportEnvelope,
  TrustVerdict,
} from '@/protocol/types'
import { genesisBuilder } from '@/protocol/events/genesis'
import { Person } from '../../support/person'

/**
 * The verdict is only reported: `apply` does not look at it, so a test that cares has to check it.
 * In an unencrypted chat, `content` is null when the envelope has no content payload.
 */
export interface ReceivedEvent {
  transport: TransportEnvelope
  metadata: ProtocolEvent
  content: EventContent | null
  verdict: TrustVerdict
}

/** Converts a received event to its timeline row. */
export const toTimelineRow = ({
  metadata,
  content,
  transport,
}: ReceivedEvent): MessageView | null =>
  ProtocolV3Adapter.envelopeToMessage(metadata, content, transport)

/**
 * One user's connection to one chat. Encrypts and sends events, and decrypts and verifies received
 * ones.
 */
export class ChatConnection {
  /**
   * Private, so that a connection comes from `open` and its client has already entered the chat.
   */
  private constructor(
    readonly person: Person,
    readonly chatId: string,
    readonly mode: EncryptionMode,
    private readonly relay: RawClient,
  ) {}

  static async open(
    person: Person,
    chatId: string,
    mode: EncryptionMode,
    relayUrl: string,
  ): Promise<ChatConnection> {
    const visitor = await new RawClient(new WebSocket(relayUrl)).opened()
    return new ChatConnection(person, chatId, mode, await visitor.enter(chatId))
  }

  async close(): Promise<void> {
    // The person's database goes too, so close this only when no other connection of the same
    // person still needs it.
    this.relay.close()
    await this.person.db.delete()
  }

  /** Signs and encrypts an event, and returns the serialized envelope. */
  async seal(event: ProtocolEvent): Promise<string> {
    const { chatId } = this
    // One id and one time go into both the packed payload and the transport around it. Drawing
    // them twice would make the two disagree.
    const binding = { id: opaqueId(), ts: nowMicroseconds() }
    const { encryptedPayload, contentPayload } = await this.pack(event, binding)
    const transport = ProtocolV3Adapter.createTransport(binding.id, chatId, encryptedPayload, {
      ts: binding.ts,
      contentPayload,
    })
    return JSON.stringify(transport)
  }

  private async pack(
    event: ProtocolEvent,
    binding: { id: string; ts: number },
  ): Promise<PackedEvent> {
    const { person, chatId, mode } = this
    const avatarId = person.avatar.id
    // Without encryption there are no recipients to look up; the event is only signed with the hot
    // key.
    if (mode === 'none')
      return packSignedPayload(event, { chatId, ...binding }, (metadata) =>
        person.hot.signMetadata(avatarId, metadata),
      )
    const own = { avatarDid: person.did, hotPublicKey: await person.hotPublicKey() }
    const seats = await person.db.chatIntroductions.where({ chatId }).toArray()
    // The own seat is left out here and the own entry added below with the current hot key. So the
    // sender is a recipient exactly once, even before having a seat or with an old key in it.
    const others = seats.filter((seat) => seat.isActive && seat.avatarDid !== person.did)
    const recipients = await person.encryption.registerKeysFromIntroductions(
      [...others, own],
      chatId,
    )
    return person.encryption.encryptEnvelope(
      event,
      chatId,
      mode,
      { recipients, avatarId, hotKeyPublic: own.hotPublicKey, binding },
      binding.id,
    )
  }

  /** Sends a serialized envelope and waits for the relay's ack. */
  async send(text: string): Promise<string> {
    this.relay.sendText(text)
    // The ack is not matched to the text, so sends on one connection should be awaited one after
    // another.
    await this.relay.next('ack')
    return text
  }

  async sendEvent(event: ProtocolEvent): Promise<string> {
    return this.send(await this.seal(event))
  }

  /** Waits until this exact envelope arrives from the relay, then decrypts and verifies it. */
  async receive(text: string): Promise<ReceivedEvent> {
    // Envelopes that arrive earlier are taken and dropped, so events have to be received in the
    // order in which they come. The comparison is by exact text, not by id.
    while ((await this.relay.next('envelope')).text !== text);
    return this.read(text)
  }

  async read(text: string): Promise<ReceivedEvent> {
    const transport = readTransport(JSON.parse(text))!
    const { metadata, content } = await this.opened(transport)
    const wasEncrypted = this.mode !== 'none'
    const verdict = await this.person.verifier.verify(metadata, transport, { wasEncrypted })
    return { transport, metadata, content, verdict }
  }

  private async opened(transport: TransportEnvelope) {
    const { e, p } = transport
    // The form of `e` decides, not the chat's mode: an encoded payload is read directly, and
    // anything else is decrypted.
    if (!isEncodedPayload(e))
      return this.person.encryption.decryptEnvelope(transport, this.chatId, this.person.reader)
    const metadata = readEvent(decodePayload(e))!
    const content = p === undefined ? null : (decodePayload(p) as EventContent)
    // The signed metadata vouches for the content through its hash. A mismatch throws, so such an
    // event never gets as far as a verdict.
    if (!contentHashMatches(metadata, content, p)) throw new Error('The content was changed')
    return { metadata, content }
  }

  /** Sends a join event and applies it on every given connection. */
  async join(lines: readonly ChatConnection[]): Promise<void> {
    const { cold, did, avatar, name } = this.person
    const hotPublicKey = await this.person.hotPublicKey()
    // The proof covers the same DID and hot key that the join event announces, so both calls must
    // be given the same values.
    const didProof = await cold.proveOwnership(avatar.id, did, hotPublicKey)
    const text = await this.sendEvent(buildJoinEnvelope(did, hotPublicKey, name, { didProof }))
    // The lines take their turns, and the joining connection is usually among them: it seats its
    // own user only when its event comes back from the relay.
    for (const line of lines) await line.apply(await line.receive(text))
  }

  /** Logs an event and updates its sender's seat for a join, leave or key rotation. */
  async apply({ metadata: event, transport }: ReceivedEvent): Promise<void> {
    const { person, chatId } = this
    person.log.push({ chatId, event })
    // The time comes from the envelope and not from the local clock, so every connection stores
    // the same one.
    const hotKeyAt = microsToDate(transport.ts)
    const seat = (change: object) => person.seat(chatId, { did: event.S }, change)
    // A join stores the key and makes the seat active. A leave changes only the activity and the
    // time, so the last key stays in the seat.
    if (event.T === 'J') await seat({ hotPublicKey: String(event.pk), hotKeyAt, isActive: true })
    if (event.T === 'L') await seat({ isActive: false, leftAt: hotKeyAt })
    if (event.T !== 'K') return
    await seat({ hotPublicKey: String(event.npk), hotKeyAt })
    // Called after the new key is in the seat, so whatever waited for the key can find it there.
    await person.pending.notifySeatKeyChanged(chatId, event.S)
  }
}

/** Creates a chat as the first user, shares its keys with the others, and has everyone join. */
export async function createJoinedChat(
  relayUrl: string,
  chatType: ChatType,
  mode: EncryptionMode,
  names: readonly string[],
): Promise<ChatConnection[]> {
  const people = await Promise.all(names.map((name) => Person.named(name)))
  // The cast promises two people, but the guest is read only for a direct chat. Other chat types
  // also work with a single name.
  const [founder, guest] = people as [Person, Person]
  const { chatId } = await genesisBuilder.create(
    {
      creatorDid: founder.did,
      chatName: 'Tea',
      chatType,
      encryptionMode: mode,
      inviteMode: mode === 'none' ? 'open' : 'closed',
      targetDid: chatType === 'direct' ? guest.did : undefined,
      hotPublicKey: await founder.hotPublicKey(),
      poolSlug: 'dev',
    },
    (genesis) => founder.hot.signMetadata(founder.avatar.id, genesis),
  )
  // The keys have to exist before the loop below exports them for the others.
  if (mode !== 'none') await founder.chatKeys.generateDualKeys(chatId)

  const lines: ChatConnection[] = []
  for (const person of people) {
    if (person !== founder && mode !== 'none') await shareChatKeys(founder, person, chatId)
    const line = await ChatConnection.open(person, chatId, mode, relayUrl)
    lines.push(line)
  }
  // All connections are open before the first join, so nobody misses one. With three people, three
  // joins are each received three times, and whoever joins later already has seats for those
  // before.
  for (const line of lines) await line.join(lines)
  return lines
}

export async function shareChatKeys(from: Person, to: Person, chatId: string): Promise<void> {
  // `as const` keeps the purpose a literal type, where a plain object would widen it to string.
  const options = { purpose: 'invite', confirmed: true } as const
  const { metaKey, contentKey } = await from.chatKeys.exportDualKeys(chatId, options)
  await to.chatKeys.importDualKeys(chatId, metaKey, contentKey)
}
