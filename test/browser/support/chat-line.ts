/*
 * Gives browser tests people who hold a conversation over a running relay, with signing,
 * encryption and verification done by the app's own modules. What one line says is text that
 * another can `hear`, which yields the opened event and a verdict; `apply` then carries it into
 * the hearer's log and seats. Sealing reads those seats to find its recipients, so a line that has
 * not applied a join does not yet encrypt for the newcomer. `foundChat` brings a group to the
 * point where everyone is seated.
 */
import { Visitor } from '@dev/relay/visitor'
import { buildJoinEnvelope } from '@/protocol/events/builders'
import { opaqueId } from '@/protocol/encoding'
import {
  contentHashHolds,
  decodePayload,
  type EventContent,
  isEncodedPayload,
  type PackedEvent,
  packSignedPayload,
  readEvent,
  readTransport,
} from '@/protocol/events/envelope'
import { ProtocolV3Adapter } from '@/protocol/events/messages'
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
 * What `read` makes of one text. A verdict of any kind is passed along for the test to judge, and
 * `content` is null for an unencrypted event that came without one.
 */
export interface Heard {
  transport: TransportEnvelope
  metadata: ProtocolEvent
  content: EventContent | null
  verdict: TrustVerdict
}

/** The event as the timeline would show it. */
export const shown = ({ metadata, content, transport }: Heard): MessageView | null =>
  ProtocolV3Adapter.envelopeToMessage(metadata, content, transport)

/** One person in one chat over the relay: events leave as text, and come in opened and judged. */
export class ChatLine {
  /**
   * Reached only through `open`, which makes sure that the relay connection is in the chat before
   * a line exists.
   */
  private constructor(
    readonly person: Person,
    readonly chatId: string,
    readonly mode: EncryptionMode,
    private readonly relay: Visitor,
  ) {}

  static async open(
    person: Person,
    chatId: string,
    mode: EncryptionMode,
    relayUrl: string,
  ): Promise<ChatLine> {
    // The socket has to be open before the chat can be entered. The line keeps what `enter`
    // returns and not the first visitor.
    const visitor = await new Visitor(new WebSocket(relayUrl)).opened()
    return new ChatLine(person, chatId, mode, await visitor.enter(chatId))
  }

  /**
   * Ends the person as well as the connection, since their database is deleted. Read what a test
   * still needs from it before closing.
   */
  async close(): Promise<void> {
    this.relay.close()
    await this.person.db.delete()
  }

  /** Seals an event as the envelope's text. */
  async seal(event: ProtocolEvent): Promise<string> {
    const { chatId } = this
    // Chosen before packing, because the same id and time are bound into the payload and then
    // written on the envelope.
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
    // In this mode the content stays readable, and only a signature by the hot key is added to the
    // metadata.
    if (mode === 'none')
      return packSignedPayload(event, { chatId, ...binding }, (metadata) =>
        person.hot.signMetadata(avatarId, metadata),
      )
    const own = { avatarDid: person.did, hotPublicKey: await person.hotPublicKey() }
    // Recipients come from this person's own seats, so two people can encrypt for different groups
    // until both have applied the same events.
    const seats = await person.db.chatIntroductions.where({ chatId }).toArray()
    // People who left are skipped. The person's own seat is skipped too, since `own` brings the
    // current key and would otherwise be listed twice.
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

  /** Sends a text and waits until the relay has taken it. */
  async send(text: string): Promise<string> {
    this.relay.say(text)
    // Any ack ends the wait, whichever text it belongs to, so two sends at once on one line could
    // take each other's.
    await this.relay.next('ack')
    return text
  }

  async say(event: ProtocolEvent): Promise<string> {
    return this.send(await this.seal(event))
  }

  /** Waits until this very text has come over the relay, then opens it. */
  async hear(text: string): Promise<Heard> {
    // The empty loop discards everything that comes before the wanted text. A test that needs two
    // events must hear the earlier one first, or it is gone.
    while ((await this.relay.next('envelope')).text !== text);
    return this.read(text)
  }

  async read(text: string): Promise<Heard> {
    const transport = readTransport(JSON.parse(text))!
    const { metadata, content } = await this.opened(transport)
    // Taken from the chat's mode, so the verifier learns what this chat uses and not what form the
    // envelope happened to have.
    const wasEncrypted = this.mode !== 'none'
    const verdict = await this.person.verifier.verify(metadata, transport, { wasEncrypted })
    return { transport, metadata, content, verdict }
  }

  private async opened(transport: TransportEnvelope) {
    const { e, p } = transport
    // Encoded payloads are the unencrypted form and are decoded on the spot. Decryption needs the
    // person's own keys and reader.
    if (!isEncodedPayload(e))
      return this.person.encryption.decryptEnvelope(transport, this.chatId, this.person.reader)
    const metadata = readEvent(decodePayload(e))!
    const content = p === undefined ? null : (decodePayload(p) as EventContent)
    // Content travels beside the signed metadata, so it is checked against the hash in there, with
    // the raw `p` at hand. A mismatch ends in an error and not in a verdict.
    if (!contentHashHolds(metadata, content, p)) throw new Error('The content was changed')
    return { metadata, content }
  }

  /** Joins, and is seated by everybody. */
  async join(lines: readonly ChatLine[]): Promise<void> {
    const { cold, did, avatar, name } = this.person
    const hotPublicKey = await this.person.hotPublicKey()
    // `cold` proves the tie between the DID and the hot key, and the proof travels inside the join
    // event.
    const didProof = await cold.proveOwnership(avatar.id, did, hotPublicKey)
    const text = await this.say(buildJoinEnvelope(did, hotPublicKey, name, { didProof }))
    // Waits for each line in turn, so when `join` returns, all the given lines have seated the
    // newcomer. Lines that were not passed in know nothing of it.
    for (const line of lines) await line.apply(await line.hear(text))
  }

  /** Keeps an event, and writes into the seats what it says of its sender. */
  async apply({ metadata: event, transport }: Heard): Promise<void> {
    const { person, chatId } = this
    // Every event is logged, also those that change no seat.
    person.log.push({ chatId, event })
    // Derived from the envelope's microseconds, so all hearers record the same moment however late
    // they hear the event.
    const hotKeyAt = microsToDate(transport.ts)
    const seat = (change: object) => person.seat(chatId, { did: event.S }, change)
    if (event.T === 'J') await seat({ hotPublicKey: String(event.pk), hotKeyAt, isActive: true })
    // The key is left in place, but `pack` skips the seat from now on because it is inactive.
    if (event.T === 'L') await seat({ isActive: false, leftAt: hotKeyAt })
    // Only a key change goes on from here. It carries the new key in `npk`, while a join has its
    // key in `pk`.
    if (event.T !== 'K') return
    // The seat is written first, so that those told of the change below find the new key in it.
    await seat({ hotPublicKey: String(event.npk), hotKeyAt })
    person.pending.notifySeatKeyChanged(chatId, event.S)
  }
}

/** The first person founds a chat and hands the others its keys; then all join. */
export async function foundChat(
  relayUrl: string,
  chatType: ChatType,
  mode: EncryptionMode,
  names: readonly string[],
): Promise<ChatLine[]> {
  const people = await Promise.all(names.map((name) => Person.named(name)))
  // `guest` is undefined if only one name is given, which matters only for a direct chat, where it
  // becomes the target.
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
  // Only the founder generates keys. The others import these same ones, since keys of their own
  // would not open the founder's events.
  if (mode !== 'none') await founder.chatKeys.generateDualKeys(chatId)

  const lines: ChatLine[] = []
  for (const person of people) {
    // The keys are handed over before the person's line opens, so they are there when the first
    // event arrives.
    if (person !== founder && mode !== 'none') await handKeys(founder, person, chatId)
    const line = await ChatLine.open(person, chatId, mode, relayUrl)
    lines.push(line)
  }
  // Joining starts only when every line is open, and one join is finished before the next begins.
  // For two people that makes four applied events, two on each line.
  for (const line of lines) await line.join(lines)
  return lines
}

/**
 * Copies both keys of the chat from one person's store to another's without using the relay.
 * `from` must already hold them.
 */
export async function handKeys(from: Person, to: Person, chatId: string): Promise<void> {
  const options = { purpose: 'invite', confirmed: true } as const
  const { metaKey, contentKey } = await from.chatKeys.exportDualKeys(chatId, options)
  await to.chatKeys.importDualKeys(chatId, metaKey, contentKey)
}
