import { refuseStorageChat } from '@/account/sync-chat'
import { sleep } from '@/base/sleep'
import { omitNullish, shortId } from '@/base/values'
import { invalidateChatFacts } from '@/protocol/trust/chat-facts'
import type { StreamType } from '@/protocol/types'
import { removeFromTrash } from '@/storage/cleanup/erasure'
import {
  advanceReadCursor,
  emitChatsNeedRecount,
  getReadCursor,
} from '@/storage/messages/read-cursors'
import type { ChatRow } from '@/storage/schema'
import {
  nextParticipation,
  type OwnSeat,
  participationOf,
  type ParticipationState,
} from '@/sync/participation'
import { orderKeyNow } from '@/storage/messages/relay-clock'
import type { ChatContext } from '../chat-context'
import { holdsChatKeys } from '../send/encryption-mode'
import {
  MEMBERSHIP_VIEW_TYPES,
  type MembershipEvent,
  membershipEventFromMessage,
  ownLeaveOf,
} from '../rosters/periods'
import { membershipSources } from './membership-sources'

type UpkeepContext = Pick<
  ChatContext,
  | 'fileService'
  | 'backlogSweeping'
  | 'chatEncryptionMode'
  | 'db'
  | 'keys'
  | 'locks'
  | 'materializeBacklog'
  | 'ports'
  | 'quarantine'
  | 'servicesUp'
  | 'state'
  | 'sync'
  | 'wsAdapter'
>

// ── The user's participation in a chat ──

/**
 * Updates and returns the user's participation state, erasing data of a left chat when due. Returns
 * "gone" if this call erased the chat.
 */
export async function evaluateParticipation(
  context: UpkeepContext,
  chatId: string,
): Promise<ParticipationState | 'gone'> {
  const { db } = context
  const chat = await db.chats.get(chatId)
  if (!chat) return 'member'
  const before = participationOf(chat.participation)
  const own = await ownSeat(context, chat)
  if (!own) await moveToSeatedIdentity(context, chat)
  const { record, action } = nextParticipation(chat.participation, own, Date.now())
  if (!record) {
    await purgeChatData(context, chatId)
    console.log(`[ChatService] 30 суток от выхода — чат стёрт ${shortId(chatId)}`)
    return 'gone'
  }

  if (action === 'retire') {
    await retireLocalChatData(context, chatId)
    console.log(
      `[ChatService] Неделя без своего J — выход подтверждён, держу только журнал членства ${shortId(chatId)}`,
    )
  }
  if (action !== 'none') await db.chats.update(chatId, { participation: record })
  // Not awaited: catching up depends on other members, and the caller may be in the middle of
  // receiving.
  if (action === 'clear')
    catchUpAfterReturn(context, chatId, before).catch((error: unknown) => {
      console.error(`[ChatService] Синхронизация после возврата не удалась для ${chatId}:`, error)
    })
  return participationOf(record)
}

/**
 * An account file does not say which identity takes part in a chat, so restored chats are listed for
 * the first one. Once its members are known, moves such a chat to the local identity that has a seat.
 */
async function moveToSeatedIdentity(
  { db }: Pick<ChatContext, 'db'>,
  { id: chatId, participantAvatarId, inviteToken, isSystem }: ChatRow,
): Promise<void> {
  // With a token, the identity is joining at this moment.
  if (!participantAvatarId || inviteToken || isSystem) return
  const { storage } = membershipSources(db)
  const avatars = await db.avatars.toArray()
  const listed = avatars.find(({ id }) => id === participantAvatarId)
  for (const { id, did } of avatars) {
    if (id === participantAvatarId || !did) continue
    if (!(await storage.findIntroductionByDid(chatId, did))?.isActive) continue
    const cursor = listed && (await getReadCursor(db, chatId, listed.did))
    if (cursor) await advanceReadCursor(db, chatId, did, cursor.lastReadTs, cursor.lastReadMsgId)
    await db.chats.update(chatId, { participantAvatarId: id })
    emitChatsNeedRecount([chatId])
    return
  }
}

async function catchUpAfterReturn(
  context: Pick<ChatContext, 'db' | 'materializeBacklog' | 'sync'>,
  chatId: string,
  before: ParticipationState,
): Promise<void> {
  // The membership rows of the timeline were erased with the messages, so rebuild them from the
  // log.
  if (before === 'departed') {
    await markUnapplied(context, chatId, 'membership')
    await context.materializeBacklog(chatId, { whenBusy: 'rerun' })
  }
  await context.sync?.requestSync(chatId)
}

/** Runs `evaluateParticipation` for every chat that the user may have left. */
export async function evaluateAllParticipation(context: UpkeepContext): Promise<void> {
  for (const chatId of await chatsInDoubt(context)) {
    try {
      await evaluateParticipation(context, chatId)
    } catch (error) {
      console.error(`[ChatService] Шаг участия не удался для ${chatId}:`, error)
    }
  }
}

async function chatsInDoubt({ db, state }: Pick<ChatContext, 'db' | 'state'>): Promise<string[]> {
  const [chats, avatars] = await Promise.all([db.chats.toArray(), db.avatars.toArray()])
  const dids = new Map(avatars.map(({ id, did }) => [id, did]))
  const actorDid = state.eventStore.getActorDid()
  const own = [...dids.values(), actorDid].filter(Boolean)
  const seats = await db.chatIntroductions.where('avatarDid').anyOf(own).toArray()
  const seated = new Map<string, Set<string>>()
  for (const { chatId, avatarDid, isActive } of seats)
    if (isActive) seated.set(chatId, (seated.get(chatId) ?? new Set()).add(avatarDid))

  const isPlainMember = ({ id, participation, participantAvatarId = '' }: ChatRow) =>
    !participation && seated.get(id)?.has(dids.get(participantAvatarId) || actorDid)
  return chats.filter((chat) => !isPlainMember(chat)).map(({ id }) => id)
}

/** Returns when the user's identity last joined and left the chat. */
export async function ownSeat(
  { db, state }: Pick<ChatContext, 'db' | 'state'>,
  { id: chatId, participantAvatarId }: ChatRow,
): Promise<OwnSeat | undefined> {
  const avatar = participantAvatarId ? await db.avatars.get(participantAvatarId) : undefined
  const did = avatar?.did || state.eventStore.getActorDid()
  if (!did) return undefined
  const [seat, log] = await Promise.all([
    membershipSources(db).storage.findIntroductionByDid(chatId, did),
    ownMembershipLog(db, chatId),
  ])
  const logged = ownLeaveOf(log, did)
  if (!seat) return logged

  const { isActive, leftReason, leftAt, introducedAt } = seat
  const joins = [logged?.joinedAt, isActive ? introducedAt.getTime() : undefined]
  const joinedAt = Math.max(...joins.filter((at) => at !== undefined))
  return {
    leftByOwnLeave: !isActive && leftReason === 'left',
    ...(leftAt && { leftAt: leftAt.getTime() }),
    ...(Number.isFinite(joinedAt) && { joinedAt }),
  }
}

/** Reads the chat's joins and exits from its timeline rows. */
async function ownMembershipLog(db: ChatContext['db'], chatId: string): Promise<MembershipEvent[]> {
  const rows = await db.messagesView
    .where('[chatId+type]')
    .anyOf(MEMBERSHIP_VIEW_TYPES.map((type) => [chatId, type]))
    .toArray()
  return rows.flatMap((row) => membershipEventFromMessage(row) ?? [])
}

// ── Rejoining ──

export type RejoinRefusal = 'not-left' | 'key-rotated' | 'no-key' | 'no-right'

/** Returns why the identity cannot rejoin a chat that it left, or undefined if it can. */
export async function returnCheck(
  context: Pick<ChatContext, 'db' | 'keys' | 'membership'>,
  chatId: string,
  { did, hotPublicKey }: { did: string; hotPublicKey: string },
): Promise<RejoinRefusal | undefined> {
  const { db, membership } = context
  const chat = await db.chats.get(chatId)
  if (participationOf(chat?.participation) !== 'leaving') return 'not-left'
  const seat = await membershipSources(db).storage.findIntroductionByDid(chatId, did)
  if (seat?.isActive !== false || seat.leftReason !== 'left' || !seat.leftAt) return 'not-left'
  if (Number(chat?.keyEpochAt) > seat.leftAt.getTime()) return 'key-rotated'
  if (chat?.encryptionMode !== 'none' && !(await holdsChatKeys(context, chatId))) return 'no-key'

  const inviteToken = chat?.inviteToken ?? (await membership.ownJoinToken(chatId, did))
  const { right } = await membership.joinRightFor(chatId, {
    did,
    hotPublicKey,
    atMs: orderKeyNow() / 1000,
    ...omitNullish({ inviteToken }),
  })
  return right === 'granted' ? undefined : 'no-right'
}

// ── Erasing chat data ──

/**
 * Erases a left chat's content but keeps its membership log, which other members may still request.
 */
export async function retireLocalChatData(context: UpkeepContext, chatId: string): Promise<void> {
  const { db, fileService, quarantine, state } = context
  await fileService?.forgetChat(chatId)
  await quarantine.clearChat(chatId)
  await db.retireChatData(chatId)
  state.membershipPeriods.invalidate(chatId)
  forgetKeysAndMode(context, chatId)
}

export async function purgeChatData(context: UpkeepContext, chatId: string): Promise<void> {
  const { db, fileService, quarantine, state, wsAdapter } = context
  await refuseStorageChat(db, chatId)
  await fileService?.forgetChat(chatId)
  context.sync?.cleanupChat(chatId)
  await quarantine.clearChat(chatId)
  await db.deleteAllChatData(chatId, false)
  await removeFromTrash(db, chatId)
  // If the user is invited again, the old member list must not reappear.
  state.membershipCache.delete(chatId)
  state.membershipPeriods.invalidate(chatId)
  forgetKeysAndMode(context, chatId)
  wsAdapter.unsubscribe(chatId)
}

function forgetKeysAndMode(
  { keys, chatEncryptionMode }: Pick<ChatContext, 'chatEncryptionMode' | 'keys'>,
  chatId: string,
): void {
  keys.chatKeys.invalidateChat(chatId)
  chatEncryptionMode.delete(chatId)
}

// ── Rebuilding the membership of all chats ──

export interface RebuiltChat {
  chatId: string
  title: string
  /** The number of events that were applied again. */
  events: number
}

export async function rematerializeAllChats(context: UpkeepContext): Promise<RebuiltChat[]> {
  // Without the services nothing would replay the log, and the deleted seats would be lost.
  if (!context.servicesUp) throw new Error('Журнал применять некому: службы чатов не запущены')
  const { db, locks, state } = context
  const rebuilt: RebuiltChat[] = []
  for (const { id: chatId, name, participation } of await db.chats.toArray()) {
    // The timeline of a chat that was left long ago is erased, and must not come back.
    if (participationOf(participation) === 'departed') continue
    const events = await locks.withLiveChatLock(chatId, () => forgetMembership(context, chatId))
    await sweepLog(context, chatId)
    rebuilt.push({ chatId, title: name || chatId, events })
  }
  state.membershipCache.touch()
  return rebuilt
}

/**
 * Deletes the chat's derived membership data and marks its whole log as unapplied. Returns the
 * number of events.
 */
async function forgetMembership(
  context: Pick<ChatContext, 'db' | 'state'>,
  chatId: string,
): Promise<number> {
  const { db, state } = context
  const clocks = {
    classDeclarations: undefined,
    nameClock: undefined,
    avatarClock: undefined,
    pictureFileClock: undefined,
  }
  // One transaction: if the tab closes, the next start's sweep must find the log marked.
  const tables = [db.chatIntroductions, db.chats, db.messagesView, db.rawEvents]
  const events = await db.transaction('rw', tables, async () => {
    await db.chatIntroductions.where({ chatId }).delete()
    await db.chats.update(chatId, clocks as object)
    await db.messagesView
      .where('[chatId+type]')
      .anyOf(MEMBERSHIP_VIEW_TYPES.map((type) => [chatId, type]))
      .delete()
    return markUnapplied(context, chatId)
  })
  invalidateChatFacts(chatId)
  state.membershipCache.delete(chatId)
  state.membershipPeriods.invalidate(chatId)
  return events
}

/** Makes the next sweep of the chat's log apply its events again, or those of one stream. */
export async function markUnapplied(
  { db }: Pick<ChatContext, 'db'>,
  chatId: string,
  streamType?: StreamType,
): Promise<number> {
  const log = streamType
    ? db.rawEvents.where('[chatId+streamType]').equals([chatId, streamType])
    : db.rawEvents.where({ chatId })
  // Applying one of our own unsent messages again would mark it as sent, and it would never leave.
  const unsent = new Set(await db.messagesView.where({ sending: 1 }).primaryKeys())
  const ids = (await log.primaryKeys()).filter((id) => !unsent.has(id))
  await db.rawEvents.bulkUpdate(ids.map((key) => ({ key, changes: { materialized: false } })))
  return ids.length
}

const BUSY_POLL_MS = 50

/**
 * Applies the chat's backlog. Repeats while another sweep is running, since that one may have read
 * the log too early.
 */
async function sweepLog(
  context: Pick<ChatContext, 'backlogSweeping' | 'materializeBacklog'>,
  chatId: string,
): Promise<void> {
  await context.materializeBacklog(chatId, { whenBusy: 'rerun' })
  if (!context.backlogSweeping.has(chatId)) return
  await sleep(BUSY_POLL_MS)
  await sweepLog(context, chatId)
}
