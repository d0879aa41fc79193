import { seatHolderOf } from '@/protocol/events/envelope'
import type { MessageView } from '@/protocol/types'
import { retractEvents } from '@/storage/messages/retract-events'
import type { ChatContext } from '../../chat-context'
import { storedEventOf } from '../../membership/membership-storage'
import { seatTimeOf } from '../../membership/seats'
import type { RosterMember } from '../../rosters/roster'
import type { Arrival } from '../outcomes'
import { retractSince } from './retract-after-exit'

/**
 * Checks joins again that were accepted before we learned that the chat had been closed, or that
 * their inviter had left. Devices that learned of it earlier have refused them. The caller must
 * hold the chat's lock.
 */
export async function judgeJoinsAgain(
  context: ChatContext,
  change: MessageView,
  arrival: Arrival,
): Promise<void> {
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
  // Anybody can backdate an exit, so it counts only if it comes with history that we lacked.
  // Otherwise the members accepted these guests before the exit was sent.
  if (!isClosing && (arrival === 'live' || !lacksHistory)) return
  const reopened = accessChanges.find(({ at, mode }) => at > since && mode === 'open')
  const guests = later.filter(({ inviterDid, joinedAt }) =>
    isClosing ? Number(joinedAt) < (reopened?.at ?? Infinity) : inviterDid === senderAvatarId,
  )
  if (!guests.length) return
  // Wait for the lock: the joins may be among the events that are being applied together with this
  // one.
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
  const joins = await joinsByLink(context, chatId, guests)
  if (!joins.size) return
  // Mark the events as unapplied before deleting the seats. If the page closes in between, the next
  // start checks the joins again. The other way round, a rightful member would have no seat, and a
  // join that counts as applied would never restore it.
  const eventIds = [...joins.values()].flat()
  await retractEvents(db, chatId, { eventIds, messageIds: eventIds, reactionIds: [] })
  for (const { did } of joins.keys()) {
    const seats = await db.seatsOf(chatId, did)
    await db.chatIntroductions.bulkDelete(seats.map(({ id }) => id))
    membershipCache.get(chatId)?.remove(did)
    permissions.invalidateParticipant(chatId, did)
  }
  membershipCache.touch(chatId)
  membershipPeriods.invalidate(chatId)
  const exits = Array.from(
    joins.keys(),
    ({ did, joinedAt }) => [did, joinedAt.getTime() * 1000] as const,
  )
  await retractSince(context, chatId, new Map(exits))
}

/**
 * Returns the membership events of those guests who joined by a link alone, without an invite event
 * that reserved their seat. Leaves out the guests whose inviter has been removed since: the link is
 * void now, but may have been valid when they joined.
 */
async function joinsByLink(
  { db, keys, state }: ChatContext,
  chatId: string,
  guests: readonly RosterMember[],
): Promise<Map<RosterMember, string[]>> {
  const roster = state.membershipCache.getOrCreate(chatId)
  const byDid = new Map(guests.map((guest) => [guest.did, guest]))
  for (const { did, inviterDid = '' } of guests)
    if (roster.get(inviterDid)?.leftReason === 'removed') byDid.delete(did)
  const events = new Map<RosterMember, string[]>()
  for (const { id, envelope } of await db.eventsOfTypes(chatId, ['I', 'J', 'K', 'L', 'R'])) {
    const event = await storedEventOf(chatId, envelope, keys.chatKeys)
    const guest = event && byDid.get(String(seatHolderOf(event)))
    if (guest) events.set(guest, [...(events.get(guest) ?? []), id])
    // An invite event counts even if its author has left the chat since.
    if (guest && event.T === 'I' && roster.has(event.S)) byDid.delete(guest.did)
  }
  return new Map([...events].filter(([{ did }]) => byDid.has(did)))
}
