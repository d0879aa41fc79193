/*
 * Builds the rows of the chat list from the node's records. `chatsValue` sends each record through
 * the row cache to `chatRowOf`, which flattens the chat, its last message and its settings into
 * one row. The smaller functions read the nested parts and return undefined where there is nothing
 * to show, so that the row then lacks the field.
 */
import { asFiniteNumber, asNonEmptyString, omitNullish } from '@/base/values'
import { normalizeChatType } from '@/protocol/codes'
import { fieldsOf, recordsIn } from '@/protocol/encoding'
import { isPackChat, isTitledAsPack, packChatIds } from '@/stickers/pack-chats'
import type { ClassHint, LateMessage } from '@/storage/schema'
import type { ChatRow, LastMessage, ViewValues } from '../../contract/types'
import {
  filled,
  givenFlag,
  givenRecord,
  givenTextDate,
  ifTrue,
  nodeMicrosDate,
  type NodeRecord,
  numberOf,
  oneOf,
  positiveNumber,
  textOf,
} from '../readers'
import type { ViewContext } from './view-context'

/**
 * The pack ids are the basis of the cache because `isStickerPack` depends on more than the node's
 * record. The cache compares them by identity, so a different object from `packChatIds` makes all
 * rows anew, even if it holds the same ids.
 */
export const chatsValue = (state: NodeRecord, { rows }: ViewContext): ViewValues['chats'] =>
  rows.map(recordsIn(state.chats), chatRowOf, packChatIds())

/**
 * Id and title are each given under two names. `readReceipts`, `reactions` and `exchange` appear
 * only with the one value that is out of the ordinary, so their absence means that the node
 * reported nothing special.
 */
function chatRowOf(chat: NodeRecord): ChatRow {
  const id = textOf(chat.id)
  const title = textOf(chat.title)
  // A chat without a kind keeps an undefined type instead of having one derived from nothing, and
  // `isTitledAsPack` is given the same undefined.
  const type = chat.kind ? normalizeChatType(chat.kind) : undefined
  // `last` holds the activity time, preview and author; the fuller summary is made from the record
  // nested in it as `message`, and may be missing while the preview is there.
  const last = fieldsOf(chat.last)
  return {
    id,
    chatId: id,
    title,
    name: title,
    lastActivity: nodeMicrosDate(last.ts),
    lastMessagePreview: textOf(last.text),
    unreadCount: numberOf(chat.unread),
    mutedUntil: numberOf(chat.muted),
    isPinned: chat.pinned === true,
    isStickerPack: isPackChat(id) || isTitledAsPack(title, type),
    classKnown: chat.classKnown === true,
    ...(chat.readReceipts === false && { readReceipts: false }),
    ...(chat.reactions === false && { reactions: false }),
    ...(chat.exchange === 'pool_missing' && { exchange: 'pool_missing' }),
    ...omitNullish({
      lastMessage: lastMessageSummary(last.message),
      lastMessageSenderName: asNonEmptyString(last.author),
      readAt: asFiniteNumber(chat.read),
      late: lateOf(chat.late),
      retention: retentionOf(fieldsOf(chat.retention)),
      type,
      encryptionMode: oneOf(['none', 'basic', 'enhanced'], chat.encryption),
      inviteMode: oneOf(['open', 'closed'], chat.invite),
      peer: asNonEmptyString(chat.peer),
      createdBy: asNonEmptyString(chat.createdBy),
      isSystem: ifTrue(chat.isSystem),
      leftAt: givenTextDate(chat.leftAt),
      purgeAt: givenTextDate(chat.purgeAt),
      returnable: givenFlag(chat.returnable),
      isRemoved: ifTrue(chat.isRemoved),
      avatar: asNonEmptyString(chat.avatar),
      pictureFile: asNonEmptyString(chat.pictureFile),
      assemblyMissing: oneOf(['genesis', 'creator_join'], chat.assemblyMissing),
      classHint: classHintOf(fieldsOf(chat.classHint)),
    }),
  }
}

/** Returns undefined for an empty list, which would otherwise have no first message to open the chat at. */
const lateOf = (late: unknown): LateMessage[] | undefined =>
  filled(recordsIn(late).map(({ id, pos }) => ({ id: textOf(id), pos: numberOf(pos) })))

/**
 * The three limits are independent and may be given together. `filled` covers the case in which
 * none of them is.
 */
const retentionOf = ({ forever, days, horizonDays }: NodeRecord) =>
  filled(
    omitNullish({
      forever: ifTrue(forever),
      days: positiveNumber(days),
      horizonDays: positiveNumber(horizonDays),
    }),
  )

/**
 * Takes all three parts or none: a hint with a form and an encryption but no invite gives
 * undefined. The cast means that the strings may lie outside the types of `ClassHint`.
 */
function classHintOf({ form, encryption, invite }: NodeRecord): ClassHint | undefined {
  if (!asNonEmptyString(form) || !asNonEmptyString(encryption) || !asNonEmptyString(invite))
    return undefined
  // The hint only words a notice, which knows what to do with values of a newer node.
  return { form, encryption, invite } as ClassHint
}

/**
 * Fields copied under their own names if they are strings. The list also sets the type that
 * `lastMessageSummary` claims for them, so a name belongs here only if `LastMessage` has it too.
 */
const SUMMARY_TEXTS = [
  'id',
  'kind',
  'authorId',
  'author',
  'text',
  'system',
  'title',
  'picture',
  'targetId',
  'targetName',
] as const

function lastMessageSummary(value: unknown): LastMessage | undefined {
  const message = givenRecord(value)
  if (!message) return undefined
  // Tests the type, not the length, so empty strings are kept: { id: 'm1', text: '', title: 5 }
  // keeps `id` and `text` and drops `title`.
  const texts = SUMMARY_TEXTS.flatMap((name) =>
    typeof message[name] === 'string' ? [[name, message[name]]] : [],
  )
  // A file with no readable fields still takes its place in the list, so the number of files stays
  // right.
  const files = recordsIn(message.files).map(({ name, mime, size, duration, waveform, info }) =>
    omitNullish({
      name: asNonEmptyString(name),
      mime: asNonEmptyString(mime),
      size: asFiniteNumber(size),
      duration: asFiniteNumber(duration),
      waveform: asFiniteNumber(waveform),
      info: Array.isArray(info) ? (info as readonly unknown[]) : undefined,
    }),
  )
  return filled({
    ...(Object.fromEntries(texts) as Pick<LastMessage, (typeof SUMMARY_TEXTS)[number]>),
    ...omitNullish({
      ts: asFiniteNumber(message.ts),
      files: files.length ? files : undefined,
      sticker: ifTrue(message.sticker),
      forwarded: ifTrue(message.forwarded),
      undecrypted: ifTrue(message.undecrypted),
      call: lastCallOf(message.call),
    }),
  })
}

/**
 * A call that is present but has no readable fields still gives an object, so the page can tell it
 * from no call.
 */
function lastCallOf(value: unknown): LastMessage['call'] | undefined {
  const call = givenRecord(value)
  return (
    call &&
    omitNullish({
      event: asNonEmptyString(call.event),
      duration: asFiniteNumber(call.duration),
      missed: ifTrue(call.missed),
    })
  )
}
