import { Dexie } from 'dexie'
import { relayTimeOf, seatHolderOf } from '@/protocol/events/envelope'
import { microsToDate } from '@/protocol/time'
import type { ChatDatabase } from '@/storage/database'
import type { ChatContext } from '../chat-context'
import { storedEventOf } from '../membership/membership-storage'

type SeatsContext = Pick<
  ChatContext,
  'db' | 'keys' | 'state' | 'permissions' | 'membershipChanges' | 'seatWaits' | 'locks'
>

/** The time, on the relays' clock, at which a member's seat was closed or reopened. */
interface SeatChange {
  chatId: string
  did: string
  after: Date
}

/** The log and hot keys are dated by their senders' clocks, which may be this far behind. */
const MAX_CLOCK_ERROR_MS = 24 * 3_600_000

const lessClockError = (time: Date): Date => new Date(time.getTime() - MAX_CLOCK_ERROR_MS)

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
    if (await hasUpdateAfterExit(db, chatId, did, exit.leftAt))
      await reapplyAfter({ chatId, did, after: exit.leftAt }, ['I', 'J', 'L', 'R'])
  }
  // Only a finished batch of history has marked the events that it refused.
  const reapplyAfter = (change: SeatChange, types: string[]): Promise<void> =>
    locks.afterChatUnlock(change.chatId, async () => {
      if (!(await reopenEventsAfter(context, change, types))) return
      seatWaits.noteLogWaiting(change.chatId)
      await seatWaits.wake(change.chatId)
    })

  eventStore.onAsync('PARTICIPANT_LEFT', async ({ aggregateId, payload }) => {
    const { participantDid, leftAt = new Date() } = payload
    await close(aggregateId, participantDid, { leftAt, leftReason: 'left' })
  })
  eventStore.onAsync('PARTICIPANT_REMOVED', async ({ aggregateId, payload }) => {
    const { participantDid, removedBy, removedAt: leftAt = new Date() } = payload
    // Whatever the member was doing, their signal that they have stopped would be refused.
    state.activityService.handleIncoming(aggregateId, participantDid, '', '', false)
    const exit = { leftAt, leftReason: 'removed', ...(removedBy && { removedBy }) } as const
    await close(aggregateId, participantDid, exit)
    context.membershipChanges.checkKeyDue(aggregateId)
  })
  // An exit that arrived before this earlier rejoin found the seat already closed, and an invite by the
  // member was refused, so apply them again.
  eventStore.onAsync('PARTICIPANT_RETURNED', ({ aggregateId, payload }) =>
    reapplyAfter({ chatId: aggregateId, did: payload.participantDid, after: payload.returnedAt }, [
      'I',
      'L',
      'R',
    ]),
  )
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

/** Whether a closed seat has a key or role update that may be later than the exit: a rejoin. */
async function hasUpdateAfterExit(
  db: ChatDatabase,
  chatId: string,
  did: string,
  exit: Date,
): Promise<boolean> {
  const [seat] = await db.seatsOf(chatId, did)
  const isLate = [seat?.hotKeyAt, seat?.rolesAt].some((at) => at && at > lessClockError(exit))
  return isLate && !seat?.isActive
}

/**
 * Marks the applied membership events of the given types that a member sent or that concern them as
 * pending again, if they are later than `after` on the relays' clock. Returns true if there were any.
 */
async function reopenEventsAfter(
  { db, keys }: SeatsContext,
  { chatId, did, after }: SeatChange,
  types: readonly string[],
): Promise<boolean> {
  const rows = await db.rawEvents
    .where('[chatId+streamType+wallClockTime]')
    .between([chatId, 'membership', lessClockError(after)], [chatId, 'membership', Dexie.maxKey])
    .filter(({ envelopeType, materialized }) => materialized && types.includes(envelopeType))
    .toArray()
  const ids: string[] = []
  for (const { id, envelope, timestamp } of rows) {
    const event = await storedEventOf(chatId, envelope, keys.chatKeys)
    if (!event || ![event.S, seatHolderOf(event)].includes(did)) continue
    if (microsToDate(relayTimeOf(event, timestamp)) > after) ids.push(id)
  }
  await db.rawEvents.bulkUpdate(ids.map((key) => ({ key, changes: { materialized: false } })))
  return ids.length > 0
}
