import { chatIsLeft } from '@/storage/log/events'
import type { ChatRow } from '@/storage/schema'
import { goneSince } from '@/storage/user/identities'
import type { ChatContext } from '../../chat-context'
import { anySeatOf } from '../../membership/any-seat-of'
import { ownLeaveOf, readMembershipEvents } from '../../rosters/periods'
import { ensureIntroduced } from './introduction'

/**
 * Joins again if we have been removed, but opened a newer link before we learned of it, or have been invited
 * again since. That link sent no join, because we still counted as a member. The invite lets us read and write
 * at once, but the others count us as a member only once we have joined.
 */
export async function returnAfterRemoval(context: ChatContext, chat: ChatRow): Promise<void> {
  const { id: chatId, linkOpenedAsMember: link } = chat
  if (chatIsLeft(chat)) return
  const avatar = await context.identities.seatIdentityOf(chatId)
  const seat = avatar && (await anySeatOf(context, chatId, avatar.did))
  const leftAt = seat && goneSince(seat)
  if (!leftAt) return
  // A link serves one return. If the members refuse it, trying again would not help.
  if (link) await context.db.chats.update(chatId, { linkOpenedAsMember: undefined })
  if (link && seat.leftReason !== 'left' && link.at > leftAt.getTime()) {
    const { inviteToken, inviterDid } = link
    return ensureIntroduced(context, avatar, chatId, { inviteToken, inviterDid })
  }
  // Whoever has left on another device stays out until they accept the invite.
  if (seat.isActive && !(await hasLeft(context, chatId, avatar.did)))
    await ensureIntroduced(context, avatar, chatId)
}

async function hasLeft({ db }: ChatContext, chatId: string, did: string): Promise<boolean> {
  return ownLeaveOf(await readMembershipEvents(chatId, db), did)?.leftByOwnLeave ?? false
}
