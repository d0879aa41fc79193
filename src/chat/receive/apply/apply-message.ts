import { logError } from '@/base/errors'
import { isBuddyGrantMessage } from '@/protocol/contact/knock-messages'
import type { MessageView } from '@/protocol/types'
import { retentionCutoff } from '@/storage/cleanup/retention'
import type { RawEventRow } from '@/storage/schema'
import { orderKeyOf } from '@/storage/messages/order'
import type { PersistOptions } from '@/storage/messages/timeline'
import type { ChatContext } from '../../chat-context'
import { type MembershipVerdict, refuse } from '../../membership/membership-context'
import type { MembershipPeriod } from '../../rosters/periods'
import { placeRefusedJoins } from '../../rosters/place-joins'
import { MembershipProcessor } from '../../membership/processor'
import { seatTimeOf } from '../../membership/seats'
import { closeNoticesOfDeleted, showNotificationForMessage } from '../../signals/notices'
import { markApplied, withStorageFullWarning } from '../event-log'
import type { Arrival } from '../outcomes'
import { resyncDropped } from '../resync-dropped'
import { holdRefusedPosts } from './hold-own-messages'
import { judgeJoinsAgain } from './judge-joins-again'
import { keepOneExit } from './keep-one-exit'
import { markMessageSent } from './mark-sent'
import { retractAfterExit } from './retract-after-exit'
import { takeBackRemovals } from './take-back-removals'
import { deferFutureSeatChange } from '../defer-future-seat-change'

/**
 * The result of applying a logged event. "applied" and "refused" events are marked as materialized;
 * the others stay pending. "unserved" means that no handler is available for the event's type.
 */
export type ApplyOutcome = 'applied' | 'refused' | 'waiting' | 'unserved'

export const { isMembershipMessage } = MembershipProcessor

/**
 * Applies a message, edit, deletion or membership event and marks it as materialized in the same
 * transaction.
 */
export function applyMessage(
  context: ChatContext,
  message: MessageView,
  row: RawEventRow,
  arrival: Arrival,
): Promise<ApplyOutcome> {
  if (isMembershipMessage(message)) return applyMembership(context, message, row, arrival)
  return isEditOrDeletion(message)
    ? applyEditOrDeletion(context, message, row)
    : applyNewMessages(context, [{ message, logged: row }], arrival)
}

/**
 * Marks an event as materialized, unless it was rejected for a reason that later events may
 * resolve.
 */
export async function settleEvent(
  context: ChatContext,
  eventId: string,
  { accepted, retryable }: MembershipVerdict,
): Promise<ApplyOutcome> {
  if (!accepted && retryable) return 'waiting'
  await markApplied(context, eventId)
  return accepted ? 'applied' : 'refused'
}

// ── Messages, edits and deletions ──

const isEditOrDeletion = ({ type }: MessageView): boolean =>
  type === 'message_edit' || type === 'message_delete'

/** A message and its row in the event log. */
export interface LoggedMessage {
  message: MessageView
  logged: RawEventRow
}

export async function applyNewMessages(
  context: ChatContext,
  entries: readonly LoggedMessage[],
  arrival: Arrival,
  options?: PersistOptions,
): Promise<ApplyOutcome> {
  for (const stored of await save(context, entries, options)) {
    reportKeeperAccess(context, stored)
    if (!stored.isDeleted && arrival === 'live') await markUnreadAndNotify(context, stored)
  }
  return 'applied'
}

/** Another device of the account may have let a keeper into its storage. */
export function reportKeeperAccess({ ports }: ChatContext, message: MessageView): void {
  if (isBuddyGrantMessage(message.content))
    ports.keepers?.onAccessGiven(message).catch(logError('[ChatService] Keeper not registered:'))
}

/**
 * Applies an edit or deletion. The database validates it, and keeps it if its target has not
 * arrived yet.
 */
async function applyEditOrDeletion(
  context: ChatContext,
  message: MessageView,
  row: RawEventRow,
): Promise<ApplyOutcome> {
  await save(context, [{ message, logged: row }])
  return 'applied'
}

/**
 * Saves messages of one chat and returns their stored rows, which may differ if an edit or deletion
 * arrived first.
 */
async function save(
  context: ChatContext,
  entries: readonly LoggedMessage[],
  options?: PersistOptions,
): Promise<MessageView[]> {
  const rows = await withStorageFullWarning(() => context.db.persistMessages(entries, options))
  closeNoticesOfDeleted(context, rows)
  // If a message reuses the id of one in another chat, that chat's row is returned. Drop it.
  return rows.filter(({ chatId }) => chatId === entries[0]?.message.chatId)
}

/**
 * Counts a message as unread and shows a notification. Only the timeline marks messages as read,
 * because only it knows what was really visible.
 */
async function markUnreadAndNotify(context: ChatContext, message: MessageView): Promise<void> {
  const { readCursors, chatViewLanes } = context.state
  const isWatched = chatViewLanes.isLiveViewing(message.chatId)
  const isUnread =
    (await readCursors.handleNewMessage(message, isWatched)) ||
    (await readCursors.handleLateMessage(message))
  if (isUnread) showNotificationForMessage(context, message, 'live').catch(() => {})
}

/**
 * Whether the author of a message has encrypted it again for us. The copy usually comes later, and is then
 * recognised before it is applied (`take-readable-copy.ts`).
 */
export const isReadableCopy = (message: MessageView, first: MessageView): boolean =>
  first.undecrypted === true &&
  !message.undecrypted &&
  first.senderAvatarId === message.senderAvatarId

/**
 * Returns true if the message is already stored, such as our own echoed by the relay, and marks it
 * as sent if it was pending.
 */
export async function reconcileKnownMessage(
  context: ChatContext,
  message: MessageView,
  readStored: () => Promise<MessageView | undefined> | MessageView | undefined = () =>
    context.db.messagesView.get(message.id),
): Promise<boolean> {
  const { id, chatId } = message
  const { state, quarantine } = context
  // A relay may echo our message before the database has it.
  const known = state.localOps.getUnsent(id) ?? (await readStored())
  // A message of another chat must not count as sent because somebody used its id here.
  if (known?.chatId !== chatId) return false
  if (isReadableCopy(message, known)) return false
  if (known.status === 'pending') markMessageSent(context, chatId, id)
  if (quarantine.has(id)) await quarantine.release(id)
  return true
}

// ── Membership and chat metadata ──

async function applyMembership(
  context: ChatContext,
  message: MessageView,
  row: RawEventRow,
  arrival: Arrival,
): Promise<ApplyOutcome> {
  const { id, chatId } = message
  const { db, state } = context
  const isJoin = isJoinMessage(message)
  const erased = isJoin ? await erasedStays(context, chatId) : []
  const verdict = await processMembershipMessage(context, message, arrival)
  if (!verdict.accepted && !isPastExit(message, verdict)) return settleEvent(context, id, verdict)
  const stays = isJoin ? [...erased, ...(await state.membershipPeriods.getPeriods(chatId, db))] : []
  if (!getsTimelineRow(context, message, stays)) return settleEvent(context, id, verdict)
  return saveMembershipLine(context, message, row)
}

export async function saveMembershipLine(
  context: ChatContext,
  message: MessageView,
  logged: RawEventRow,
): Promise<ApplyOutcome> {
  await save(context, [{ message, logged }])
  await placeRefusedJoins(context, message.chatId, [message])
  return 'applied'
}

/**
 * Passes a membership or chat metadata message to the membership processor and returns its verdict.
 */
export async function processMembershipMessage(
  context: ChatContext,
  message: MessageView,
  arrival: Arrival,
): Promise<MembershipVerdict> {
  const { membership, verifier } = context
  let verdict =
    (await deferFutureSeatChange(context, message)) ?? (await membership.processMessage(message))
  // Another exit had ended that stay.
  if (isPastExit(message, verdict) && !(await keepOneExit(context, message)))
    verdict = refuse('not_member')
  if (isPastExit(message, verdict)) {
    announceAbsence(context, message)
    await judgeJoinsAgain(context, message, arrival)
  }
  if (!verdict.accepted) {
    logRejection(message, verdict, arrival)
    return verdict
  }
  if (isJoinMessage(message)) verifier.invalidateDid(message.chatId, introducedBy(message))
  else if (['key_rotation', 'invite'].includes(message.type)) resyncDropped(context, message.chatId)
  else if (isExitMessage(message)) await retractAfterExit(context, message)
  if (message.type === 'invite' || isExitMessage(message)) await settleRefused(context, message)
  await judgeJoinsAgain(context, message, arrival)
  return verdict
}

/**
 * After an event that changes the user's own seat, marks as unsent what the members refuse from the user since, and takes
 * back refused removals.
 */
async function settleRefused(
  context: ChatContext,
  { chatId, technicalData }: MessageView,
): Promise<void> {
  const did = technicalData?.participantDid ?? technicalData?.avatarDid ?? ''
  const own = await context.db.avatars.where({ did }).first()
  if (!own) return
  await holdRefusedPosts(context, chatId, own)
  await takeBackRemovals(context, chatId, did)
}

/** Whether the chat's timeline already has its genesis, under another id. */
export async function hasOtherGenesis(
  { db }: Pick<ChatContext, 'db'>,
  chatId: string,
  id: string,
): Promise<boolean> {
  const ids = await db.messagesView.where('[chatId+type]').equals([chatId, 'genesis']).primaryKeys()
  return ids.length > 0 && !ids.includes(id)
}

export const isJoinMessage = ({ type }: MessageView): boolean => type === 'avatar_introduction'

const isExitMessage = ({ type }: MessageView): boolean =>
  type === 'leave' || type === 'participant_removed'

/**
 * Whether a member's exit was refused because they had returned by the time it arrived. It changes no
 * seat, but the timeline tells of it.
 */
export const isPastExit = (message: MessageView, { reason }: MembershipVerdict): boolean =>
  reason === 'stale' && isExitMessage(message) && message.technicalData?.bound === true

function announceAbsence({ state }: ChatContext, exit: MessageView): void {
  const { chatId, senderAvatarId, technicalData } = exit
  const participantDid = technicalData?.participantDid ?? senderAvatarId
  state.eventStore.emit('PARTICIPANT_WAS_AWAY', chatId, {
    participantDid,
    leftAt: seatTimeOf(exit),
  })
}

const introducedBy = ({ technicalData, senderAvatarId }: MessageView): string =>
  technicalData?.avatarDid || senderAvatarId

/**
 * Whether an applied event gets a row. A join that has opened a seat does, even if it seems to repeat an
 * earlier one: that may be the user's own, which the members have refused.
 */
export function getsTimelineRow(
  { state }: Pick<ChatContext, 'state'>,
  message: MessageView,
  stays: readonly MembershipPeriod[],
): boolean {
  const seat = state.membershipCache.get(message.chatId)?.get(introducedBy(message))
  const hasOpenedSeat = Number(seat?.joinedAt) === Number(seatTimeOf(message))
  return (isJoinMessage(message) && hasOpenedSeat) || isShownInTimeline(message, stays)
}

/**
 * Whether a message is shown in the timeline. Members send a new join event whenever their name or
 * key changes; only the first one in each membership period is shown.
 */
export function isShownInTimeline(
  message: MessageView,
  stays: readonly MembershipPeriod[],
): boolean {
  const { type, technicalData = {} } = message
  const { chatName, chatAvatar, chatPictureFile } = technicalData
  if (type === 'chat_metadata')
    return Boolean(chatName || chatAvatar !== undefined || chatPictureFile)
  if (!isJoinMessage(message)) return true
  const [did, ts] = [introducedBy(message), orderKeyOf(message)]
  return !stays.some((stay) => stay.did === did && stay.from < ts && ts < (stay.to ?? Infinity))
}

/**
 * Returns the stays of members who joined before what the chat's retention rule keeps. The rows of their joins
 * are erased, so that a new name or key would look like their first join.
 */
export async function erasedStays(
  { db, state }: Pick<ChatContext, 'db' | 'state'>,
  chatId: string,
): Promise<MembershipPeriod[]> {
  const keptSince = retentionCutoff((await db.chats.get(chatId))?.retention, Date.now())
  if (!keptSince) return []
  const roster = await state.membershipCache.ensureLoaded(chatId, db)
  return roster.getActive().flatMap(({ did, name, joinedAt, isCreator, hotPublicKey }) => {
    const from = joinedAt.getTime()
    // Who was invited then, and has not come yet, has no key.
    return hotPublicKey && from < keptSince ? [{ did, name, from: from * 1000, isCreator }] : []
  })
}

function logRejection(
  { id, type }: MessageView,
  { reason, retryable }: MembershipVerdict,
  arrival: Arrival,
): void {
  if (type === 'chat_metadata')
    console.warn(`[ChatService] CM ${id} not applied: ${reason}${retryable ? ' (ждёт)' : ''}`)
  else if (retryable)
    console.log(
      `[ChatService] Членское событие ${id} ждёт (${reason}) — останется в журнале нетерминальным`,
    )
  else {
    const what = arrival === 'live' ? 'realtime event dropped' : 'event not materialized'
    console.warn(`[ChatService] Membership rejected (${reason}) — ${what}: ${id}`)
  }
}
