import { withTabLock } from '@/platform/tabs/with-tab-lock'
import type { ChatRow } from '@/storage/schema'
import { goneSince } from '@/storage/user/identities'
import type { ChatContext } from '../../chat-context'
import { announceChatMembership } from '../../devices/chat-list-sync'
import { anySeatOf } from '../../membership/any-seat-of'
import { evaluateParticipation, hasNewerLink } from '../../participation/evaluate-participation'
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
  // Meanwhile, another tab may have used it, or this page been closed.
  if (!(await context.db.chats.get(chatId))?.linkOpenedAsMember) return
  // All tabs call this for every membership change, but a link serves one return.
  await withTabLock(`kiv-return:${context.db.name}:${chatId}`, () => joinAgain(context, chatId))
}

async function joinAgain(context: ChatContext, chatId: string): Promise<void> {
  const { db } = context
  const chat = await db.chats.get(chatId)
  const link = chat?.linkOpenedAsMember
  const avatar = await context.identities.seatIdentityOf(chatId)
  const seat = avatar && (await anySeatOf(context, chatId, avatar.did))
  if (!link || !seat || !goneSince(seat)) return
  try {
    if (!hasNewerLink(chat, seat)) return
    const { inviteToken, inviterDid, at } = link
    // Otherwise the screens would judge our return by the link before this one.
    await db.chats.update(chatId, { inviteToken, inviterDid, linkMadeAt: at })
    await ensureIntroduced(context, avatar, chatId, { inviteToken, inviterDid })
  } finally {
    // Not earlier: without the link, the chat would count as left until we have joined. Nor is it kept if the members
    // refuse it, because trying again would not help.
    await db.chats.update(chatId, { linkOpenedAsMember: undefined })
    await evaluateParticipation(context, chatId)
  }
  // The device on which we left has taken the chat off the account's list.
  await announceChatMembership(context, chatId)
}
