import type { MessageView } from '@/protocol/types'
import type { RawEventRow } from '@/storage/schema'
import type { ChatContext } from '../context'
import { ensureChatAssembled } from '../membership/assembly'
import type { MembershipVerdict } from '../membership/context'
import type { MembershipPeriod } from '../rosters/periods'
import { MembershipProcessor } from '../membership/processor'
import { emitMembershipChanged } from '../membership/signal'
import { showNotificationForMessage } from '../signals/notices'
import { markApplied, writingReceived } from './log'
import type { Arrival } from './outcomes'
import { noteSent } from './sent'

/**
 * What became of a logged event. Those that are applied or refused are marked as done, the others
 * stay. "unserved": nobody here takes such events yet.
 */
export type Outcome = 'applied' | 'refused' | 'waiting' | 'unserved'

export const { isMembershipMessage } = MembershipProcessor

/** Applies what an event says as a message. The mark in the log is written in the same step. */
export function applyMessage(
  context: ChatContext,
  message: MessageView,
  row: RawEventRow,
  arrival: Arrival,
): Promise<Outcome> {
  if (isMembershipMessage(message)) return applyMembership(context, message, row, arrival)
  return isChange(message)
    ? applyChange(context, message, row)
    : applyNews(context, message, row, arrival)
}

/** Marks an event as done unless more of its chat may make it acceptable. */
export async function settle(
  context: ChatContext,
  eventId: string,
  { accepted, retryable }: MembershipVerdict,
): Promise<Outcome> {
  if (!accepted && retryable) return 'waiting'
  await markApplied(context, eventId)
  return accepted ? 'applied' : 'refused'
}

// ── What people write ──

export const isChange = ({ type }: MessageView): boolean =>
  type === 'message_edit' || type === 'message_delete'

async function applyNews(
  context: ChatContext,
  message: MessageView,
  row: RawEventRow,
  arrival: Arrival,
): Promise<Outcome> {
  const shown = await saveAndShow(context, message, row)
  if (shown && !shown.isDeleted && arrival === 'live') await tellPerson(context, shown)
  return 'applied'
}

/** The database judges an edit or deletion, and keeps one whose message is not here yet. */
async function applyChange(
  context: ChatContext,
  message: MessageView,
  row: RawEventRow,
): Promise<Outcome> {
  const stored = await save(context, message, row)
  const list = context.state.messageListRegistry.get(message.chatId)
  if (!stored || !list?.has(stored.id)) return 'applied'
  const { id, content, format, undecrypted, isEdited, editCount, lastEditedAt } = stored
  const { isDeleted, deletedAt, deletedBy } = stored
  const edit = { content, format, undecrypted, isEdited, editCount, lastEditedAt }
  list.update(id, { ...edit, isDeleted, deletedAt, deletedBy })
  return 'applied'
}

/** Answers the timeline's row, which may say more than the message: an edit can have come before it. */
async function save(
  { db }: ChatContext,
  message: MessageView,
  logged: RawEventRow,
): Promise<MessageView | undefined> {
  const rows = await writingReceived(() => db.saveMessage(message, { logged }))
  return rows.find(({ chatId }) => chatId === message.chatId)
}

async function saveAndShow(
  context: ChatContext,
  message: MessageView,
  logged: RawEventRow,
): Promise<MessageView | undefined> {
  const row = await save(context, message, logged)
  if (row) insertMaterializedToCache(context, row)
  return row
}

export function insertMaterializedToCache({ state }: ChatContext, row: MessageView): void {
  const { messageListRegistry: lists } = state
  lists.insertMessage({ isEdited: false, isDeleted: false, ...row })
  lists.get(row.chatId)?.trimUnseen()
}

/** Only the timeline knows what was really in view, so the message is unread until it says so. */
async function tellPerson(context: ChatContext, message: MessageView): Promise<void> {
  const { id, chatId, senderAvatarId: sender, type, createdAt, clockOffset } = message
  const { readCursors } = context.state
  if (await readCursors.handleNewMessage(chatId, createdAt, id, sender, type, clockOffset))
    showNotificationForMessage(context, message, 'live').catch(() => {})
}

/** Whether the message is here already, as an own one is that comes back. */
export async function reconcileKnownMessage(
  context: ChatContext,
  { id, chatId }: MessageView,
): Promise<boolean> {
  const { db, state, quarantine } = context
  const listed = state.messageListRegistry.get(chatId)?.get(id)
  const known = listed ?? (await db.messagesView.get(id))
  // A message of another chat must not count as sent because somebody used its id here.
  if (known?.chatId !== chatId) return false
  if (!listed) insertMaterializedToCache(context, known)
  if (known.status === 'pending') noteSent(context, chatId, id)
  if (quarantine.has(id)) await quarantine.release(id)
  return true
}

// ── Who belongs to the chat, and what it is called ──

async function applyMembership(
  context: ChatContext,
  message: MessageView,
  row: RawEventRow,
  arrival: Arrival,
): Promise<Outcome> {
  const { id, chatId } = message
  const { db, state } = context
  const verdict = await judgeMembership(context, message, arrival)
  if (!verdict.accepted) return settle(context, id, verdict)
  const stays = isIntroduction(message) ? await state.membershipPeriods.getPeriods(chatId, db) : []
  if (!hasLine(message, stays)) return settle(context, id, verdict)
  await saveAndShow(context, message, row)
  state.membershipPeriods.invalidate(chatId)
  return 'applied'
}

/** Lets a message change who belongs to its chat, or what the chat is called. */
export async function judgeMembership(
  { membership, verifier }: ChatContext,
  message: MessageView,
  arrival: Arrival,
): Promise<MembershipVerdict> {
  const verdict = await membership.processMessage(message)
  if (!verdict.accepted) noteRefusal(message, verdict, arrival)
  else if (isIntroduction(message)) verifier.invalidateDid(message.chatId, introducedBy(message))
  return verdict
}

export const isIntroduction = ({ type }: MessageView): boolean => type === 'avatar_introduction'

const introducedBy = ({ technicalData, senderAvatarId }: MessageView): string =>
  technicalData?.avatarDid || senderAvatarId

/**
 * Whether the timeline tells of a message. Members introduce themselves anew when their name or key
 * changes: only the first time in each stay is a join.
 */
export function hasLine(message: MessageView, stays: readonly MembershipPeriod[]): boolean {
  const { ts, type, technicalData = {} } = message
  const { chatName, chatAvatar, chatPictureFile } = technicalData
  if (type === 'chat_metadata')
    return Boolean(chatName || chatAvatar !== undefined || chatPictureFile)
  if (!isIntroduction(message)) return true
  const did = introducedBy(message)
  return !stays.some((stay) => stay.did === did && stay.from < ts && ts < (stay.to ?? Infinity))
}

function noteRefusal(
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

/** Lets all follow a change of a chat's members, once for however many events made it. */
export async function followMembership(context: ChatContext, chatId: string): Promise<void> {
  tellMembership(context, chatId)
  await context.locks.afterChatUnlock(chatId, () => catchUpWithMembership(context, chatId))
}

export function tellMembership({ ports }: ChatContext, chatId: string): void {
  ports.sync.notifyMembershipChanged(chatId)
  emitMembershipChanged(chatId)
}

/** Does what a change of the members allows or asks for. Never under the chat's lock. */
export async function catchUpWithMembership(context: ChatContext, chatId: string): Promise<void> {
  const part = await context
    .evaluateParticipation(chatId)
    .catch(failure(`[ChatService] Шаг участия не удался для ${chatId}:`))
  if (part === 'gone') return
  // It may wait for the network, so nobody waits for it.
  ensureChatAssembled(context, chatId).catch(
    failure(`[ChatService] Проверка сборки чата не удалась для ${chatId}:`),
  )
  await context.seatWaits
    .wake(chatId)
    .catch(failure(`[ChatService] Пробуждение ждущих места не удалось для ${chatId}:`))
}

const failure =
  (words: string) =>
  (error: unknown): void =>
    console.error(words, error)
