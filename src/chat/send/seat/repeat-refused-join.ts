import { sleep } from '@/base/sleep'
import { parseInviteToken } from '@/protocol/contact/invites'
import { relayTimeOf } from '@/protocol/events/envelope'
import { chatIsLeft } from '@/storage/log/events'
import type { ChatRow } from '@/storage/schema'
import { orderKeyNow } from '@/storage/messages/relay-clock'
import type { ChatContext } from '../../chat-context'
import { accessChangesOf } from '../../membership/access-changes'
import { anySeatOf } from '../../membership/any-seat-of'
import { type Seat, seatTimeOf } from '../../membership/seats'
import { placeRefusedJoins } from '../../rosters/place-joins'
import { ensureIntroduced } from './introduction'

const MAX_WAIT_MS = 600_000

/**
 * Joins again if our join was sent while the chat was closed, and it has been opened since. Members
 * judge a join by its own time, so the earlier one would never be accepted.
 */
export async function repeatRefusedJoin(context: ChatContext, chat: ChatRow): Promise<void> {
  const { db } = context
  const { id: chatId } = chat
  if (!chat.inviteToken || chat.inviteMode !== 'open' || chatIsLeft(chat)) return
  const openedAt = (accessChangesOf(chat).at(-1)?.at ?? 0) * 1000
  const aheadMs = (openedAt - orderKeyNow(chatId)) / 1000
  if (!openedAt || aheadMs > MAX_WAIT_MS) return
  if (aheadMs >= 0) {
    // Our clock is behind the creator's, so a join sent now would be dated before the opening too.
    await sleep(aheadMs + 1)
    const later = await db.chats.get(chatId)
    return later && repeatRefusedJoin(context, later)
  }
  const avatar = await context.identities.findSender(chat.participantAvatarId)
  if (!avatar) return
  // We seat ourselves if the genesis arrives before the closing does, so our own seat proves nothing.
  const seat = await anySeatOf(context, chatId, avatar.did)
  // By joining again after the members have let us in, we would come back from a removal that we have not
  // heard of yet. They refuse nobody for whom one of them has reserved a seat, and has set its role.
  if (parseInviteToken(chat.inviteToken)?.to === avatar.did) return
  if (seat?.isActive && (seat.rolesAt || !chat.lacksHistory)) return
  if (seat?.isActive && !(await wasClosedAt(context, chatId, seat.introducedAt))) return
  const joinedAt = await lastJoinOf(context, chatId, avatar.did, seat)
  if (!joinedAt || joinedAt >= openedAt) return
  context.state.closedChats.delete(chatId)
  await ensureIntroduced(context, avatar, chatId, { force: true, afterRefusal: true })
  await placeRefusedJoins(context, chatId)
}

/**
 * Returns when somebody last joined, in microseconds. Those who have left or been removed want to come back
 * only if they have joined again since, and that join still waits: any other is from before they knew.
 */
export async function lastJoinOf(
  { membership }: Pick<ChatContext, 'membership'>,
  chatId: string,
  did: string,
  seat: Seat | undefined,
): Promise<number | undefined> {
  const [join] = await membership.eventsOf(chatId, did, ['J'], { pending: !seat?.isActive })
  const joinedAt = join && relayTimeOf(join.event, join.row.timestamp)
  return joinedAt && joinedAt > Number(seat?.leftAt ?? 0) * 1000 ? joinedAt : undefined
}

/** Judges by the next change, because a guest of a closed chat may never have seen the closing. */
async function wasClosedAt({ db }: ChatContext, chatId: string, time: Date): Promise<boolean> {
  const changes = await db.messagesView
    .where('[chatId+type]')
    .equals([chatId, 'access_change'])
    .sortBy('ts')
  const { access, inviteMode } =
    changes.find((change) => seatTimeOf(change) > time)?.technicalData ?? {}
  return (access ?? inviteMode) === 'open'
}
