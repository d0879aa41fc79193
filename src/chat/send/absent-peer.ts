import { nowMicroseconds } from '@/protocol/time'
import type { ChatRow } from '@/storage/schema'
import type { ChatContext } from '../chat-context'
import { directPeerWithoutWrapKey, enhancedRecipients } from './recipients'

/** Whether we cannot encrypt for the other person of a direct chat now, who has left it or not joined it yet. */
export async function isPeerAbsent(context: ChatContext, chat: ChatRow): Promise<boolean> {
  if (!chat.targetDid) return false
  const speaker = await context.identities.findSpeaker(chat.id)
  const members = await enhancedRecipients(context, chat.id, speaker, 'M')
  return directPeerWithoutWrapKey(chat, speaker?.did, members) !== undefined
}

/**
 * While the other person of a direct chat is out of it, messages wait, but reactions, read receipts and pins are sent,
 * encrypted for the user alone. Call this before one is encrypted, with its time (µs) if it has one already: it remembers
 * since when they have to be repeated once that person is back (`repeat-for-returned-peer.ts`).
 */
export async function noteAbsentPeer(
  context: ChatContext,
  chatId: string,
  ts = Infinity,
): Promise<void> {
  const { db } = context
  const chat = await db.chats.get(chatId)
  if (chat && !chat.missedByPeerSince && (await isPeerAbsent(context, chat)))
    await db.chats.update(chatId, { missedByPeerSince: Math.min(ts, nowMicroseconds()) })
}
