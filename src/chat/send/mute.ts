import { KeyedQueue } from '@/base/keyed-queue'
import { chatIsLeft } from '@/storage/log/events'
import type { ChatContext } from '../chat-context'
import { sendIntroductionMessage } from './seat/introduction'

const muteChanges = new KeyedQueue()

/**
 * Mutes a chat until the given time (ms; 0 unmutes). A member's mute is stored on their seat, where
 * other members and devices see it. Without a seat it stays on this device.
 */
export const muteViaSeat = (context: ChatContext, chatId: string, until: number): Promise<void> =>
  muteChanges.run(chatId, () => storeMute(context, chatId, until), context)

/** Moves a mute that was set while our join was still pending onto the seat, once that has opened. */
export function moveMuteToSeat(context: ChatContext, chatId: string): Promise<void> {
  async function move(): Promise<void> {
    const chat = await context.db.chats.get(chatId)
    if (chat?.mutedUntil === undefined || chatIsLeft(chat) || chat.encryptionMode === 'none') return
    await storeMute(context, chatId, chat.mutedUntil)
  }
  return muteChanges.run(chatId, move, context)
}

async function storeMute(context: ChatContext, chatId: string, until: number): Promise<void> {
  const { db } = context
  const avatar = await context.identities.seatIdentityOf(chatId)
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
