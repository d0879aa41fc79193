import type { ChatContext } from '../chat-context'
import {
  hasUpdateAfter,
  reopenEventsAfter,
  RETURN_TYPES,
  type SeatChange,
} from '../membership/membership-storage'

type SeatsContext = Pick<
  ChatContext,
  'db' | 'keys' | 'state' | 'permissions' | 'membershipChanges' | 'seatWaits' | 'locks'
>

/**
 * Updates stored seats and membership caches in response to the event store's participant events.
 */
export function setupEventStore(context: SeatsContext): void {
  const { db, state, permissions, seatWaits, locks } = context
  const { eventStore, membershipPeriods } = state
  const forget = (chatId: string, did: string): void => {
    permissions.invalidateParticipant(chatId, did)
    membershipPeriods.invalidate(chatId)
  }
  /** Closes a member's seat, unless they rejoined after the exit. */
  const close = async (
    chatId: string,
    did: string,
    exit: { leftAt: Date; leftReason: 'left' | 'removed'; removedBy?: string },
  ): Promise<void> => {
    // Whatever the member was doing, their signal that they have stopped would be refused.
    state.activityService.handleIncoming(chatId, did, '', '', false)
    await db.transaction('rw', db.chatIntroductions, async () => {
      const left = (await db.seatsOf(chatId, did)).filter(
        (seat) => seat.isActive && seat.introducedAt <= exit.leftAt,
      )
      await db.chatIntroductions.bulkPut(
        left.map((seat) => ({ ...seat, isActive: false, ...exit })),
      )
    })
    forget(chatId, did)
    // A rejoin that arrived before this exit had no effect at the time, so apply it again, together
    // with a later exit, which is refused while the seat is closed.
    if (await hasUpdateAfter(db, chatId, did, exit.leftAt))
      await reapplyAfter({ chatId, did, after: exit.leftAt }, RETURN_TYPES)
  }
  // Only a finished batch of history has marked the events that it refused.
  const reapplyAfter = (change: SeatChange, types: readonly string[]): Promise<void> =>
    locks.afterChatUnlock(change.chatId, async () => {
      const hasReopened = await reopenEventsAfter(
        { db, keys: context.keys.chatKeys },
        change,
        types,
      )
      if (hasReopened || !change.before) await seatWaits.applyLog(change.chatId)
    })

  eventStore.onAsync('PARTICIPANT_LEFT', async ({ aggregateId, payload }) => {
    const { participantDid, leftAt = new Date() } = payload
    await close(aggregateId, participantDid, { leftAt, leftReason: 'left' })
  })
  eventStore.onAsync('PARTICIPANT_REMOVED', async ({ aggregateId, payload }) => {
    const { participantDid, removedBy, removedAt: leftAt = new Date() } = payload
    const exit = { leftAt, leftReason: 'removed', ...(removedBy && { removedBy }) } as const
    await close(aggregateId, participantDid, exit)
    context.membershipChanges.checkKeyDue(aggregateId)
  })
  // An exit that arrived before this earlier rejoin found the seat already closed, and an invite by the
  // member was refused, so apply them again.
  eventStore.onAsync('PARTICIPANT_RETURNED', ({ aggregateId: chatId, payload }) => {
    const { participantDid: did, returnedAt: after, leftBy: before } = payload
    return reapplyAfter({ chatId, did, after, ...(before && { before }) }, ['I', 'L', 'R'])
  })
  // The timeline shows only the first join of each stay. A join that arrived before this earlier exit
  // seemed to continue the stay, so apply it again.
  eventStore.onAsync('PARTICIPANT_WAS_AWAY', ({ aggregateId, payload }) =>
    reapplyAfter({ chatId: aggregateId, did: payload.participantDid, after: payload.leftAt }, [
      'J',
    ]),
  )
  eventStore.onAsync('PARTICIPANT_INVITED', async ({ aggregateId, payload }) => {
    forget(aggregateId, payload.participantDid)
    context.membershipChanges.checkKeyDue(aggregateId)
  })
}
