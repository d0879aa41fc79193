import { chatIsLeft } from '@/storage/log/events'
import type { ChatRow } from '@/storage/schema'
import type { ChatContext } from '../../chat-context'
import { anySeatOf } from '../../membership/any-seat-of'
import { ensureIntroduced } from './introduction'

/**
 * Joins again if we have been removed, but opened a newer link before we learned of it. That link sent
 * no join, because we still counted as a member.
 */
export async function returnByNewerLink(context: ChatContext, chat: ChatRow): Promise<void> {
  const { id: chatId, linkOpenedAsMember: link } = chat
  if (!link || chatIsLeft(chat)) return
  const avatar = await context.identities.seatIdentityOf(chatId)
  const seat = avatar && (await anySeatOf(context, chatId, avatar.did))
  // A new invite reopens the seat before the user has joined again.
  if (!seat || (seat.isActive && !seat.awaitedSince)) return
  // A link serves one return. If the members refuse it, trying again would not help.
  await context.db.chats.update(chatId, { linkOpenedAsMember: undefined })
  const { inviteToken, inviterDid, at } = link
  const { isActive, awaitedSince, leftReason, leftAt } = seat
  const goneSince = isActive ? awaitedSince : leftReason === 'removed' && leftAt
  if (goneSince && at > Number(goneSince))
    await ensureIntroduced(context, avatar, chatId, { inviteToken, inviterDid })
}
