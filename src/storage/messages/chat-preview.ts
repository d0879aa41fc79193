import {
  type CallRecord,
  callStateForOthers,
  callWasConnected,
  isDeclineFor,
} from '@/protocol/events/calls'
import { microsToDate } from '@/protocol/time'
import type { MessageView } from '@/protocol/types'
import { getActiveIntroductions, hasJoined, seatsOf } from '../user/identities'
import { localAvatars, type LocalAvatars } from '../user/local-avatars'
import { ownRemovalFrom } from '../user/own-removal'
import { rowOrderKey } from '../db/row-rules'
import type { ChatRow, FileMetadataRow, LastMessagePreview } from '../schema'
import type { ChatTables } from '../db/tables'
import { chatIsLeft } from '../log/events'
import { isAttachedTo } from './is-attached-to'
import { findNewestMessages, getMessagesAfter, getMessagesBefore } from './message-queries'
import { sentAtOf } from './order'
import { latestOrderKey } from './relay-clock'

/** Message types that are never shown as a chat's preview. */
export const NO_PREVIEW_TYPES: ReadonlySet<string> = new Set([
  'message_edit',
  'message_delete',
  'sync_request',
  'sync_response',
  'sync_ack',
  'system',
  'avatar_introduction',
  'join',
  'invite',
  'genesis',
  'key_rotation',
  'chat_metadata',
  'access_change',
  'chat_key_rotation',
  // A call is shown by its start, and again by its end.
  'call_participation',
])

const EXIT_TYPES: ReadonlySet<string> = new Set(['leave', 'participant_removed'])
/**
 * What can make an exit old news. An invite lets a former member back in: the join that follows it is not saved to
 * the timeline.
 */
const OUTDATING_TYPES: ReadonlySet<string> = new Set([
  'avatar_introduction',
  'invite',
  'participant_removed',
])

/** Returns the tables that a transaction needs in order to update chat previews. */
export const previewTables = (db: ChatTables) => [
  db.chats,
  db.messagesView,
  db.fileMetadata,
  db.chatIntroductions,
  db.buddyBots,
]

/** Resets the chat's preview to its newest remaining message, or clears it if there is none. */
export async function refreshChatPreview(db: ChatTables, chatId: string): Promise<void> {
  const avatars = await localAvatars(db)
  await db.transaction('rw', previewTables(db), async () => {
    const chat = await db.chats.get(chatId)
    if (chat) await db.chats.put(await withNewestPreview(db, avatars, chat))
  })
}

/** Completes a preview whose message arrived before the announcement of its first file. */
export async function describeFileInPreview(
  db: ChatTables,
  { id, chatId }: Pick<FileMetadataRow, 'id' | 'chatId'>,
): Promise<void> {
  const { lastMessageId, lastMessage } = (await db.chats.get(chatId)) ?? {}
  const [file] = lastMessage?.files ?? []
  if (!lastMessageId || !file || file.name !== undefined) return
  const message = await db.messagesView.get(lastMessageId)
  if (message?.fileRefs?.[0] === id) await refreshChatPreview(db, chatId)
}

export async function withNewestPreview(
  db: ChatTables,
  avatars: LocalAvatars,
  chat: ChatRow,
  before = latestOrderKey(chat.id),
): Promise<ChatRow> {
  for (let below = before; ;) {
    const [newest] = await findNewestMessages(db, chat.id, 1, previewRule(db, chat), below)
    if (!newest) {
      // Show a future-dated message only if there is no other: it would hide all that follow.
      if (before !== Infinity) return withNewestPreview(db, avatars, chat, Infinity)
      return withHiddenPreview(
        withoutPreview(chat),
        await findNewestMessages(db, chat.id, 1, hiddenRule(db)),
      )
    }
    if (!(await isRevoked(db, avatars, newest)))
      return { ...withoutPreview(chat), ...(await previewOf(db, avatars, newest)) }
    below = rowOrderKey(newest)
  }
}

/** A newly arrived message together with the preview it would give its chat. */
interface Candidate {
  row: MessageView
  preview: Partial<ChatRow>
}

export type PreviewCandidates = ReadonlyMap<string, Candidate>

/** Prepares a preview from the newest arrived message of each chat. */
export async function preparePreviewCandidates(
  db: ChatTables,
  avatars: LocalAvatars,
  arrived: readonly MessageView[],
): Promise<PreviewCandidates> {
  const newest = new Map<string, MessageView>()
  for (const row of newestFirst(arrived.filter(previewRule(db))))
    if (!newest.has(row.chatId)) newest.set(row.chatId, row)

  const candidates = new Map<string, Candidate>()
  const add = async (row: MessageView) => {
    const [revoked, preview] = await Promise.all([
      isRevoked(db, avatars, row),
      previewOf(db, avatars, row),
    ])
    if (!revoked) candidates.set(row.chatId, { row, preview })
  }
  await Promise.all(Array.from(newest.values(), add))
  return candidates
}

/**
 * Returns the chat with the newest arrived message as its preview, unless it already shows a newer
 * one.
 */
export async function withNewMessagePreview(
  db: ChatTables,
  avatars: LocalAvatars,
  chat: ChatRow,
  arrived: readonly MessageView[],
  candidate?: Candidate,
): Promise<ChatRow> {
  const shown = chat.lastMessagePos ?? (await orderKeyOfShown(db, chat))
  const latest = latestOrderKey(chat.id)
  if (shown > latest || arrived.some((row) => rowOrderKey(row) > latest))
    return withNewestPreview(db, avatars, chat)
  // An exit is no longer news once that person is back, or if the user was removed before it.
  const mayOutdateExit = arrived.some(({ type }) => OUTDATING_TYPES.has(type))
  if (mayOutdateExit && EXIT_TYPES.has(chat.lastMessageType ?? ''))
    return withNewestPreview(db, avatars, chat)
  // An answer or a refusal may arrive together with the call's end, or after it.
  const isEndedCall = [chat, candidate?.preview].some(
    (it) => it?.lastMessage?.call?.event === 'ended',
  )
  if (isEndedCall && arrived.some(({ call }) => call)) return withNewestPreview(db, avatars, chat)
  const canBePreview = previewRule(db, chat)
  const newer = arrived.filter((row) => canBePreview(row) && rowOrderKey(row) >= shown)
  // The prepared preview is valid only if no early edit or deletion has replaced the candidate's
  // row.
  if (candidate && newer.includes(candidate.row))
    return { ...withoutPreview(chat), ...candidate.preview }
  for (const row of newestFirst(newer))
    if (!(await isRevoked(db, avatars, row)))
      return { ...withoutPreview(chat), ...(await previewOf(db, avatars, row)) }
  return chat.lastMessageId ? chat : withHiddenPreview(chat, arrived.filter(hiddenRule(db)))
}

/**
 * Names a blocked person's message, without its content, in a chat that has no others: it is not empty.
 * The position 0 lets any message that may be shown replace it.
 */
function withHiddenPreview(chat: ChatRow, [hidden]: readonly MessageView[]): ChatRow {
  if (!hidden) return chat
  const { id, senderAvatarId } = hidden
  return { ...chat, lastMessageId: id, lastMessagePos: 0, lastMessageSenderId: senderAvatarId }
}

async function orderKeyOfShown(
  db: ChatTables,
  { lastMessageId, lastMessageAt }: ChatRow,
): Promise<number> {
  const shown = lastMessageId && (await db.messagesView.get(lastMessageId))
  return shown ? rowOrderKey(shown) : (lastMessageAt?.getTime() ?? 0) * 1000
}

const newestFirst = (rows: MessageView[]): MessageView[] =>
  rows.sort((a, b) => rowOrderKey(b) - rowOrderKey(a))

export function withoutPreview(chat: ChatRow): ChatRow {
  const bare = { ...chat }
  delete bare.lastMessageId
  delete bare.lastMessagePos
  // Clearing this lets older history that arrives later become the preview.
  delete bare.lastMessageAt
  delete bare.lastMessage
  delete bare.lastMessageType
  delete bare.lastMessageSenderId
  delete bare.lastMessageSenderName
  delete bare.lastMessageTargetId
  return bare
}

async function previewOf(
  db: ChatTables,
  avatars: LocalAvatars,
  row: MessageView,
): Promise<Partial<ChatRow>> {
  const nameOf = (person: string | undefined) => nameInChat(db, avatars, row.chatId, person)
  const senderName = await nameOf(row.senderAvatarId)
  const sentAt = sentAtOf(row)
  return {
    lastMessageId: row.id,
    lastMessagePos: rowOrderKey(row),
    lastActivity: sentAt,
    lastMessageAt: sentAt,
    lastMessage: await extractLastMessage(db, avatars, row, senderName, nameOf),
    lastMessageType: row.type,
    lastMessageSenderId: row.senderAvatarId,
    lastMessageTargetId: row.technicalData?.participantDid,
    ...(senderName && { lastMessageSenderName: senderName }),
  }
}

async function extractLastMessage(
  db: ChatTables,
  avatars: LocalAvatars,
  row: MessageView,
  author: string | undefined,
  nameOf: (person: string | undefined) => Promise<string | undefined>,
): Promise<LastMessagePreview> {
  const { type, content, format, fileRefs = [], stickerMeta, technicalData, undecrypted } = row
  const by = author ? { author } : {}
  if (type === 'call')
    return { kind: 'call', ...(row.call && { call: await callOf(db, avatars, row, row.call) }) }
  if (type === 'leave') return { kind: 'system', system: 'leave', ...by }
  if (type === 'participant_removed') {
    const did = technicalData?.participantDid
    const target = db.blockedPeople.has(did ?? '') ? undefined : await nameOf(did)
    return { kind: 'system', system: 'removed', ...by, ...(target && { targetName: target }) }
  }
  const files = fileRefs.length ? await filesOf(db, row, fileRefs) : []
  return {
    kind: type,
    text: content ?? '',
    ...(files.length && { files }),
    ...(format && { format }),
    ...(undecrypted && { undecrypted }),
    // Unlike a forwarded text, a forwarded sticker is a file, whose name says nothing.
    ...((type === 'sticker' || stickerMeta) && { sticker: true }),
    ...(type === 'forward' && { forwarded: true }),
  }
}

async function callOf(
  db: ChatTables,
  avatars: LocalAvatars,
  row: MessageView,
  call: CallRecord,
): Promise<NonNullable<LastMessagePreview['call']>> {
  const event = call.durationSec === undefined ? 'offered' : 'ended'
  const missed =
    callStateForOthers(call, Date.now()) === 'missed' &&
    !(await wasAnswered(db, avatars, row, call))
  return { event, ...(missed && { missed }) }
}

/**
 * A call that was missed is short, so its other events are among this many rows before its end. An answer at the last
 * moment can be logged after it.
 */
const MISSED_CALL_ROWS = 50

/**
 * Whether somebody has entered the call with this end, or declined it in a way that concerns the user. The end names
 * only those whom its sender has met.
 */
async function wasAnswered(
  db: ChatTables,
  avatars: LocalAvatars,
  end: MessageView,
  call: CallRecord,
): Promise<boolean> {
  const { cid, participants: callers } = call
  const ownDids = new Set(Array.from(avatars.values(), ({ did }) => did))
  const isUser = (did: string) => ownDids.has(did)
  const place = [end.chatId, rowOrderKey(end), MISSED_CALL_ROWS] as const
  const rows = await Promise.all([getMessagesBefore(db, ...place), getMessagesAfter(db, ...place)])
  const events = rows.flat().flatMap((row) => (row.call?.cid === cid ? row.call : []))
  const entered = new Set(events.flatMap(({ participants }) => participants))
  // If one person answered just as the caller hung up, the others have missed the call.
  // The length can be in another end, or unreadable for those who have joined the chat since.
  const mayHaveTalked =
    end.undecrypted ||
    [call, ...events].some((event) => event.participants.length > 1 && event.durationSec)
  const isAnsweredInVain = entered.size === 2 && !mayHaveTalked && ![...entered].some(isUser)
  // In a chat of their own, a person calls from one device to another.
  const spots = events.flatMap((event) => event.spots ?? [])
  const isAnswered = [...entered].some((did) => !callers.includes(did))
  if ((isAnswered || callWasConnected({ ...call, spots })) && !isAnsweredInVain) return true
  const rejectedBy = events.flatMap((event) => event.rejectedBy ?? [])
  if (!rejectedBy.length) return false
  return isDeclineFor(isUser, { callers, members: await groupMembersAt(db, end), rejectedBy })
}

/**
 * Returns the people who had joined a group before this message, or nobody for other chats. History bots answer
 * no calls.
 */
async function groupMembersAt(db: ChatTables, message: MessageView): Promise<string[]> {
  const { chatId } = message
  if ((await db.chats.get(chatId))?.type !== 'group') return []
  const bots = new Set(Array.from(await db.buddyBots.toArray(), ({ buddyDid }) => buddyDid))
  const seats = await getActiveIntroductions(db, chatId)
  const sentAt = sentAtOf(message)
  return seats.flatMap((seat) =>
    hasJoined(seat) && seat.introducedAt <= sentAt && !bots.has(seat.avatarDid)
      ? seat.avatarDid
      : [],
  )
}

/** Returns one preview entry per file that was not deleted. Only the first carries details. */
async function filesOf(
  db: ChatTables,
  row: MessageView,
  ids: readonly string[],
): Promise<NonNullable<LastMessagePreview['files']>> {
  const files = (await db.fileMetadata.bulkGet([...ids])).filter((file) => !file?.isDeleted)
  const [first] = files
  const details = first && isAttachedTo(row, first) ? describedFile(first) : {}
  return files.map((_, at) => (at === 0 ? details : {}))
}

const describedFile = ({ name, mime, size, duration, info, waveform }: FileMetadataRow) => ({
  ...(name !== undefined && { name }),
  ...(mime !== undefined && { mime }),
  ...(size !== undefined && { size }),
  ...(duration && { duration }),
  ...(info?.length && { info }),
  ...(waveform?.length && { waveform: waveform.length }),
})

type BlockList = Pick<ChatTables, 'blockedPeople'>

/**
 * Selects the messages that can be a preview. After the user has left an enhanced chat, its members encrypt
 * only for each other, which is no news.
 */
function previewRule({ blockedPeople }: BlockList, chat?: ChatRow): (row: MessageView) => boolean {
  const hasLeft = chatIsLeft(chat)
  return ({ isDeleted, type, senderAvatarId, call, undecrypted }) =>
    !isDeleted &&
    !NO_PREVIEW_TYPES.has(type) &&
    !call?.isRedial &&
    !(hasLeft && undecrypted) &&
    !blockedPeople.has(senderAvatarId)
}

/** Selects what people have written, as opposed to their joins, exits and the like. */
export const isContentRow = ({ isDeleted, type }: MessageView): boolean =>
  !isDeleted && !NO_PREVIEW_TYPES.has(type) && !EXIT_TYPES.has(type)

/** Selects what blocked people have written. */
const hiddenRule =
  ({ blockedPeople }: BlockList) =>
  (row: MessageView): boolean =>
    isContentRow(row) && blockedPeople.has(row.senderAvatarId)

/**
 * Whether the timeline hides the message, or the exit that it tells of is no longer news, because that person has
 * come back.
 */
async function isRevoked(
  db: ChatTables,
  avatars: LocalAvatars,
  message: MessageView,
): Promise<boolean> {
  if (!EXIT_TYPES.has(message.type)) return hasOnlyDeletedFiles(db, message)
  return (await hasReturned(db, message)) || isPastOwnRemoval(db, avatars, message)
}

/** Whether somebody has gone since the user's removal from the chat. */
async function isPastOwnRemoval(
  db: ChatTables,
  avatars: LocalAvatars,
  exit: MessageView,
): Promise<boolean> {
  const ownDids = Array.from(avatars.values(), ({ did }) => did)
  const end = await ownRemovalFrom(db, exit.chatId, ownDids)
  return end !== undefined && microsToDate(rowOrderKey(exit)) > end
}

/** Whether the message consists only of attachments that were all deleted. The timeline then hides it. */
export async function hasOnlyDeletedFiles(
  db: Pick<ChatTables, 'fileMetadata'>,
  { content, fileRefs }: MessageView,
): Promise<boolean> {
  if (!fileRefs?.length || content?.trim()) return false
  // Usually the first file decides, and a message can name thousands.
  for (const id of fileRefs) if (!(await db.fileMetadata.get(id))?.isDeleted) return false
  return true
}

async function hasReturned(db: ChatTables, exit: MessageView): Promise<boolean> {
  const { chatId, senderAvatarId, technicalData } = exit
  const seats = await seatsOf(db, chatId, technicalData?.participantDid || senderAvatarId)
  // Seats are dated by the relays' clock. One that has closed again tells of a return too: the line of the
  // later exit is stored a little after that.
  return seats.some(({ introducedAt }) => introducedAt > sentAtOf(exit))
}

/**
 * Returns a sender's display name in the chat. A local avatar without a seat there uses its profile
 * name.
 */
async function nameInChat(
  db: ChatTables,
  avatars: LocalAvatars,
  chatId: string,
  person: string | undefined,
): Promise<string | undefined> {
  if (!person) return undefined
  const seat = await db.chatIntroductions.where({ chatId, avatarId: person }).first()
  if (seat?.avatarName) return seat.avatarName
  // A local avatar id is never a seat's DID, so the lookup by DID can be skipped.
  const own = avatars.get(person)
  if (own) return own.name
  const here = (await seatsOf(db, chatId, person)).filter((each) => each.avatarName)
  return (here.find((each) => each.isActive) ?? here[0])?.avatarName
}
