import { Dexie } from 'dexie'
import type { ChatDatabase } from '@/storage/database'
import type { ChatContext } from '../context'

type SeatsContext = Pick<
  ChatContext,
  'db' | 'state' | 'permissions' | 'currentAvatarId' | 'settleKeyRotationLater' | 'seatWaits'
>

/** Lets the stored seats follow what the page tells of the members. */
export function setupEventStore(context: SeatsContext): void {
  const { db, state, permissions, seatWaits } = context
  const { eventStore, membershipPeriods } = state
  const forget = (chatId: string, did: string): void => {
    permissions.invalidateParticipant(chatId, did)
    membershipPeriods.invalidate(chatId)
  }
  /** A seat that was opened again since then stays open. */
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
    // A return that came before the exit has changed nothing.
    if (await hasLaterNews(db, chatId, did, exit.leftAt))
      await judgeAnew(chatId, exit.leftAt, ['I', 'J'])
  }
  const judgeAnew = async (chatId: string, after: Date, types: string[]): Promise<void> => {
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
  // An exit that came before the return that it follows found the seat closed.
  eventStore.onAsync('PARTICIPANT_RETURNED', ({ aggregateId, payload }) =>
    judgeAnew(aggregateId, payload.returnedAt, ['L', 'R']),
  )
  eventStore.onAsync('PARTICIPANT_INVITED', async ({ aggregateId, payload }) => {
    forget(aggregateId, payload.participantDid)
    context.settleKeyRotationLater(aggregateId)
  })
}

/** Whether a closed seat knows of something that was said after its exit. */
async function hasLaterNews(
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

/** Lets events of the log be judged once more. Says whether there was any. */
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
