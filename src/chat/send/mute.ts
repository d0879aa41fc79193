import type { ChatContext } from '../chat-context'
import { sendIntroductionMessage } from './introduction'
import { seatIdentityOf } from './sender'

/**
 * Mutes a chat until the given time (ms; 0 unmutes). A member's mute is stored on their seat, where
 * other members and devices see it. Without a seat it stays on this device.
 */
export async function muteViaSeat(
  context: ChatContext,
  chatId: string,
  until: number,
): Promise<void> {
  const { db } = context
  const avatar = await seatIdentityOf(context, chatId)
  if (!avatar) throw new Error('No avatar selected')
  const seat = await db.getJoinedIntroduction(chatId, avatar.id, avatar.did)
  if (seat)
    await sendIntroductionMessage(context, avatar, chatId, undefined, {
      isUpdate: true,
      mutedUntil: until,
    })
  const isKnown = await db.chats.where({ id: chatId }).modify((chat) => {
    if (seat) delete chat.mutedUntil
    else chat.mutedUntil = until
  })
  if (!isKnown) throw new Error('Нет чата')
}
