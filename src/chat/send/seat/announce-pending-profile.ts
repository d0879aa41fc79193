import { logError } from '@/base/errors'
import { perOwner } from '@/base/per-owner'
import type { ChatRow } from '@/storage/schema'
import type { ChatContext } from '../../chat-context'
import { sendIntroductionMessage, showsProfileOf } from './introduction'

const underWayIn = perOwner<ChatContext, Set<string>>(() => new Set())

/** Announces a profile change that the chat has not been told of, once we have a seat there. */
export async function announcePendingProfile(
  context: ChatContext,
  { id: chatId, isProfileUnannounced }: ChatRow,
): Promise<void> {
  const { db, keys } = context
  const underWay = underWayIn(context)
  // Each update is a change to the seat, after which this is called again.
  if (!isProfileUnannounced || underWay.has(chatId) || keys.hotKeyPending.has(chatId)) return
  underWay.add(chatId)
  try {
    const avatar = await context.identities.seatIdentityOf(chatId)
    const seat = avatar && (await db.getJoinedIntroduction(chatId, avatar.id, avatar.did))
    if (!seat) return
    if (!(await showsProfileOf(context, avatar, seat)))
      await sendIntroductionMessage(context, avatar, chatId, undefined, { isUpdate: true })
    await db.chats.update(chatId, { isProfileUnannounced: undefined })
  } finally {
    underWay.delete(chatId)
  }
}

/** Does so in all chats, because the page may have been closed before it had told each of them. */
export async function announcePendingProfiles(context: ChatContext): Promise<void> {
  const marked = await context.db.chats
    .filter(({ isProfileUnannounced }) => Boolean(isProfileUnannounced))
    .toArray()
  for (const chat of marked)
    await announcePendingProfile(context, chat).catch(
      logError(`[ChatService] Profile not announced in ${chat.id}:`),
    )
}
