import { spotOf } from './calls'
import { isEphemeralType, safeMessageFormat, safeQuote } from '../codes'
import { shortDidLabel } from '../crypto/did'
import { isNonEmptyString, isRecord, omitNullish } from '../encoding'
import { isEncodedPayload, mergeEnvelope, wrappedKeysOf, type EventContent } from './envelope'
import { microsToDate, truncateClockOffset } from '../time'
import type {
  CallFacts,
  EncryptionMode,
  ForwardedFrom,
  MessageView,
  ProtocolEvent,
  StickerMeta,
  TechnicalData,
  TransportEnvelope,
} from '../types'

/** As much of an envelope as a message record is made from. */
export type EnvelopeFacts = Pick<TransportEnvelope, 'id' | 'c' | 'ts' | 'e'> &
  Partial<Pick<TransportEnvelope, 'p' | 'k'>>

interface Place {
  chatId: string
  at: Date
}
type Content = EventContent | null | undefined
type Facts = Partial<MessageView> & Pick<MessageView, 'type' | 'content'>
type Reader = (event: ProtocolEvent, content: Content, place: Place) => Facts

/** The message that an opened event becomes, or null. Members of a wrong kind count as missing. */
export function messageOfEvent(
  metadata: ProtocolEvent,
  content: Content,
  envelope: EnvelopeFacts,
): MessageView | null {
  const read = READERS.get(metadata.T)
  if (!read) {
    if (!isEphemeralType(metadata.T))
      console.warn('[ProtocolV3Adapter] Unknown envelope type, skipping:', metadata.T)
    return null
  }
  const createdAt = microsToDate(envelope.ts)
  const offset = numberIn(metadata.o)
  return {
    id: envelope.id,
    chatId: envelope.c,
    senderAvatarId: metadata.S,
    createdAt,
    ts: envelope.ts,
    ...(offset !== undefined && { clockOffset: truncateClockOffset(offset) }),
    status: 'sent',
    encryptionLevel: encryptionLevel(metadata, envelope),
    ...(!content && envelope.p && { undecrypted: true }),
    ...read(metadata, content, { chatId: envelope.c, at: createdAt }),
  }
}

/** What the envelope itself shows. Wrapped keys beside an open part protect nothing. */
function encryptionLevel(metadata: ProtocolEvent, envelope: EnvelopeFacts): EncryptionMode {
  if (isEncodedPayload(envelope.e)) return 'none'
  return wrappedKeysOf(metadata, envelope).length ? 'enhanced' : 'basic'
}

const textIn = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : undefined
const filledIn = (value: unknown): string | undefined =>
  isNonEmptyString(value) ? value : undefined
const numberIn = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined
const textsIn = (value: unknown): string[] | undefined =>
  Array.isArray(value) ? value.filter(isNonEmptyString) : undefined

// Messages

function readMessage(event: ProtocolEvent, content: Content): Facts {
  const replyToId = filledIn(event.t)
  const common = omitNullish({
    replyToId,
    quote: replyToId && safeQuote(content?.q),
    fileRefs: textsIn(event.fr),
    csg: event.csg,
  })
  const text = textIn(content?.m) ?? ''
  const stickerMeta = stickerIn(content?.sm) ?? stickerIn(event.sm)

  if (isRecord(content?.fw))
    return {
      type: 'forward',
      content: text,
      forwardedFrom: originIn(content.fw),
      ...(stickerMeta && { stickerMeta }),
      ...common,
    }
  if (stickerMeta) return { type: 'sticker', content: '', stickerMeta, ...common }
  return { type: 'text', content: text, ...formatIn(content), ...common }
}

const formatIn = (content: Content) => omitNullish({ format: safeMessageFormat(content?.mf) })

const stickerIn = (value: unknown): StickerMeta | undefined =>
  isRecord(value) && isNonEmptyString(value.pk) && isNonEmptyString(value.sk)
    ? { ...value, pk: value.pk, sk: value.sk }
    : undefined

function originIn(fw: Record<string, unknown>): ForwardedFrom {
  const ts = numberIn(fw.ts)
  return omitNullish({
    originalMessageId: textIn(fw.mid),
    originalSenderId: textIn(fw.s),
    originalSenderName: textIn(fw.sn),
    originalTimestamp: ts === undefined ? undefined : microsToDate(ts),
    originalChatId: textIn(fw.cid),
    originalChatName: textIn(fw.cn),
    originalContentSig: fw.cs,
  })
}

const readEdit: Reader = (event, content) => ({
  type: 'message_edit',
  content: textIn(content?.m) ?? '',
  ...formatIn(content),
  ...omitNullish({ targetMessageId: textIn(event.t) }),
})

const readDeletion: Reader = (event) => ({
  type: 'message_delete',
  content: '',
  ...omitNullish({ targetMessageId: textIn(event.t) }),
})

// Membership and system lines

type FactsReader = (event: ProtocolEvent, content: Content, at: Date) => TechnicalData

/** A record whose facts are read by `factsOf`, shown as `lineOf` words them. */
const system =
  (
    type: string,
    factsOf: FactsReader,
    lineOf: (facts: TechnicalData) => string = () => '',
  ): Reader =>
  (event, content, { chatId, at }) => {
    const facts = factsOf(event, content, at)
    return { type, content: lineOf(facts), technicalData: { type, chatId, ...facts } }
  }

const isBound = (event: ProtocolEvent): boolean => typeof event.tb === 'number'

const didProofIn = ({ cpk, cps }: ProtocolEvent) =>
  isNonEmptyString(cpk) && isNonEmptyString(cps)
    ? { coldPublicKey: cpk, signature: cps }
    : undefined

const joinFacts: FactsReader = (event, content, timestamp) =>
  omitNullish({
    avatarDid: event.S,
    avatarName: filledIn(content?.n) ?? filledIn(event.n),
    hotPublicKey: textIn(event.pk),
    timestamp,
    inviteToken: textIn(event.it),
    avatarImage: textIn(content?.img),
    avatarImageFile: textIn(content?.imf),
    avatarLanguage: textIn(content?.lg),
    mutedUntil: numberIn(event.mu),
    // Set by the join check, never by the joiner.
    inviterDid: textIn(event._inviterDid),
    didProof: didProofIn(event),
    mailboxPublicKey: textIn(event.mb),
    bound: isBound(event),
    keyProofs: event.kp,
  })

const leaveFacts: FactsReader = (event, _, timestamp) => ({
  participantDid: event.S,
  timestamp,
  bound: isBound(event),
})

const inviteFacts: FactsReader = (event, _, timestamp) =>
  omitNullish({
    inviterDid: event.S,
    avatarDid: textIn(event.p),
    participantDid: textIn(event.p),
    hotPublicKey: textIn(event.ppk),
    participantPublicKey: textIn(event.ppk),
    avatarName: textIn(event.n),
    role: textIn(event.rl),
    timestamp,
    bound: isBound(event),
  })

const removalFacts: FactsReader = (event, _, timestamp) =>
  omitNullish({
    participantDid: textIn(event.p),
    removedBy: event.S,
    timestamp,
    bound: isBound(event),
  })

const keyRotationFacts: FactsReader = (event, _, timestamp) =>
  omitNullish({
    avatarDid: event.S,
    previousHotPublicKey: textIn(event.opk),
    newHotPublicKey: textIn(event.npk),
    coldKeyProof: textIn(event.rs),
    coldPublicKey: textIn(event.cpk),
    timestamp,
    bound: isBound(event),
  })

const chatKeyRotationFacts: FactsReader = (event) =>
  omitNullish({
    avatarDid: event.S,
    newVersion: numberIn(event.nv),
    keyEpoch: textIn(event.ke),
    reason: textIn(event.rs),
  })

const genesisFacts: FactsReader = (event) =>
  omitNullish({
    avatarDid: event.S,
    chatName: textIn(event.cn),
    chatType: textIn(event.ct),
    chatAvatar: textIn(event.ca),
    chatPictureFile: textIn(event.imf),
    targetDid: textIn(event.td),
    isCreator: true,
    hotPublicKey: textIn(event.pk),
    encryptionMode: textIn(event.em),
    inviteMode: textIn(event.im),
    bindingVersion: numberIn(event.bv),
  })

const chatMetadataFacts: FactsReader = (event, _, timestamp) =>
  omitNullish({
    avatarDid: event.S,
    chatName: textIn(event.cn),
    chatAvatar: textIn(event.ca),
    chatPictureFile: textIn(event.imf),
    timestamp,
    changedAt: numberIn(event.cat),
    classFields: omitNullish({ ct: event.ct, em: event.em, im: event.im, td: event.td }),
    keyProofs: event.kp,
    hotPublicKey: textIn(event.pk),
    didProof: didProofIn(event),
  })

const accessFacts: FactsReader = (event) =>
  omitNullish({ inviteMode: textIn(event.im), bound: isBound(event) })

const joinLine = ({ avatarName, avatarDid = '' }: TechnicalData): string =>
  `${avatarName ?? shortDidLabel(avatarDid)} joined the chat`

// Calls

const readCall =
  (type: 'call' | 'call_participation', read: (event: ProtocolEvent, at: number) => object) =>
  (metadata: ProtocolEvent, content: Content, { chatId, at }: Place): Facts => {
    const event = mergeEnvelope(metadata, content)
    const call: CallFacts = {
      cid: textIn(event.cid) ?? '',
      chatId,
      initiator: '',
      startedAt: at.getTime(),
      media: 'audio',
      participants: [],
      ...read(event, at.getTime()),
    }
    return { type, content: '', call }
  }

const offerOf = (event: ProtocolEvent): Partial<CallFacts> => ({
  initiator: event.S,
  media: event.md === 'video' ? 'video' : 'audio',
})

const entryOf = (event: ProtocolEvent): Partial<CallFacts> => ({
  participants: [event.S],
  spots: [spotOf(event.S, textIn(event.D))],
})

const exitOf = (event: ProtocolEvent): Partial<CallFacts> => ({
  ...entryOf(event),
  leftSpots: [spotOf(event.S, textIn(event.D))],
  leftDeliberately: [event.S],
})

const endOf = (event: ProtocolEvent, at: number): Partial<CallFacts> => ({
  startedAt: numberIn(event.st) ?? at,
  durationSec: numberIn(event.dur) ?? 0,
  participants: textsIn(event.ps) ?? [],
  endedTs: at,
})

const READERS: ReadonlyMap<string, Reader> = new Map([
  ['M', readMessage],
  ['E', readEdit],
  ['D', readDeletion],
  ['J', system('avatar_introduction', joinFacts, joinLine)],
  ['L', system('leave', leaveFacts, () => 'left the chat')],
  ['I', system('invite', inviteFacts, ({ avatarDid = '' }) => `invited ${avatarDid}`)],
  ['R', system('participant_removed', removalFacts)],
  ['K', system('key_rotation', keyRotationFacts)],
  ['CK', system('chat_key_rotation', chatKeyRotationFacts)],
  ['G', system('genesis', genesisFacts, ({ chatName = '' }) => chatName)],
  ['CM', system('chat_metadata', chatMetadataFacts)],
  ['AC', system('access_change', accessFacts)],
  ['CO', readCall('call', offerOf)],
  ['CN', readCall('call_participation', entryOf)],
  ['CX', readCall('call_participation', exitOf)],
  ['CE', readCall('call', endOf)],
  ['CR', readCall('call', (event) => ({ rejectedBy: [event.S] }))],
])
