/*
 * Turns a decrypted event and its envelope into the message record that a chat shows. The event's
 * type code picks a reader from a table; the reader checks each field it uses and returns the
 * facts of that type, which are laid over the fields common to all messages. System readers pair a
 * function that extracts facts with one that words them, while call readers first merge content
 * into metadata and then fill in a default call. Values come from other senders, so names, lists
 * and nesting are limited here before screens or the database get them.
 */
import { hasVisibleText } from '@/base/has-visible-text'
import { withoutHiddenControls } from '@/base/without-hidden-controls'
import {
  asFiniteNumber,
  asNonEmptyString,
  asString,
  isNonEmptyString,
  omitNullish,
} from '@/base/values'
import { callEndedBy, MAX_PARTICIPANTS, spotOf } from './calls'
import { isEphemeralType, safeMessageFormat, safeQuote } from '../codes'
import { shortDidLabel } from '../crypto/did'
import { isContentSignature } from '../crypto/signatures'
import { isRecord } from '../encoding'
import {
  isEncodedPayload,
  mergeEnvelope,
  readWrappedKeys,
  relayTimeOf,
  type EventContent,
} from './envelope'
import { isOverlongId } from './event-id'
import { isDuration } from './file-events'
import { areKeyProofs } from './genesis'
import { limitTime, microsToDate } from '../time'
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

/** The envelope fields needed to build a message record. */
export type MessageEnvelopeFields = Pick<TransportEnvelope, 'id' | 'c' | 'ts' | 'e'> &
  Partial<Pick<TransportEnvelope, 'p' | 'k'>>

/**
 * What a reader may take from the envelope. `at` is the limited envelope time, and `id` stands in
 * for a call id that is missing.
 */
interface Place {
  id: string
  chatId: string
  at: Date
}
type Content = EventContent | null | undefined
/**
 * Type and content are mandatory for every reader, because the common part of the message does not
 * set them.
 */
type Facts = Partial<MessageView> & Pick<MessageView, 'type' | 'content'>
type Reader = (event: ProtocolEvent, content: Content, place: Place) => Facts

/**
 * Converts a decrypted event to a message, or returns null if its type has no message form. Fields
 * of the wrong type count as missing.
 */
export function eventToMessage(
  metadata: ProtocolEvent,
  content: Content,
  envelope: MessageEnvelopeFields,
): MessageView | null {
  // The type code comes from the sender. A Map finds nothing for a code such as "constructor",
  // where a plain object would return an inherited member.
  const read = READERS.get(metadata.T)
  if (!read) {
    // Ephemeral types are expected to have no message, so only other codes are worth a warning.
    if (!isEphemeralType(metadata.T))
      console.warn('[ProtocolV3Adapter] Unknown envelope type, skipping:', metadata.T)
    return null
  }
  const ts = limitTime(envelope.ts)
  const createdAt = microsToDate(ts)
  // The recorded offset is the difference to the relay time, not the raw `o`, so it equals what
  // relayTimeOf really subtracted after truncation and limits.
  const hasOffset = asFiniteNumber(metadata.o) !== undefined
  // The reader's facts are spread last, so they win over the common fields. A message is marked
  // undecrypted if the envelope has a content part `p` but no content was passed in.
  return {
    id: envelope.id,
    chatId: envelope.c,
    senderAvatarId: metadata.S,
    createdAt,
    ts,
    ...(hasOffset && { clockOffset: ts - relayTimeOf(metadata, ts) }),
    status: 'sent',
    encryptionLevel: encryptionLevel(metadata, envelope),
    ...(!content && envelope.p && { undecrypted: true }),
    ...read(metadata, content, { id: envelope.id, chatId: envelope.c, at: createdAt }),
  }
}

/**
 * Infers the encryption mode from the envelope. An unencrypted payload is "none" even if it carries
 * wrapped keys.
 */
function encryptionLevel(metadata: ProtocolEvent, envelope: MessageEnvelopeFields): EncryptionMode {
  if (isEncodedPayload(envelope.e)) return 'none'
  // Only entries with string `d` and `k` count, so a list such as [{}] still gives "basic".
  return readWrappedKeys(metadata, envelope).length ? 'enhanced' : 'basic'
}

/**
 * A value that is not an array gives undefined, while an array without usable strings gives an
 * empty list.
 */
const asStringList = (value: unknown): string[] | undefined =>
  Array.isArray(value) ? value.filter(isNonEmptyString) : undefined

/** Screens repeat names in many places, and a name of a megabyte would freeze them. */
const MAX_NAME_CHARS = 256

/** Reads the name of a member or a chat. A name that shows nothing counts as missing. */
export function readName(value: unknown): string | undefined {
  // The cut comes first, so the later steps handle at most 256 characters. A name whose first 256
  // characters are all invisible is therefore missing, even if visible text follows.
  const name = withoutHiddenControls((asString(value) ?? '').slice(0, MAX_NAME_CHARS))
  return hasVisibleText(name) ? name : undefined
}

// Messages

/** Each file id becomes a key of a database index, and 100,000 of them block the page for seconds. */
const MAX_FILE_REFS = 2000

function readFileRefs(value: unknown): string[] | undefined {
  const ids = asStringList(value)?.filter((id) => !isOverlongId(id))
  // Duplicates are removed before the cut, so that repeats do not use up the limit.
  return ids && [...new Set(ids)].slice(0, MAX_FILE_REFS)
}

function readMessage(event: ProtocolEvent, content: Content): Facts {
  // A quote is read only together with a reply target. Without a target both are undefined and
  // left out.
  const replyToId = asNonEmptyString(event.t)
  const common = omitNullish({
    replyToId,
    quote: replyToId && safeQuote(content?.q),
    fileRefs: readFileRefs(event.fr),
    csg: readContentSignature(event.csg),
  })
  const text = asString(content?.m) ?? ''
  // The sticker in the content takes precedence; the one in the metadata serves events that were
  // not split or have no valid sticker in their content.
  const stickerMeta = readSticker(content?.sm) ?? readSticker(event.sm)

  // This must precede the sticker check. A forwarded sticker is then a forward that carries
  // stickerMeta, instead of losing its origin.
  if (isRecord(content?.fw))
    return {
      type: 'forward',
      content: text,
      forwardedFrom: readForwardOrigin(content.fw),
      ...(stickerMeta && { stickerMeta }),
      ...common,
    }
  // A sticker message has no text, so any `m` sent along with it is discarded.
  if (stickerMeta) return { type: 'sticker', content: '', stickerMeta, ...common }
  return { type: 'text', content: text, ...readFormat(content), ...common }
}

const readFormat = (content: Content) => omitNullish({ format: safeMessageFormat(content?.mf) })

/**
 * The maximum nesting depth of a sticker pack invite, twice that of a legitimate one. Comparing
 * very deeply nested objects would overflow the stack.
 */
const PACK_INVITE_MAX_DEPTH = 12

/**
 * Without both `pk` and `sk` there is no sticker, and the message falls back to text. An unusable
 * format or invite costs only that field.
 */
function readSticker(value: unknown): StickerMeta | undefined {
  if (!isRecord(value)) return undefined
  const { pk, sk, format, pi } = value
  if (!isNonEmptyString(pk) || !isNonEmptyString(sk)) return undefined
  const invite = isRecord(pi) && fitsDepth(pi, PACK_INVITE_MAX_DEPTH) ? pi : undefined
  return { pk, sk, ...omitNullish({ format: asString(format), pi: invite }) }
}

/**
 * Counts layers of objects and arrays: with one level, {a: 1} fits but {a: {}} does not. The
 * recursion stops as soon as the levels run out, so a hostile depth cannot overflow the stack here
 * either.
 */
const fitsDepth = (value: unknown, levels: number): boolean =>
  typeof value !== 'object' ||
  value === null ||
  (levels > 0 && Object.values(value).every((each) => fitsDepth(each, levels - 1)))

/**
 * Copies the three known fields one by one, so that anything else in the object is left behind.
 */
const readContentSignature = (value: unknown) =>
  isContentSignature(value) ? { ch: value.ch, sig: value.sig, pub: value.pub } : undefined

/**
 * Every field is optional, so an empty `fw` still yields a forward, with an empty origin. `ts` is
 * in microseconds, like envelope times.
 */
function readForwardOrigin(fw: Record<string, unknown>): ForwardedFrom {
  const ts = asFiniteNumber(fw.ts)
  return omitNullish({
    originalMessageId: asString(fw.mid),
    originalSenderId: asString(fw.s),
    originalSenderName: readName(fw.sn),
    originalTimestamp: ts === undefined ? undefined : microsToDate(ts),
    originalChatId: asString(fw.cid),
    originalChatName: readName(fw.cn),
    originalContentSig: readContentSignature(fw.cs),
  })
}

/**
 * The edit is a message of its own that points to its target. Missing text becomes "", and a
 * missing target is left out rather than refused.
 */
const readEdit: Reader = (event, content) => ({
  type: 'message_edit',
  content: asString(content?.m) ?? '',
  ...readFormat(content),
  ...omitNullish({ targetMessageId: asString(event.t) }),
})

const readDeletion: Reader = (event) => ({
  type: 'message_delete',
  content: '',
  ...omitNullish({ targetMessageId: asString(event.t) }),
})

// Membership and system messages

type FactsReader = (event: ProtocolEvent, content: Content, at: Date) => TechnicalData

/**
 * Creates a reader for a system message: `factsOf` extracts its data and `lineOf` formats its text.
 */
const system =
  (
    type: string,
    factsOf: FactsReader,
    lineOf: (facts: TechnicalData) => string = () => '',
  ): Reader =>
  (event, content, { chatId, at }) => {
    // The line is worded from the extracted facts, not the raw event, so it contains only values
    // that were already checked and shortened.
    const facts = factsOf(event, content, at)
    return { type, content: lineOf(facts), technicalData: { type, chatId, ...facts } }
  }

/**
 * Tells only that the signed event carries an envelope time. Whether that time matches the
 * envelope is a matter for transportBindingHolds.
 */
const isBound = (event: ProtocolEvent): boolean => typeof event.tb === 'number'

/**
 * A proof needs both key and signature; half of one counts as none.
 */
const readDidProof = ({ cpk, cps }: ProtocolEvent) =>
  isNonEmptyString(cpk) && isNonEmptyString(cps)
    ? { coldPublicKey: cpk, signature: cps }
    : undefined

/** Drops unknown fields from key proofs. Malformed proofs pass through, so that they are refused. */
const readKeyProofs = ({ kp }: ProtocolEvent): unknown =>
  areKeyProofs(kp) ? kp.map(({ pk, cps }) => ({ pk, cps })) : kp

/**
 * The name in the content comes first, then the copy that splitEnvelope leaves in the metadata.
 * The fallback applies if the content name is empty or missing, but not if it is merely invisible;
 * then the member has no name.
 */
const joinFacts: FactsReader = (event, content, timestamp) =>
  omitNullish({
    avatarDid: event.S,
    avatarName: readName(asNonEmptyString(content?.n) ?? asNonEmptyString(event.n)),
    hotPublicKey: asString(event.pk),
    timestamp,
    inviteToken: asString(event.it),
    avatarImage: asString(content?.img),
    avatarImageFile: asString(content?.imf),
    avatarLanguage: asString(content?.lg),
    mutedUntil: asFiniteNumber(event.mu),
    // Set locally by join validation, never by the sender.
    inviterDid: asString(event._inviterDid),
    didProof: readDidProof(event),
    mailboxPublicKey: asString(event.mb),
    bound: isBound(event),
    keyProofs: readKeyProofs(event),
  })

const leaveFacts: FactsReader = (event, _, timestamp) => ({
  participantDid: event.S,
  timestamp,
  bound: isBound(event),
})

/**
 * The invited member's DID and key are each given under two names, so a change to one must be made
 * to its twin.
 */
const inviteFacts: FactsReader = (event, _, timestamp) =>
  omitNullish({
    inviterDid: event.S,
    avatarDid: asString(event.p),
    participantDid: asString(event.p),
    hotPublicKey: asString(event.ppk),
    participantPublicKey: asString(event.ppk),
    avatarName: readName(event.n),
    role: asString(event.rl),
    timestamp,
    bound: isBound(event),
  })

const removalFacts: FactsReader = (event, _, timestamp) =>
  omitNullish({
    participantDid: asString(event.p),
    removedBy: event.S,
    timestamp,
    bound: isBound(event),
  })

/**
 * `rs` is the proof by the cold key here, whereas in a chat key rotation the same field is the
 * reason.
 */
const keyRotationFacts: FactsReader = (event, _, timestamp) =>
  omitNullish({
    avatarDid: event.S,
    previousHotPublicKey: asString(event.opk),
    newHotPublicKey: asString(event.npk),
    coldKeyProof: asString(event.rs),
    coldPublicKey: asString(event.cpk),
    timestamp,
    bound: isBound(event),
  })

const chatKeyRotationFacts: FactsReader = (event) =>
  omitNullish({
    avatarDid: event.S,
    newVersion: asFiniteNumber(event.nv),
    keyEpoch: asString(event.ke),
    reason: asString(event.rs),
  })

/**
 * The sender of a genesis is marked as the creator unconditionally. The picture file comes from
 * the metadata, unlike a join's, which comes from the content.
 */
const genesisFacts: FactsReader = (event) =>
  omitNullish({
    avatarDid: event.S,
    chatName: readName(event.cn),
    chatType: asString(event.ct),
    chatAvatar: asString(event.ca),
    chatPictureFile: asString(event.imf),
    targetDid: asString(event.td),
    isCreator: true,
    hotPublicKey: asString(event.pk),
    encryptionMode: asString(event.em),
    inviteMode: asString(event.im),
    bindingVersion: asFiniteNumber(event.bv),
  })

/**
 * classFields holds raw values of whatever type was sent, so its users must not assume strings. It
 * is present even if none of the four fields is, as an empty object.
 */
const chatMetadataFacts: FactsReader = (event, _, timestamp) =>
  omitNullish({
    avatarDid: event.S,
    chatName: readName(event.cn),
    chatAvatar: asString(event.ca),
    chatPictureFile: asString(event.imf),
    timestamp,
    changedAt: asFiniteNumber(event.cat),
    classFields: omitNullish({ ct: event.ct, em: event.em, im: event.im, td: event.td }),
    keyProofs: readKeyProofs(event),
    hotPublicKey: asString(event.pk),
    didProof: readDidProof(event),
  })

const accessFacts: FactsReader = (event) =>
  omitNullish({ inviteMode: asString(event.im), bound: isBound(event) })

/**
 * Since readName returns undefined for an invisible name, such a member appears under a short form
 * of the DID.
 */
const joinLine = ({ avatarName, avatarDid = '' }: TechnicalData): string =>
  `${avatarName ?? shortDidLabel(avatarDid)} joined the chat`

// Calls

const readCall =
  (type: 'call' | 'call_participation', read: (event: ProtocolEvent, at: number) => object) =>
  (metadata: ProtocolEvent, content: Content, { id, chatId, at }: Place): Facts => {
    // Call fields may be in either part. After merging, the readers need not care which, and the
    // content wins where both have a field.
    const event = mergeEnvelope(metadata, content)
    // The values up to `participants` are defaults that `read` may replace: an end event, for
    // example, brings its own startedAt and participants.
    const call: CallFacts = {
      // Without any id, the event would belong to no card, and leave an empty row.
      cid: asNonEmptyString(event.cid) ?? id,
      chatId,
      initiator: '',
      startedAt: at.getTime(),
      media: 'audio',
      participants: [],
      ...read(event, at.getTime()),
      ...(Array.isArray(event.pd) && { isRedial: true }),
    }
    return { type, content: '', call, ...placeOfLateEnd(event, call) }
  }

/** A call stands in the chat where it ended, even if that is logged much later. */
function placeOfLateEnd(event: ProtocolEvent, call: CallFacts): Pick<MessageView, 'orderKey'> {
  // Only an end event sets endedTs. For the others it is -Infinity, which nothing is less than, so
  // they get no order key.
  const { endedTs = -Infinity } = call
  const endedBy = callEndedBy(call, endedTs)
  // Call times are in milliseconds and order keys in microseconds. If an end is logged at
  // 5,000,000 but callEndedBy gives 2,000,000, the key is based on 2,000,000,000, less the
  // sender's clock offset.
  return endedBy < endedTs ? { orderKey: relayTimeOf(event, endedBy * 1000) } : {}
}

const offerOf = (event: ProtocolEvent): Partial<CallFacts> => ({
  initiator: event.S,
  media: event.md === 'video' ? 'video' : 'audio',
})

/**
 * An overlong `D` counts as missing, so the spot is then formed from the sender alone.
 */
const senderSpot = ({ S, D }: ProtocolEvent): string =>
  spotOf(S, isOverlongId(D) ? undefined : asString(D))

const entryOf = (event: ProtocolEvent): Partial<CallFacts> => ({
  participants: [event.S],
  spots: [senderSpot(event)],
})

/**
 * Includes the entry facts, so that an exit names its sender as a participant even if the entry
 * never arrived.
 */
const exitOf = (event: ProtocolEvent): Partial<CallFacts> => ({
  ...entryOf(event),
  leftSpots: [senderSpot(event)],
  leftDeliberately: [event.S],
})

/**
 * `st` replaces the envelope time without conversion, so it is taken as milliseconds. An
 * impossible duration such as -5 becomes 0, and the participant list is cut to the maximum after
 * empty entries are dropped.
 */
const endOf = (event: ProtocolEvent, at: number): Partial<CallFacts> => ({
  startedAt: asFiniteNumber(event.st) ?? at,
  durationSec: isDuration(event.dur) ? event.dur : 0,
  participants: asStringList(event.ps)?.slice(0, MAX_PARTICIPANTS) ?? [],
  endedTs: at,
})

/**
 * A type code becomes visible in a chat only through an entry here; eventToMessage returns null
 * for the rest. System entries without a line function produce an empty text, leaving the screen
 * only technicalData to work with.
 */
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
