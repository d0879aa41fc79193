import type { MessageView } from '@/protocol/types'
import { orderKeyOf } from '@/storage/messages/order'
import { retractEvents } from '@/storage/messages/retract-events'
import type { SeatRow } from '@/storage/schema'
import type { ChatContext } from '../../chat-context'
import { anySeatOf } from '../../membership/any-seat-of'
import { acceptByChatForm } from '../../membership/channels'
import { seatTimeOf } from '../../membership/seats'
import { clearKeyRotationDebt } from '../../rotation/debt'
import { refreshSeats } from './refresh-seats'
import { mayRetract } from './retract-after-exit'

/** A removal that took longer to reach a relay (µs) has waited for a connection. */
const WAITED_US = 2_000_000

/**
 * Takes back whom an identity of the user has removed, if the members refuse that: this device was offline, and they had
 * removed the user, or withdrawn the right to publish in a channel, before the removal reached them. Otherwise, the user
 * and these people would not get each other's messages once the user is back. Must be called for each event that gives
 * somebody a role or removes them, and when a relay has accepted a removal. The caller must hold the chat's lock.
 */
export async function takeBackRemovals(
  context: ChatContext,
  chatId: string,
  did: string,
): Promise<void> {
  const { db, seatWaits } = context
  const own = await anySeatOf(context, chatId, did)
  const mayPublish = await acceptByChatForm(context, chatId, { T: 'R', S: did })
  // What a user does before leaving reaches the members before the departure.
  if (!own || own.leftReason === 'left' || (own.isActive && mayPublish)) return
  const since = Number(own.isActive ? own.rolesAt : own.leftAt) * 1000
  // An exit that is dated back must not bring people back whom the user had removed before.
  if (!own.isActive && !(await mayRetract(context, chatId, since, own.removedBy))) return

  const refused = await db.messagesView
    .where('[chatId+type]')
    .equals([chatId, 'participant_removed'])
    .filter((row) => row.technicalData?.removedBy === did && cameTooLate(row, since))
    .toArray()
  const seats = (
    await Promise.all(refused.map((removal) => seatsClosedBy(context, removal)))
  ).flat()
  if (!seats.length) return
  const ids = refused.map(({ id }) => id)
  // The members of a channel judge them again once the user may publish there.
  const retraction = { eventIds: mayPublish ? [] : ids, messageIds: ids, reactionIds: [] }
  await retractEvents(db, chatId, retraction, async () => {
    await db.chatIntroductions.bulkPut(seats)
  })
  // The removal of the user brings a new key anyway.
  if (!own.isActive) await clearKeyRotationDebt(db, chatId)
  const dids = seats.map(({ avatarDid }) => avatarDid)
  refreshSeats(context, chatId, dids, seats)
  seatWaits.noteLogWaiting(chatId)
}

function cameTooLate(removal: MessageView, since: number): boolean {
  const { acceptedAt = 0 } = removal
  return acceptedAt >= since && acceptedAt - orderKeyOf(removal) > WAITED_US
}

/** Returns the seats that a removal has closed, as they were before. */
async function seatsClosedBy({ db }: ChatContext, removal: MessageView): Promise<SeatRow[]> {
  const seats = await db.seatsOf(removal.chatId, removal.technicalData?.participantDid ?? '')
  const closedAt = Number(seatTimeOf(removal))
  return seats.flatMap((seat) => {
    const { leftAt, leftReason: _, removedBy: __, ...open } = seat
    return Number(leftAt) === closedAt ? { ...open, isActive: true } : []
  })
}
