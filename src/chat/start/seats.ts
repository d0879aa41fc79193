import { Dexie } from 'dexie'
import type { ChatDatabase } from '../../storage/database'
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
    if (!(await reopenEntriesAfter(db, chatId, did, exit.leftAt))) return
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
  eventStore.onAsync('PARTICIPANT_INVITED', async ({ aggregateId, payload }) => {
    forget(aggregateId, payload.participantDid)
    context.settleKeyRotationLater(aggregateId)
  })
}

/**
 * Somebody's return may arrive before the exit that it follows. It changed nothing then, so it is to
 * be judged anew. Says whether there was any.
 */
async function reopenEntriesAfter(
  db: ChatDatabase,
  chatId: string,
  did: string,
  exit: Date,
): Promise<boolean> {
  const seats = await db.chatIntroductions.where({ avatarDid: did }).toArray()
  const seat = seats.find((each) => each.chatId === chatId)
  const isLate = [seat?.hotKeyAt, seat?.rolesAt].some((at) => at && at > exit)
  if (!isLate || seat?.isActive) return false
  const entries = await db.rawEvents
    .where('[chatId+streamType+wallClockTime]')
    .between([chatId, 'membership', exit], [chatId, 'membership', Dexie.maxKey], false)
    .filter(({ envelopeType, materialized }) => materialized && /^[IJ]$/.test(envelopeType ?? ''))
    .primaryKeys()
  await db.rawEvents.bulkUpdate(entries.map((key) => ({ key, changes: { materialized: false } })))
  return entries.length > 0
}
