import { chatIsLeft } from '@/storage/log/events'
import type { ChatRow } from '@/storage/schema'
import { goneSince } from '@/storage/user/identities'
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
  const leftAt = seat && goneSince(seat)
  if (!leftAt) return
  // A link serves one return. If the members refuse it, trying again would not help.
  await context.db.chats.update(chatId, { linkOpenedAsMember: undefined })
  const { inviteToken, inviterDid, at } = link
  if (seat.leftReason !== 'left' && at > leftAt.getTime())
    await ensureIntroduced(context, avatar, chatId, { inviteToken, inviterDid })
}
