import { seatHolderOf } from '@/protocol/events/envelope'
import type { MessageView } from '@/protocol/types'
import { retractEvents } from '@/storage/messages/retract-events'
import type { ChatContext } from '../../chat-context'
import { storedEventOf } from '../../membership/membership-storage'
import { seatTimeOf } from '../../membership/seats'
import type { RosterMember } from '../../rosters/roster'
import { retractSince } from './retract-after-exit'

/**
 * Judges joins again that were accepted before we learned that the chat had been closed, or that their
 * inviter had left. Devices that learned it first have not accepted them. The caller must hold the chat's
 * lock.
 */
export async function judgeJoinsAgain(context: ChatContext, change: MessageView): Promise<void> {
  const { db, locks, seatWaits, state } = context
  const { chatId, senderAvatarId, technicalData, type } = change
  const isClosing = type === 'access_change' && technicalData?.inviteMode === 'closed'
  if (!isClosing && type !== 'leave') return
  const since = Number(seatTimeOf(change))
  const roster = await state.membershipCache.ensureLoaded(chatId, db)
  const later = roster
    .getActive()
    .filter(({ joinedAt, isCreator }) => Number(joinedAt) > since && !isCreator)
  if (!later.length) return
  const { accessChanges = [], lacksHistory } = (await db.chats.get(chatId)) ?? {}
  // If we have the history, the exit is a delayed one, and the members may have let the guests in before.
  if (!isClosing && !lacksHistory) return
  const reopened = accessChanges.find(({ at, mode }) => at > since && mode === 'open')
  const guests = later.filter(({ inviterDid, joinedAt }) =>
    isClosing ? Number(joinedAt) < (reopened?.at ?? Infinity) : inviterDid === senderAvatarId,
  )
  if (!guests.length) return
  // Their joins may be among the events that are being applied together with this one.
  await locks.afterChatUnlock(chatId, async () => {
    await locks.withLiveChatLock(chatId, () => takeSeatsBack(context, chatId, guests))
    await seatWaits.applyLog(chatId)
  })
}

async function takeSeatsBack(
  context: ChatContext,
  chatId: string,
  guests: readonly RosterMember[],
): Promise<void> {
  const { db, permissions, state } = context
  const { membershipCache, membershipPeriods } = state
  for (const [{ did, joinedAt }, eventIds] of await joinsByLink(context, chatId, guests)) {
    const seats = await db.seatsOf(chatId, did)
    await db.chatIntroductions.bulkDelete(seats.map(({ id }) => id))
    membershipCache.get(chatId)?.remove(did)
    membershipCache.touch(chatId)
    permissions.invalidateParticipant(chatId, did)
    await retractEvents(db, chatId, { eventIds, messageIds: eventIds, reactionIds: [] })
    membershipPeriods.invalidate(chatId)
    await retractSince(context, chatId, did, joinedAt.getTime() * 1000)
  }
}

/** Returns the membership events of those guests for whom no member has reserved a seat. */
async function joinsByLink(
  { db, keys, state }: ChatContext,
  chatId: string,
  guests: readonly RosterMember[],
): Promise<Map<RosterMember, string[]>> {
  const events = new Map<RosterMember, string[]>()
  const reserved = new Set<RosterMember>()
  for (const { id, envelope } of await db.eventsOfTypes(chatId, ['I', 'J', 'K', 'L', 'R'])) {
    const event = await storedEventOf(chatId, envelope, keys.chatKeys)
    const guest = event && guests.find(({ did }) => did === seatHolderOf(event))
    if (!guest) continue
    events.set(guest, [...(events.get(guest) ?? []), id])
    if (event.T === 'I' && state.membershipCache.get(chatId)?.isActive(event.S)) reserved.add(guest)
  }
  for (const guest of reserved) events.delete(guest)
  return events
}
