/*
 * Builds the timeline of a chat from the node's messages. `timelineValue` collects the attached
 * files and sends each message through the row cache to `messageRowOf`, which first reads the
 * forward and the sticker, since both the row and its type depend on them. System lines and calls
 * get their details from functions of their own. The node's times are in microseconds; rows carry
 * them as dates, and also as the raw number where order matters.
 */
import { asFiniteNumber, asNonEmptyString, omitNullish } from '@/base/values'
import { isBuddyGrantMessage } from '@/protocol/contact/knock-messages'
import { fieldsOf, recordsIn } from '@/protocol/encoding'
import type { CallFacts, ForwardedFrom, StickerMeta, TechnicalData } from '@/protocol/types'
import { applyClockOffset } from '@/storage/messages/order'
import type { TimelineRow, ViewValues } from '../../contract/types'
import {
  givenRecord,
  ifTrue,
  nodeMicrosDate,
  type NodeRecord,
  numberOf,
  oneOf,
  positiveNumber,
  textOf,
  textsOf,
} from '../readers'
import { fileRowOf } from './files'
import type { ViewContext } from './view-context'

export function timelineValue(
  state: NodeRecord,
  { params, rows, tellsRelayed }: ViewContext,
): ViewValues['timeline'] {
  const chatId = textOf(params.chat)
  const messages = recordsIn(state.messages)
  // An element without a state only refers to a file.
  const files = messages
    .flatMap((message) => recordsIn(message.files))
    .filter((file) => typeof file.state === 'string' && asNonEmptyString(file.id))
    .map((file) => fileRowOf(file, chatId))
  const filledEvents = asFiniteNumber(state.filledEvents)
  const totalEvents = asFiniteNumber(state.totalEvents)
  // The two counts make sense only together, so if either is missing, neither is given: 40 filled
  // events without a total are not shown.
  const isCounted = filledEvents !== undefined && totalEvents !== undefined
  // `tellsRelayed` is passed to the cache as the basis too, because it changes the status of
  // 'saved' messages. Without it, rows made before a change of the setting would keep their old
  // status.
  return {
    chatId,
    hasOlder: state.hasOlder === true,
    hasNewer: state.hasNewer === true,
    messages: rows.map(
      messages,
      (message) => messageRowOf(message, chatId, tellsRelayed),
      tellsRelayed,
    ),
    ...omitNullish({
      files: files.length ? files : undefined,
      filling: ifTrue(state.filling),
      filledEvents: isCounted ? filledEvents : undefined,
      totalEvents: isCounted ? totalEvents : undefined,
      olderEdge: oneOf(['not-materialized', 'not-fetched', 'retention', 'end'], state.olderEdge),
      unreadable: positiveNumber(state.unreadable),
      win: asFiniteNumber(state.win),
    }),
  }
}

/**
 * Depends on the message, the chat and `tellsRelayed` alone. Anything further that it came to read
 * would have to join the cache's basis in `timelineValue`.
 */
function messageRowOf(message: NodeRecord, chatId: string, tellsRelayed: boolean): TimelineRow {
  const author = fieldsOf(message.author)
  const forwardedFrom = forwardedFromOf(fieldsOf(message.forwarded))
  const stickerMeta = stickerMetaOf(fieldsOf(message.sticker))
  // Lists the ids of all attached files, including the elements without a state for which
  // `timelineValue` makes no file row.
  const fileRefs = recordsIn(message.files).map(({ id }) => textOf(id))
  // Also decides on the quote, which is dropped if the message replies to nothing.
  const replyToId = asNonEmptyString(message.replyTo)
  return {
    id: textOf(message.id),
    chatId,
    senderAvatarId: asNonEmptyString(author.id) ?? textOf(message.authorId),
    content: textOf(message.text),
    type: nodeMessageType(message, forwardedFrom, stickerMeta),
    createdAt: nodeMicrosDate(message.ts),
    ts: numberOf(message.ts),
    status: timelineStatus(message.status, tellsRelayed),
    isEdited: message.edited === true,
    isDeleted: message.deleted === true,
    ...omitNullish({
      senderName: asNonEmptyString(author.name),
      clockOffset: asFiniteNumber(message.clockOffset),
      pos: asFiniteNumber(message.pos),
      orderKey: movedPlaceOf(message),
      tsUntrusted: ifTrue(message.tsUntrusted),
      undecrypted: ifTrue(message.undecrypted),
      encryptionLevel: oneOf(['none', 'basic', 'enhanced'], message.encryption),
      format: oneOf(['md', 'adoc', 'html'], message.format),
      forwardedFrom,
      stickerMeta,
      call: callRecordOf(message, chatId),
      lastEditedAt: givenMicrosDate(message.editedAt),
      editClockOffset: asFiniteNumber(message.editClockOffset),
      deletedAt: givenMicrosDate(message.deletedAt),
      fileRefs: fileRefs.length ? fileRefs : undefined,
      replyToId,
      quote: replyToId && asNonEmptyString(message.quote),
      technicalData: message.kind === 'system' ? systemLineData(message) : undefined,
    }),
  }
}

/**
 * Returns the place of a message if it is not where it was sent, such as that of somebody's join whom a closed chat had
 * refused at first.
 */
function movedPlaceOf({ pos, ts, clockOffset }: NodeRecord): number | undefined {
  const place = asFiniteNumber(pos)
  // The position is compared with the send time after the clock offset is applied; comparing with
  // the raw time would make each message with a corrected clock look moved.
  const sentAt = applyClockOffset(numberOf(ts), asFiniteNumber(clockOffset))
  // With a corrected send time of 500, a position of 700 gives 700, and one of 500 gives
  // undefined. A position of 0 counts as none.
  return place && place !== sentAt ? place : undefined
}

/**
 * Keeps a time that was not given absent, so that an unedited message gets no date of editing.
 */
const givenMicrosDate = (micros: unknown): Date | undefined =>
  asFiniteNumber(micros) === undefined ? undefined : nodeMicrosDate(micros)

/**
 * A 'saved' message is pending if `tellsRelayed` is true and sent if it is false. An unknown or
 * missing status counts as sent.
 */
function timelineStatus(status: unknown, tellsRelayed: boolean): TimelineRow['status'] {
  if (status === 'failed') return 'failed'
  const isWaiting = status === 'pending' || (status === 'saved' && tellsRelayed)
  return isWaiting ? 'pending' : 'sent'
}

/**
 * The original author's id is required. Without it, the message is not of type 'forward' either,
 * since `nodeMessageType` goes by this result.
 */
function forwardedFromOf(forwarded: NodeRecord): ForwardedFrom | undefined {
  const author = fieldsOf(forwarded.author)
  if (!asNonEmptyString(author.id)) return undefined
  return {
    originalMessageId: textOf(forwarded.message),
    originalSenderId: textOf(author.id),
    originalSenderName: textOf(author.name),
    originalTimestamp: nodeMicrosDate(forwarded.ts),
    ...omitNullish({
      originalChatName: asNonEmptyString(forwarded.chat),
      originalChatId: asNonEmptyString(forwarded.chatId),
    }),
  }
}

/**
 * A sticker needs both its pack and its id, or the message is treated as having none. `joinable`
 * is present only when true.
 */
function stickerMetaOf({ pack, id, format, packJoinable }: NodeRecord): StickerMeta | undefined {
  if (!asNonEmptyString(pack) || !asNonEmptyString(id)) return undefined
  return {
    pk: textOf(pack),
    sk: textOf(id),
    format: asNonEmptyString(format) ?? 'webp',
    ...(packJoinable === true && { joinable: true }),
  }
}

/**
 * Maps the node's names of system events to the page's message types; others become plain
 * 'system'. The wording data is chosen separately in `systemLineData`, so a new event may need an
 * entry in both.
 */
const SYSTEM_TYPES = new Map([
  ['genesis', 'genesis'],
  ['join', 'avatar_introduction'],
  ['leave', 'leave'],
  ['removed', 'participant_removed'],
  ['key_rotation', 'key_rotation'],
  ['chat_meta', 'chat_metadata'],
  ['access_change', 'access_change'],
  ['key_epoch', 'chat_key_rotation'],
])

/**
 * The order decides when several apply: a forwarded sticker is of type 'forward', though its row
 * still has the sticker's data. A system message is never looked at as anything else.
 */
function nodeMessageType(
  { kind = 'text', system, text, call }: NodeRecord,
  forwardedFrom: ForwardedFrom | undefined,
  stickerMeta: StickerMeta | undefined,
): string {
  if (kind === 'system') return SYSTEM_TYPES.get(textOf(system)) ?? 'system'
  if (forwardedFrom) return 'forward'
  if (stickerMeta) return 'sticker'
  if (kind === 'text' && isBuddyGrantMessage(textOf(text))) return 'buddy_grant'
  // An unknown kind falls back to 'text', so its text is still shown.
  if (kind !== 'call') return 'text'
  const { event } = fieldsOf(call)
  return event === 'entered' || event === 'exited' ? 'call_participation' : 'call'
}

/** What the line of a system message is worded from. */
function systemLineData(message: NodeRecord): TechnicalData | undefined {
  const target = fieldsOf(message.target)
  switch (message.system) {
    case 'genesis':
      // In a direct chat, the target is the person to whom its creator writes.
      return omitNullish({
        chatName: textOf(message.title),
        targetDid: asNonEmptyString(target.id),
      })
    // Somebody who leaves is the author of the message, whereas a removed person is its target.
    case 'leave':
      return { avatarName: textOf(fieldsOf(message.author).name) }
    case 'removed':
      return { participantDid: textOf(target.id), participantName: textOf(target.name) }
    // Returns an empty object, not undefined, so the row still has `technicalData` although there
    // is nothing to word.
    case 'key_rotation':
    case 'key_epoch':
      return {}
    case 'access_change':
      return omitNullish({ access: asNonEmptyString(message.access) })
    case 'chat_meta':
      return omitNullish({
        chatName: asNonEmptyString(message.title),
        picture: asNonEmptyString(message.picture),
      })
    default:
      return undefined
  }
}

/**
 * Returns the facts that this one message tells of a call, not the state of the whole call.
 * Without a `cid` there is nothing to tie them to, so the result is undefined.
 */
function callRecordOf(message: NodeRecord, chatId: string): CallFacts | undefined {
  const call = givenRecord(message.call)
  const cid = asNonEmptyString(call?.cid)
  if (!call || !cid) return undefined
  const { event } = call
  const author = asNonEmptyString(fieldsOf(message.author).id)
  // Microseconds to milliseconds: 1700000000123456 becomes 1700000000123. It serves as the start
  // if the call gives none, and as the end for 'ended'.
  const ms = Math.round(numberOf(message.ts) / 1000)
  // Only the author of an 'offered' event is known to have started the call; for other events the
  // initiator stays empty.
  const facts: CallFacts = {
    cid,
    chatId,
    initiator: event === 'offered' ? (author ?? '') : '',
    startedAt: asFiniteNumber(call.startedAt) ?? ms,
    media: 'audio',
    participants: textsOf(call.participants),
  }
  if (event === 'ended') return { ...facts, durationSec: numberOf(call.duration), endedTs: ms }
  const members = author ? [author] : []
  if (event === 'declined') return { ...facts, rejectedBy: members }
  if (event !== 'entered' && event !== 'exited') return facts
  // Ties the member to a spot, if one is given: 'a' with the spot 's1' becomes 'a#s1', and without
  // a spot it stays 'a'.
  const spots = members.map((member) =>
    asNonEmptyString(call.spot) ? `${member}#${textOf(call.spot)}` : member,
  )
  const left = event === 'exited' ? { leftDeliberately: members, leftSpots: spots } : {}
  // The author replaces the participants listed in the call. For 'exited', the author is in these
  // lists as well as in those of who left.
  return { ...facts, participants: members, spots, ...left }
}
