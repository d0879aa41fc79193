import { omitNullish } from '@/base/values'
import { isSignedWithAny } from '@/protocol/crypto/signatures'
import { relayTimeOf, seatHolderOf } from '@/protocol/events/envelope'
import { microsToDate } from '@/protocol/time'
import type { MessageView, ProtocolEvent } from '@/protocol/types'
import { retractEvents } from '@/storage/messages/retract-events'
import type { SeatRow } from '@/storage/schema'
import type { ChatContext } from '../../chat-context'
import { accessChangesOf } from '../../membership/access-changes'
import { addAccessChange } from '../../membership/chat-metadata'
import { storedEventOf } from '../../membership/membership-storage'
import { seatTimeOf } from '../../membership/seats'
import {
  type MembershipEvent,
  type MembershipPeriod,
  periodAt,
  readMembershipEvents,
} from '../../rosters/periods'
import type { RosterMember } from '../../rosters/roster'
import { askForChatKey } from '../../rotation/key-requests'
import { replaceKeyOfRefused } from '../../rotation/keys-of-guests'
import type { Arrival } from '../outcomes'
import { refreshSeats } from './refresh-seats'
import { mayRetract, retractSince } from './retract-after-exit'

/**
 * Checks joins again that were accepted before we learned that the chat had been closed, that the
 * guest had left before, or that their inviter had. Devices that learned of it earlier have refused
 * them. The caller must hold the chat's lock.
 */
export async function judgeJoinsAgain(
  context: ChatContext,
  change: MessageView,
  arrival: Arrival,
): Promise<void> {
  const { db, locks, membership, state } = context
  const { chatId, senderAvatarId, technicalData, type } = change
  const isClosing = type === 'access_change' && technicalData?.inviteMode === 'closed'
  if (!isClosing && type !== 'leave' && type !== 'participant_removed') return
  const since = Number(seatTimeOf(change))
  const roster = await state.membershipCache.ensureLoaded(chatId, db)
  const later = roster
    .getActive()
    .filter(({ joinedAt, isCreator }) => Number(joinedAt) > since && !isCreator)
  if (!later.length) return
  const chat = await db.chats.get(chatId)
  const changes = accessChangesOf(chat)
  const leaver = technicalData?.participantDid ?? senderAvatarId
  // Anybody can backdate an exit, so it counts only if it comes with history that we lacked.
  // Otherwise the members accepted these guests before the exit was sent.
  const voidsLinks =
    type === 'leave' && !roster.isActive(leaver) && arrival !== 'live' && chat?.lacksHistory
  // In a direct chat, the invited person's seat comes from the chat's genesis, so it stays valid when their inviter
  // leaves.
  const genesis = voidsLinks ? await membership.getGenesisFacts(chatId) : undefined
  const guests = later.filter(({ did, inviterDid, joinedAt }) =>
    isClosing || did === leaver
      ? changes.findLast(({ at }) => at <= Number(joinedAt))?.mode === 'closed'
      : voidsLinks && inviterDid === leaver && did !== genesis?.targetDid,
  )
  // Wait for the lock: the joins may be among the events that are being applied together with this
  // one.
  if (guests.length) await locks.afterChatUnlock(chatId, () => judgeAgain(context, chatId, guests))
}

/**
 * Lets our own join wait again if a new chat key shows that the members have not let us in, or not yet: until
 * then, we may have judged by what somebody without that key has told us. Also asks the members for the key.
 * Must not be called under the chat's lock.
 */
export async function judgeOwnJoinAgain(context: ChatContext, chatId: string): Promise<void> {
  const { db, identities, membership, state } = context
  const chat = await db.chats.get(chatId)
  const own = chat?.lacksHistory && (await identities.participantOf(chat))
  if (!own || !(await membership.lacksNewestKey(chatId))) return
  const roster = await state.membershipCache.ensureLoaded(chatId, db)
  const guest = roster.getActive().find(({ did, isCreator }) => did === own.did && !isCreator)
  if (guest) {
    state.keylessChats.set(chatId, state.keylessChats.get(chatId) ?? Date.now())
    await judgeAgain(context, chatId, [guest])
  }
  // Until a moment ago, we may have known no member whom we could ask for the key. They refuse it to all who have
  // not joined.
  if (await membership.hasPendingJoinFrom(chatId, own.did)) askForChatKey(context, chatId)
}

/**
 * Lets our return wait because the chat's creator answers that it is closed. That was announced while we were out,
 * under a key that we lack. From anybody else, the answer proves nothing.
 */
export async function judgeOwnReturnAgain(
  context: ChatContext,
  chatId: string,
  answer: ProtocolEvent,
): Promise<void> {
  const { db, identities, membership, state, sync } = context
  const creator = (await membership.getGenesisFacts(chatId))?.creatorDid
  if (!creator || answer.rt !== sync?.sessionOf(chatId).tag) return
  if (!(await isSignedWithAny(answer, await membership.provenKeys(chatId, creator)))) return
  const chat = await db.chats.get(chatId)
  const own = chat && (await identities.participantOf(chat))
  const roster = await state.membershipCache.ensureLoaded(chatId, db)
  const guest = roster.getActive().find(({ did }) => did === own?.did && did !== creator)
  const [stay] = guest ? await staysByLink(context, chatId, [guest]) : []
  if (!guest || !stay?.exit) return
  const closing = { mode: 'closed', at: Number(guest.joinedAt) - 1, isBound: false } as const
  const accessChanges = addAccessChange(accessChangesOf(chat), closing)
  await db.chats.update(chatId, { accessChanges, inviteMode: 'closed' })
  await judgeAgain(context, chatId, [guest])
}

async function judgeAgain(
  context: ChatContext,
  chatId: string,
  guests: readonly RosterMember[],
): Promise<void> {
  await context.locks.withLiveChatLock(chatId, () => takeSeatsBack(context, chatId, guests))
  await context.seatWaits.applyLog(chatId)
  await replaceKeyOfRefused(
    context,
    chatId,
    guests.map(({ did }) => did),
  )
}

async function takeSeatsBack(
  context: ChatContext,
  chatId: string,
  guests: readonly RosterMember[],
): Promise<void> {
  const { db, state } = context
  const stays = await staysByLink(context, chatId, guests)
  if (!stays.length) return
  const seats = (await Promise.all(stays.map(({ guest }) => db.seatsOf(chatId, guest.did)))).flat()
  const periods = await state.membershipPeriods.getPeriods(chatId, db)
  const closed = seats.flatMap((seat) => {
    const { exit } = stays.find(({ guest }) => guest.did === seat.avatarDid)!
    return exit ? closedBy(exit, seat, periods) : []
  })
  // The user's own join stays in the timeline while it waits.
  const own = new Set((await db.avatars.toArray()).map(({ did }) => did))
  const retraction = {
    eventIds: stays.flatMap(({ eventIds }) => eventIds),
    messageIds: stays.flatMap(({ guest, joinIds }) => (own.has(guest.did) ? [] : joinIds)),
    reactionIds: [],
  }
  // In one transaction: a join that is judged again while its seat is still open would be accepted, and
  // without its seat, one that counts as applied would never be judged again.
  await retractEvents(db, chatId, retraction, async () => {
    await db.chatIntroductions.bulkDelete(seats.map(({ id }) => id))
    await db.chatIntroductions.bulkPut(closed)
  })
  const dids = stays.map(({ guest }) => guest.did)
  refreshSeats(context, chatId, dids, closed)
  const exits = new Map<string, number>()
  for (const stay of stays) exits.set(stay.guest.did, await absentSince(context, chatId, stay))
  await retractSince(context, chatId, exits)
}

/**
 * Returns since when (µs) a guest whose join does not count was no member. With the join, we also accepted what
 * they had written between their last exit and it.
 */
async function absentSince(
  context: ChatContext,
  chatId: string,
  { guest, exit }: Stay,
): Promise<number> {
  const remover = exit?.type === 'R' ? exit.sender : undefined
  if (exit && (await mayRetract(context, chatId, exit.ts, remover))) return exit.ts
  return guest.joinedAt.getTime() * 1000
}

/** Returns a member's seat as their last exit left it. */
const closedBy = (
  { type, ts, sender }: MembershipEvent,
  seat: SeatRow,
  periods: readonly MembershipPeriod[],
): SeatRow =>
  omitNullish({
    ...seat,
    isActive: false,
    introducedAt: microsToDate(periodAt(periods, seat.avatarDid, ts - 1)?.from ?? ts),
    leftAt: microsToDate(ts),
    leftReason: type === 'R' ? 'removed' : 'left',
    removedBy: type === 'R' ? sender : undefined,
    awaitedSince: undefined,
  }) as SeatRow

/** The present stay of a guest in the chat. */
interface Stay {
  guest: RosterMember
  /** How the stay before it ended. */
  exit: MembershipEvent | undefined
  /** The membership events of the present stay, and the joins among them. */
  eventIds: string[]
  joinIds: string[]
}

/**
 * Returns the stays of those guests who joined by a link alone, without an invite event that reserved
 * their seat. Leaves out those who were invited later by somebody who has been removed since: that
 * invite would now be refused.
 */
async function staysByLink(
  { db, keys, state }: ChatContext,
  chatId: string,
  guests: readonly RosterMember[],
): Promise<Stay[]> {
  const roster = state.membershipCache.getOrCreate(chatId)
  const exits = (await readMembershipEvents(chatId, db))
    .filter(({ type }) => type === 'L' || type === 'R')
    .sort((a, b) => a.ts - b.ts)
  const stays = new Map<unknown, Stay>()
  for (const guest of guests) {
    const exit = exits.findLast(
      ({ sender, subject = sender, ts }) =>
        subject === guest.did && microsToDate(ts) < guest.joinedAt,
    )
    stays.set(guest.did, { guest, exit, eventIds: [], joinIds: [] })
  }
  const rows = await db.eventsOfTypes(chatId, ['I', 'J', 'K', 'L', 'R'])
  for (const { id, envelope, timestamp } of rows) {
    const event = await storedEventOf(chatId, envelope, keys.chatKeys)
    const stay = event && stays.get(seatHolderOf(event))
    const at = event && relayTimeOf(event, timestamp)
    if (!stay || !at || at <= (stay.exit?.ts ?? 0)) continue
    stay.eventIds.push(id)
    if (event.T === 'J') stay.joinIds.push(id)
    // An invite event counts even if its author has left the chat since.
    const inviter = event.T === 'I' ? roster.get(event.S) : undefined
    const isReserved = microsToDate(at) <= stay.guest.joinedAt
    if (inviter && (isReserved || inviter.leftReason === 'removed')) stays.delete(stay.guest.did)
  }
  return [...stays.values()]
}
