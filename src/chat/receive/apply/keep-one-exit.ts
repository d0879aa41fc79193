import { relayTimeOf, seatHolderOf } from '@/protocol/events/envelope'
import type { MessageView } from '@/protocol/types'
import { orderKeyOf } from '@/storage/messages/order'
import { retractEvents } from '@/storage/messages/retract-events'
import type { ChatContext } from '../../chat-context'
import { storedEventOf } from '../../membership/membership-storage'
import { replacesExit, seatTimeOf } from '../../membership/seats'
import { memberNamedIn } from '../../rosters/periods'

const EXITS = ['leave', 'participant_removed']
const RETURNS = ['avatar_introduction', 'invite']

/**
 * Keeps one line for each stay, in whatever order a member's exits and her return arrive: several people can remove her
 * at the same moment, and she can leave before she learns of it. Drops the stored exits that do not count.
 *
 * @returns whether the given exit counts
 */
export async function keepOneExit(
  { db, keys }: Pick<ChatContext, 'db' | 'keys'>,
  exit: MessageView,
): Promise<boolean> {
  const { chatId, id } = exit
  const did = memberNamedIn(exit)
  const readRows = async (types: readonly string[]) => {
    const rows = db.messagesView.where('[chatId+type]').anyOf(types.map((type) => [chatId, type]))
    return rows.filter((row) => row.id !== id && memberNamedIn(row) === did).toArray()
  }
  const others = await readRows(EXITS)
  // Hardly anybody leaves a chat twice, and the joins of a large one take long to read.
  if (!others.length) return true

  const returns = (await readRows(RETURNS)).map(orderKeyOf)
  // What is being applied together with the exit, or once more, has no row yet.
  for (const { envelope, envelopeType, timestamp } of await db.pendingRawEvents(chatId)) {
    if (!['I', 'J'].includes(envelopeType)) continue
    const event = await storedEventOf(chatId, envelope, keys.chatKeys)
    if (event && seatHolderOf(event) === did) returns.push(relayTimeOf(event, timestamp))
  }
  const at = orderKeyOf(exit)
  const sameStay = others.filter((row) =>
    returns.every((time) => time < at === time < orderKeyOf(row)),
  )
  const replaces = (row: MessageView) =>
    replacesExit(
      { at: seatTimeOf(exit), reason: reasonOf(exit) },
      { leftAt: seatTimeOf(row), leftReason: reasonOf(row) },
    )
  if (!sameStay.every(replaces)) return false
  const messageIds = sameStay.map((row) => row.id)
  if (messageIds.length)
    await retractEvents(db, chatId, { eventIds: [], messageIds, reactionIds: [] })
  return true
}

const reasonOf = ({ type }: MessageView) => (type === 'leave' ? 'left' : 'removed')
