import type { MessageView } from '@/protocol/types'
import { orderKeyOf } from '@/storage/messages/order'
import { orderKeyNow } from '@/storage/messages/relay-clock'
import type { ChatContext } from '../chat-context'
import { defer, type MembershipRefusal } from '../membership/membership-context'

/** How far ahead of the relays' clock an event may open or close a seat. */
const MAX_LEAD_MS = 10 * 60_000

const SEAT_CHANGES: ReadonlySet<string> = new Set([
  'avatar_introduction',
  'invite',
  'leave',
  'participant_removed',
])

/**
 * Defers a join, invite, leave or removal that is dated in the future, and schedules its retry. A
 * member whose join is dated next year could not be removed today, and one whose exit is dated next
 * year would vanish from the member list but could keep writing.
 */
export async function deferFutureSeatChange(
  { membership, seatWaits }: Pick<ChatContext, 'membership' | 'seatWaits'>,
  message: MessageView,
): Promise<MembershipRefusal | undefined> {
  const { type, chatId, senderAvatarId } = message
  const waitMs = (orderKeyOf(message) - orderKeyNow(chatId)) / 1000 - MAX_LEAD_MS
  if (waitMs <= 0 || !SEAT_CHANGES.has(type)) return undefined
  // Nobody can remove the creator, who may have founded the chat offline with a fast clock.
  const isJoin = type === 'avatar_introduction'
  if (isJoin && senderAvatarId === (await membership.getGenesisCreatorDid(chatId))) return undefined
  seatWaits.wakeWithin(chatId, waitMs)
  return defer('dated_ahead')
}
