import { shortId } from '@/base/values'
import { logError } from '@/base/errors'
import {
  advanceReadCursor,
  emitChatsNeedRecount,
  getReadCursor,
} from '@/storage/messages/read-cursors'
import { clockOffsets } from '@/storage/messages/relay-clock'
import { chatIsLeft } from '@/storage/log/events'
import type { ChatRow } from '@/storage/schema'
import { goneSince, hasJoined, seatsInAllChats } from '@/storage/user/identities'
import {
  nextParticipation,
  type OwnSeat,
  participationOf,
  type ParticipationState,
} from '@/sync/participation'
import type { ChatContext } from '../chat-context'
import {
  MEMBERSHIP_VIEW_TYPES,
  type MembershipEvent,
  membershipEventFromMessage,
  ownLeaveOf,
} from '../rosters/periods'
import { anySeatOf } from '../membership/any-seat-of'
import type { Seat } from '../membership/seats'
import { type ErasingContext, purgeChatData, retireLocalChatData } from './erase-chat-data'
import { markUnapplied } from './mark-unapplied'

type ParticipationContext = ErasingContext & Pick<ChatContext, 'seatWaits'>

/**
 * Updates and returns the user's participation state, erasing data of a left chat when due. Returns
 * "gone" if this call erased the chat.
 */
export async function evaluateParticipation(
  context: ParticipationContext,
  chatId: string,
): Promise<ParticipationState | 'gone'> {
  const { db } = context
  const chat = await db.chats.get(chatId)
  if (!chat) return 'member'
  if (chat.isPurged) {
    await purgeChatData(context, chatId)
    return 'gone'
  }
  const before = participationOf(chat.participation)
  const did = await ownDid(context, chat)
  const seat = did ? await anySeatOf(context, chatId, did) : undefined
  // A departure begins with a closed seat. Any member's change of name leads here, so do not read the
  // whole group's membership history for it.
  if (before === 'member' && seat?.isActive && !seat.awaitedSince) return before
  const own = did ? await ownSeat(context, chatId, did, seat) : undefined
  if (!own) await moveToSeatedIdentity(context, chat)
  // An exit is noted by this device's date. A relay with a slow clock would make it seem long past to the others.
  const now = before === 'member' ? Date.now() : (clockOffsets.dateForErasing() ?? 0)
  const { record, action } = nextParticipation(chat.participation, own, now)
  // Otherwise the screens would close a chat that the user has just opened by a link.
  if (action === 'mark' && hasNewerLink(chat, seat)) return before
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
  // The content of a departed chat was erased, and has to be fetched again.
  const erased = before === 'departed' && action === 'clear' && { lacksHistory: true }
  if (action !== 'none') {
    await db.chats.update(chatId, { participation: record, ...erased })
    // What the user cannot read counts as unread only while they are a member.
    emitChatsNeedRecount([chatId])
  }
  // Not awaited: catching up depends on other members, and the caller may be in the middle of
  // receiving.
  if (action === 'clear')
    catchUpAfterReturn(context, chatId, before).catch((error: unknown) => {
      console.error(`[ChatService] Синхронизация после возврата не удалась для ${chatId}:`, error)
    })
  // The user may have returned or left again while this ran. The evaluation for that event has still read the old
  // state, so evaluate once more.
  const isSeated = did && action !== 'none' && (await anySeatOf(context, chatId, did))?.isActive
  if ((action === 'mark' && isSeated) || (action === 'clear' && !isSeated))
    return evaluateParticipation(context, chatId)
  return participationOf(record)
}

/** Whether we are out of the chat, but have since opened a link by which `returnByNewerLink` joins again. */
export function hasNewerLink(chat: ChatRow | undefined, seat: Seat | undefined): boolean {
  const link = chat?.linkOpenedAsMember
  const goneAt = seat && goneSince(seat)
  if (!link || !goneAt) return false
  // We may have left after opening the link, and learn only now that we had been removed before.
  const leftAt = (chatIsLeft(chat) && chat.participation?.leftAt) || 0
  const { at, openedAt = at } = link
  return (chat.inviteMode === 'open' ? openedAt : at) > Math.max(goneAt.getTime(), leftAt)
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
  const avatars = await db.avatars.toArray()
  const listed = avatars.find(({ id }) => id === participantAvatarId)
  for (const { id, did } of avatars) {
    if (id === participantAvatarId || !did) continue
    if (!(await anySeatOf({ db }, chatId, did))?.isActive) continue
    const cursor = listed && (await getReadCursor(db, chatId, listed.did))
    if (cursor) await advanceReadCursor(db, chatId, did, cursor.lastReadTs, cursor.lastReadMsgId)
    await db.chats.update(chatId, { participantAvatarId: id })
    emitChatsNeedRecount([chatId])
    return
  }
}

/** Restores the history of a chat that the user has come back to. `before` is the state that has ended. */
export async function catchUpAfterReturn(
  context: Pick<ChatContext, 'db' | 'seatWaits' | 'sync'>,
  chatId: string,
  before: ParticipationState,
): Promise<void> {
  // The membership rows of the timeline were erased with the messages, and a sticker pack was
  // uninstalled, so rebuild them from the log.
  if (before === 'departed') await markUnapplied(context, chatId, 'membership')
  await markUnapplied(context, chatId, 'stickers')
  await context.seatWaits.applyLog(chatId)
  await context.sync?.requestSync(chatId)
}

const REPEAT_MS = 3_600_000

/**
 * Runs `evaluateAllParticipation` at once, when a relay has told the date, and then every hour. A page can
 * stay open for weeks, and the user is told on which day the history of a left chat is deleted. Resolves after the
 * first run.
 */
export function keepEvaluatingParticipation(context: ParticipationContext): Promise<void> {
  const evaluate = async () => {
    // The database is closed after a device reset.
    if (!context.db.isOpen()) return
    await evaluateAllParticipation(context).catch(
      logError('[ChatService] Шаг участия во всех чатах не удался:'),
    )
  }
  setInterval(evaluate, REPEAT_MS)
  if (!clockOffsets.dateForErasing()) clockOffsets.onDated(() => void evaluate())
  return evaluate()
}

/** Runs `evaluateParticipation` for every chat that the user may have left. */
export async function evaluateAllParticipation(context: ParticipationContext): Promise<void> {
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
  const seats = await seatsInAllChats(db, own)
  const seated = new Map<string, Set<string>>()
  for (const { chatId, avatarDid, isActive } of seats)
    if (isActive) seated.set(chatId, (seated.get(chatId) ?? new Set()).add(avatarDid))

  const isPlainMember = ({ id, isPurged, participation, participantAvatarId = '' }: ChatRow) =>
    !isPurged && !participation && seated.get(id)?.has(dids.get(participantAvatarId) || actorDid)
  return chats.filter((chat) => !isPlainMember(chat)).map(({ id }) => id)
}

async function ownDid(
  { db, state }: Pick<ChatContext, 'db' | 'state'>,
  { participantAvatarId }: ChatRow,
): Promise<string | undefined> {
  const avatar = participantAvatarId ? await db.avatars.get(participantAvatarId) : undefined
  return avatar?.did || state.eventStore.getActorDid()
}

/**
 * Returns when the user's identity last joined and left the chat. A join that the members have yet to accept
 * counts, too.
 */
export async function ownSeat(
  { db }: Pick<ChatContext, 'db'>,
  chatId: string,
  did: string,
  seat: Seat | undefined,
): Promise<OwnSeat | undefined> {
  const logged = ownLeaveOf(await ownMembershipLog(db, chatId), did)
  if (!seat) return logged

  const { isActive, leftReason, awaitedSince, leftAt = awaitedSince, introducedAt } = seat
  const joins = [logged?.joinedAt, hasJoined(seat) ? introducedAt.getTime() : undefined]
  const joinedAt = Math.max(...joins.filter((at) => at !== undefined))
  return {
    // An invite that arrived together with the departure has opened the seat again, but the user has not joined.
    leftByOwnLeave: awaitedSince
      ? Boolean(logged?.leftByOwnLeave)
      : !isActive && leftReason === 'left',
    ...(leftAt && { leftAt: leftAt.getTime() }),
    ...(Number.isFinite(joinedAt) && { joinedAt }),
  }
}

/**
 * Reads the chat's joins and exits from its timeline rows. Unlike the membership periods, this includes our own joins
 * that have not been accepted yet. Otherwise, the chat would still count as left while the user waits to be let in again.
 */
async function ownMembershipLog(db: ChatContext['db'], chatId: string): Promise<MembershipEvent[]> {
  const rows = await db.messagesView
    .where('[chatId+type]')
    .anyOf(MEMBERSHIP_VIEW_TYPES.map((type) => [chatId, type]))
    .toArray()
  return rows.flatMap((row) => membershipEventFromMessage(row) ?? [])
}
