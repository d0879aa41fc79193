import type { ChatRow } from '@/storage/schema'
import type { ChatContext } from '../../chat-context'
import { sendIntroductionMessage } from './introduction'

/** Announces a profile change that was made while our join was pending, once our seat has opened. */
export async function announcePendingProfile(
  context: ChatContext,
  { id: chatId, isProfileUnannounced }: ChatRow,
): Promise<void> {
  const { db } = context
  if (!isProfileUnannounced) return
  const avatar = await context.identities.seatIdentityOf(chatId)
  if (!avatar || !(await db.getJoinedIntroduction(chatId, avatar.id, avatar.did))) return
  // Only the call that clears the mark sends the update.
  const cleared = await db.chats
    .where({ id: chatId })
    .filter(({ isProfileUnannounced }) => Boolean(isProfileUnannounced))
    .modify((chat) => {
      delete chat.isProfileUnannounced
    })
  if (cleared) await sendIntroductionMessage(context, avatar, chatId, undefined, { isUpdate: true })
}
