import { Dexie } from 'dexie'
import type { ChatDatabase } from '@/storage/database'
import type { ChatContext } from '../chat-context'

type SeatsContext = Pick<
  ChatContext,
  'db' | 'state' | 'permissions' | 'currentAvatarId' | 'settleKeyRotationLater' | 'seatWaits'
>

/**
 * Updates stored seats and membership caches in response to the event store's participant events.
 */
export function setupEventStore(context: SeatsContext): void {
  const { db, state, permissions, seatWaits } = context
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
    await db.chatIntroductions
      .where({ avatarDid: did })
      .filter((seat) => seat.chatId === chatId && seat.isActive && seat.introducedAt <= exit.leftAt)
      .modify({ isActive: false, ...exit })
    forget(chatId, did)
    // A rejoin that arrived before this exit had no effect at the time, so apply it again.
    if (await hasUpdateAfterExit(db, chatId, did, exit.leftAt))
      await reapplyAfter(chatId, exit.leftAt, ['I', 'J'])
  }
  const reapplyAfter = async (chatId: string, after: Date, types: string[]): Promise<void> => {
    if (!(await reopenEventsAfter(db, chatId, after, types))) return
    seatWaits.noteLogWaiting(chatId)
    await seatWaits.wake(chatId)
  }

  if (context.currentAvatarId) eventStore.setActorId(context.currentAvatarId)
  eventStore.onAsync('PARTICIPANT_LEFT', async ({ aggregateId, payload }) => {
    const { participantDid, leftAt = new Date() } = payload
    await close(aggregateId, participantDid, { leftAt, leftReason: 'left' })
  })
  eventStore.onAsync('PARTICIPANT_REMOVED', async ({ aggregateId, payload }) => {
    const { participantDid, removedBy, removedAt: leftAt = new Date() } = payload
    const exit = { leftAt, leftReason: 'removed', ...(removedBy && { removedBy }) } as const
    await close(aggregateId, participantDid, exit)
    context.settleKeyRotationLater(aggregateId)
  })
  // An exit that arrived before this earlier rejoin found the seat already closed, so apply it
  // again.
  eventStore.onAsync('PARTICIPANT_RETURNED', ({ aggregateId, payload }) =>
    reapplyAfter(aggregateId, payload.returnedAt, ['L', 'R']),
  )
  eventStore.onAsync('PARTICIPANT_INVITED', async ({ aggregateId, payload }) => {
    forget(aggregateId, payload.participantDid)
    context.settleKeyRotationLater(aggregateId)
  })
}

/** Whether a closed seat has a key or role update dated after the exit, which suggests a rejoin. */
async function hasUpdateAfterExit(
  db: ChatDatabase,
  chatId: string,
  did: string,
  exit: Date,
): Promise<boolean> {
  const seats = await db.chatIntroductions.where({ avatarDid: did }).toArray()
  const seat = seats.find((each) => each.chatId === chatId)
  const isLate = [seat?.hotKeyAt, seat?.rolesAt].some((at) => at && at > exit)
  return isLate && !seat?.isActive
}

/**
 * Marks applied membership events of the given types after a time as pending again. Returns true if
 * there were any.
 */
async function reopenEventsAfter(
  db: ChatDatabase,
  chatId: string,
  after: Date,
  types: readonly string[],
): Promise<boolean> {
  const events = await db.rawEvents
    .where('[chatId+streamType+wallClockTime]')
    .between([chatId, 'membership', after], [chatId, 'membership', Dexie.maxKey], false)
    .filter(({ envelopeType, materialized }) => materialized && types.includes(envelopeType))
    .primaryKeys()
  await db.rawEvents.bulkUpdate(events.map((key) => ({ key, changes: { materialized: false } })))
  return events.length > 0
}
