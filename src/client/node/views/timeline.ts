import { omitNullish } from '@/base/values'
import { isBuddyGrantMessage } from '@/protocol/contact/knock-messages'
import type { CallFacts, ForwardedFrom, StickerMeta, TechnicalData } from '@/protocol/types'
import type { TimelineRow, ViewValues } from '../../contract/types'
import {
  givenNumber,
  givenRecord,
  givenText,
  ifTrue,
  nodeMicrosDate,
  type NodeRecord,
  numberOf,
  oneOf,
  positiveNumber,
  recordOf,
  recordsOf,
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
  const messages = recordsOf(state.messages)
  // An element without a state only refers to a file.
  const files = messages
    .flatMap((message) => recordsOf(message.files))
    .filter((file) => typeof file.state === 'string' && givenText(file.id))
    .map((file) => fileRowOf(file, chatId))
  const filledEvents = givenNumber(state.filledEvents)
  const totalEvents = givenNumber(state.totalEvents)
  const isCounted = filledEvents !== undefined && totalEvents !== undefined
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
      win: givenNumber(state.win),
    }),
  }
}

function messageRowOf(message: NodeRecord, chatId: string, tellsRelayed: boolean): TimelineRow {
  const author = recordOf(message.author)
  const forwardedFrom = forwardedFromOf(recordOf(message.forwarded))
  const stickerMeta = stickerMetaOf(recordOf(message.sticker))
  const fileRefs = recordsOf(message.files).map(({ id }) => textOf(id))
  const replyToId = givenText(message.replyTo)
  return {
    id: textOf(message.id),
    chatId,
    senderAvatarId: givenText(author.id) ?? textOf(message.authorId),
    content: textOf(message.text),
    type: nodeMessageType(message, forwardedFrom, stickerMeta),
    createdAt: nodeMicrosDate(message.ts),
    ts: numberOf(message.ts),
    status: timelineStatus(message.status, tellsRelayed),
    isEdited: message.edited === true,
    isDeleted: message.deleted === true,
    ...omitNullish({
      senderName: givenText(author.name),
      clockOffset: givenNumber(message.clockOffset),
      pos: givenNumber(message.pos),
      tsUntrusted: ifTrue(message.tsUntrusted),
      undecrypted: ifTrue(message.undecrypted),
      encryptionLevel: oneOf(['none', 'basic', 'enhanced'], message.encryption),
      format: oneOf(['md', 'adoc', 'html'], message.format),
      forwardedFrom,
      stickerMeta,
      call: callRecordOf(message, chatId),
      lastEditedAt: givenMicrosDate(message.editedAt),
      deletedAt: givenMicrosDate(message.deletedAt),
      fileRefs: fileRefs.length ? fileRefs : undefined,
      replyToId,
      quote: replyToId && givenText(message.quote),
      technicalData: message.kind === 'system' ? systemLineData(message) : undefined,
    }),
  }
}

const givenMicrosDate = (micros: unknown): Date | undefined =>
  givenNumber(micros) === undefined ? undefined : nodeMicrosDate(micros)

function timelineStatus(status: unknown, tellsRelayed: boolean): TimelineRow['status'] {
  if (status === 'failed') return 'failed'
  const isWaiting = status === 'pending' || (status === 'saved' && tellsRelayed)
  return isWaiting ? 'pending' : 'sent'
}

function forwardedFromOf(forwarded: NodeRecord): ForwardedFrom | undefined {
  const author = recordOf(forwarded.author)
  if (!givenText(author.id)) return undefined
  return {
    originalMessageId: textOf(forwarded.message),
    originalSenderId: textOf(author.id),
    originalSenderName: textOf(author.name),
    originalTimestamp: nodeMicrosDate(forwarded.ts),
    ...omitNullish({
      originalChatName: givenText(forwarded.chat),
      originalChatId: givenText(forwarded.chatId),
    }),
  }
}

function stickerMetaOf({ pack, id, format, packJoinable }: NodeRecord): StickerMeta | undefined {
  if (!givenText(pack) || !givenText(id)) return undefined
  return {
    pk: textOf(pack),
    sk: textOf(id),
    format: givenText(format) ?? 'webp',
    ...(packJoinable === true && { joinable: true }),
  }
}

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

function nodeMessageType(
  { kind = 'text', system, text, call }: NodeRecord,
  forwardedFrom: ForwardedFrom | undefined,
  stickerMeta: StickerMeta | undefined,
): string {
  if (kind === 'system') return SYSTEM_TYPES.get(textOf(system)) ?? 'system'
  if (forwardedFrom) return 'forward'
  if (stickerMeta) return 'sticker'
  if (kind === 'text' && isBuddyGrantMessage(textOf(text))) return 'buddy_grant'
  if (kind !== 'call') return 'text'
  const { event } = recordOf(call)
  return event === 'entered' || event === 'exited' ? 'call_participation' : 'call'
}

/** What the line of a system message is worded from. */
function systemLineData(message: NodeRecord): TechnicalData | undefined {
  const target = recordOf(message.target)
  switch (message.system) {
    case 'genesis':
      return { chatName: textOf(message.title) }
    case 'leave':
      return { avatarName: textOf(recordOf(message.author).name) }
    case 'removed':
      return { participantDid: textOf(target.id), participantName: textOf(target.name) }
    case 'key_rotation':
    case 'key_epoch':
      return {}
    case 'access_change':
      return omitNullish({ access: givenText(message.access) })
    case 'chat_meta':
      return omitNullish({
        chatName: givenText(message.title),
        picture: givenText(message.picture),
      })
    default:
      return undefined
  }
}

function callRecordOf(message: NodeRecord, chatId: string): CallFacts | undefined {
  const call = givenRecord(message.call)
  const cid = givenText(call?.cid)
  if (!call || !cid) return undefined
  const { event } = call
  const author = givenText(recordOf(message.author).id)
  const ms = Math.round(numberOf(message.ts) / 1000)
  const facts: CallFacts = {
    cid,
    chatId,
    initiator: event === 'offered' ? (author ?? '') : '',
    startedAt: givenNumber(call.startedAt) ?? ms,
    media: 'audio',
    participants: textsOf(call.participants),
  }
  if (event === 'ended') return { ...facts, durationSec: numberOf(call.duration), endedTs: ms }
  if (event !== 'entered' && event !== 'exited') return facts
  const members = author ? [author] : []
  const spots = members.map((member) =>
    givenText(call.spot) ? `${member}#${textOf(call.spot)}` : member,
  )
  const left = event === 'exited' ? { leftDeliberately: members, leftSpots: spots } : {}
  return { ...facts, participants: members, spots, ...left }
}
