import { refuseStorageChat } from '@/account/sync-chat'
import { logError } from '@/base/errors'
import { withTabLock } from '@/platform/tabs/with-tab-lock'
import { relayTimeOf } from '@/protocol/events/envelope'
import type { ChatContext } from '../chat-context'
import { announceChatMembership, dropChatMembership } from '../devices/chat-list-sync'
import { anySeatOf } from '../membership/any-seat-of'
import { isPublicChannel } from '@/storage/is-public-channel'
import { readPackChat } from '../membership/pack-chat'
import { standingInRow } from '../membership/read-own-standing'
import { purgeChatData } from '../participation/erase-chat-data'
import { evaluateParticipation, ownSeat } from '../participation/evaluate-participation'
import { type RejoinRefusal, returnCheck } from '../participation/return-check'
import { isWrittenHere } from '../receive/event-log'
import { ensureIntroduced } from './seat/introduction'
import { datedAfter, newSystemMessage, publishMembershipEvent } from './membership'

/**
 * Leaves a chat. A removed member and a public channel's reader have no seat to close, so they send
 * no event: the members would refuse it, and the reader's would name them to the relay. Pass `isListed: false` if
 * another device has taken the chat off the account's list.
 */
export async function leaveChat(
  context: ChatContext,
  chatId: string,
  { isListed = true } = {},
): Promise<void> {
  const { db } = context
  const chat = await db.chats.get(chatId)
  if (!chat) throw new Error('Нет чата')
  const { id, did } = await context.identities.requireSender(chat.participantAvatarId)
  const seat = await anySeatOf(context, chatId, did)
  const since = Date.now()
  const { leftAt = since, joinedAt = leftAt } = (await ownSeat(context, chatId, did, seat)) ?? {}
  // The row says so for some seconds more after the user has rejoined.
  if (standingInRow(chat, seat, did).kind === 'left' && joinedAt <= leftAt) return
  const isPack = (await readPackChat(context, chatId)).kind !== 'other'
  // If that device has listed the pack again meanwhile, a second removal would undo it.
  if (isPack && !seat) await (isListed ? erasePack : purgeChatData)(context, chatId)
  else if (seat ? seat.isActive : !isPublicChannel(chat)) await sendLeaveEvent(context, chatId, id)
  else {
    context.state.returns.delete(chatId)
    // If the user has rejoined and still waits to be let in, that join must not bring the chat back.
    const participation = { state: 'leaving', since, leftAt: Math.max(leftAt, joinedAt) } as const
    await db.chats.update(chatId, { participation })
  }
  // Uninstalled last: until the chat is left, a manifest that arrives would install the pack again.
  if (isPack) await context.stickers?.uninstallPack(chatId)
}

/**
 * Leaves a chat again if another device of the user has left it, and this one has sent joins since, but
 * before it learned of that. A change of the profile or the mute is sent as a join, which the members
 * take for a return.
 */
export const leaveAgain = (context: ChatContext, chatId: string): Promise<void> =>
  // All tabs call this at once, but only one may leave: the members would see each departure.
  withTabLock(`kiv-leave-again:${context.db.name}:${chatId}`, async () => {
    if (await hasRejoinedUnaware(context, chatId)) await leaveChat(context, chatId)
  })

async function hasRejoinedUnaware(context: ChatContext, chatId: string): Promise<boolean> {
  return (await lastJoin(context, chatId))?.isUnaware === true
}

/**
 * Whether the user, who has left the chat on another device or was removed, has come back on this one after a time (µs).
 */
export async function hasReturnedSince(
  context: ChatContext,
  chatId: string,
  sinceMicros: number,
): Promise<boolean> {
  const last = await lastJoin(context, chatId)
  return last !== undefined && !last.isUnaware && last.seatedAt * 1000 > sinceMicros
}

/** Describes this device's last join, unless the user is outside the chat or another device has joined since. */
async function lastJoin(context: ChatContext, chatId: string) {
  const did = (await context.identities.seatIdentityOf(chatId))?.did
  const seat = did && (await anySeatOf(context, chatId, did))
  if (!seat || !seat.isActive) return undefined
  const events = await context.membership.eventsOf(chatId, did, ['J', 'L'])
  const timeOf = ({ row, event }: (typeof events)[number]) => relayTimeOf(event, row.timestamp)
  const newestFirst = events.toSorted((a, b) => timeOf(b) - timeOf(a))
  const leave = newestFirst.find(({ event }) => event.T === 'L')?.row
  const [last] = newestFirst
  // If several devices have sent joins, the one that sent the last join decides.
  if (last?.event.T !== 'J' || !isWrittenHere(last.row)) return undefined
  const sentAt = last.row.wallClockTime.getTime()
  return {
    /** Whether another device had left before, and this one did not know. Otherwise, the user has really returned. */
    isUnaware: leave !== undefined && !isWrittenHere(leave) && sentAt < Number(leave.syncedAt),
    /** When the present stay began (ms). The last join may only have changed the profile or the mute. */
    seatedAt: seat.introducedAt.getTime(),
  }
}

/**
 * Erases the chat of a pack that the user has no seat in, or that nobody else knows: there is nothing
 * to come back to. The account's list is changed first, since the chat's row tells which identity's
 * list it is.
 */
export async function erasePack(context: ChatContext, chatId: string): Promise<void> {
  await dropChatMembership(context, chatId).catch(
    logError('[ChatService] The pack is still listed for the other devices:'),
  )
  await purgeChatData(context, chatId)
}

/** Returns why the user cannot rejoin a chat that they left, or undefined if they can. */
export async function checkReturn(
  context: ChatContext,
  chatId: string,
): Promise<RejoinRefusal | undefined> {
  const { id = '', did } = (await context.identities.seatIdentityOf(chatId)) ?? {}
  const hotPublicKey = did && (await context.keys.hotKeys.publicKey(id))
  return hotPublicKey ? returnCheck(context, chatId, { did, hotPublicKey }) : 'not-left'
}

/** Rejoins a chat that the user left. Returns the reason if that is not possible. */
export async function returnToChat(
  context: ChatContext,
  chatId: string,
): Promise<RejoinRefusal | undefined> {
  const refusal = await checkReturn(context, chatId)
  if (refusal) return refusal
  const avatar = await context.identities.requireSender(
    (await context.identities.seatIdentityOf(chatId))?.id,
  )
  await ensureIntroduced(context, avatar, chatId, { force: true })
  const participation = await evaluateParticipation(context, chatId)
  if (participation !== 'member')
    throw new Error(`Своё вступление не вернуло места (участие ${participation})`)
  announceChatMembership(context, chatId).catch(
    logError('[ChatService] The return was not announced to the other devices:'),
  )
  return undefined
}

/** Leaves a chat as the given identity, or else as the current one. */
export async function sendLeaveEvent(
  context: ChatContext,
  chatId: string,
  avatarId?: string,
): Promise<void> {
  await refuseStorageChat(context.db, chatId)
  const { did, name } = await context.identities.requireSender(avatarId)
  const leave = newSystemMessage(context, chatId, did, {
    type: 'leave',
    content: `${name} left the chat`,
    technicalData: {
      type: 'participant_left',
      chatId,
      participantDid: did,
      avatarName: name,
      timestamp: new Date().toISOString(),
    },
  })
  const seat = await anySeatOf(context, chatId, did)
  const dated = datedAfter(context, leave, seat?.introducedAt)
  const { accepted, retryable, reason } = await publishMembershipEvent(context, dated)
  if (!accepted && !retryable)
    throw new Error(`Собственный выход отвергнут движком членства: ${reason}`)
  // Readers of an open channel have no seat to close, so evaluate our participation explicitly.
  await evaluateParticipation(context, chatId).catch((error: unknown) => {
    console.error(`[ChatService] Шаг участия после своего выхода не удался для ${chatId}:`, error)
  })
}
