import { chatIsLeft } from '@/storage/log/events'
import { orderKeyNow } from '@/storage/messages/relay-clock'
import type { ChatContext } from '../chat-context'
import { membershipSources } from '../membership/membership-sources'
import { ensureIntroduced } from './introduction'
import { findSender } from './sender'

/**
 * Joins again if our join was sent while the chat was closed, and it has been opened since. Members
 * judge a join by its own time, so the earlier one would never be accepted.
 */
export async function repeatRefusedJoin(context: ChatContext, chatId: string): Promise<void> {
  const { db, membership } = context
  const chat = await db.chats.get(chatId)
  if (!chat?.inviteToken || chat.inviteMode !== 'open' || chatIsLeft(chat)) return
  const openedAt = (chat.inviteModeChangedAt ?? 0) * 1000
  if (!openedAt || openedAt >= orderKeyNow()) return
  const avatar = await findSender(context, chat.participantAvatarId)
  if (!avatar || (await membershipSources(db).storage.findIntroductionByDid(chatId, avatar.did)))
    return
  const [lastJoin] = await membership.eventsOf(chatId, avatar.did, ['J'])
  if (lastJoin && lastJoin.row.timestamp < openedAt)
    await ensureIntroduced(context, avatar, chatId, { force: true })
}
