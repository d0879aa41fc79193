import { chatIsLeft } from '@/storage/log/events'
import type { ChatRow } from '@/storage/schema'
import { goneSince } from '@/storage/user/identities'
import type { ChatContext } from '../../chat-context'
import { announceChatMembership } from '../../devices/chat-list-sync'
import { anySeatOf } from '../../membership/any-seat-of'
import { evaluateParticipation } from '../../participation/evaluate-participation'
import { whenKeysOpen } from '../when-keys-open'
import { ensureIntroduced } from './introduction'

/**
 * Joins again if we have been removed or have left on another device, but opened a link before we learned of it.
 * That link sent no join, because we still counted as a member. It has to be newer than our exit, or in an open
 * chat, to have been opened after it.
 */
export async function returnByNewerLink(
  context: ChatContext,
  { id: chatId, linkOpenedAsMember }: ChatRow,
): Promise<void> {
  if (!linkOpenedAsMember) return
  // With locked keys, the join could not be signed, and the link would be lost.
  await whenKeysOpen(context, chatId)
  const chat = await context.db.chats.get(chatId)
  const link = chat?.linkOpenedAsMember
  if (!link) return
  const avatar = await context.identities.seatIdentityOf(chatId)
  const seat = avatar && (await anySeatOf(context, chatId, avatar.did))
  const goneAt = seat && goneSince(seat)
  if (!goneAt) return
  // A link serves one return. If the members refuse it, trying again would not help.
  await context.db.chats.update(chatId, { linkOpenedAsMember: undefined })
  const { inviteToken, inviterDid, at, openedAt = at } = link
  // We may have left after opening the link, and learn only now that we had been removed before.
  const leftAt = (chatIsLeft(chat) && chat.participation?.leftAt) || 0
  const wantedAt = chat.inviteMode === 'open' ? openedAt : at
  if (wantedAt <= Math.max(goneAt.getTime(), leftAt)) return
  // Otherwise the screens would judge our return by the link before this one.
  await context.db.chats.update(chatId, { inviteToken, inviterDid, linkMadeAt: at })
  await ensureIntroduced(context, avatar, chatId, { inviteToken, inviterDid })
  await evaluateParticipation(context, chatId)
  // The device on which we left has taken the chat off the account's list.
  await announceChatMembership(context, chatId)
}
