import { sleep } from '@/base/sleep'
import type { ChatContext } from '@/chat/chat-context'
import { directPeerOf } from '@/chat/send/recipients'
import { mustAskBeforeKeySharing } from '@/keys/epochs/key-sharing'
import { cardOfMember } from '../direct-knocks'
import { knockDirectInWindow } from './knock-direct-in-window'

/** A device that has the chat answers our request for news within this time of its opening. */
const SILENCE_MS = 30_000

/**
 * Offers a direct chat again if the other person is connected, but nobody answers there: they may have
 * restored an account file that is older than the chat. A device that has the chat ignores the offer.
 */
export async function offerToSilentPeer(
  context: ChatContext,
  chatId: string,
  silenceMs = SILENCE_MS,
): Promise<void> {
  const { db, state } = context
  const chat = await db.chats.get(chatId)
  const own = await context.identities.seatIdentityOf(chatId)
  const to = chat?.type === 'direct' ? directPeerOf(chat, own?.did) : undefined
  const card = to && (await cardOfMember(db, chatId, to))
  if (!card) return
  await sleep(silenceMs)
  const isSilent =
    state.presence.isOnline(to) && context.syncCoordinator?.hasHeard(chatId) === false
  if (!isSilent || state.silentChats.has(chatId)) return
  state.silentChats.add(chatId)
  if (!mustAskBeforeKeySharing())
    await knockDirectInWindow(context, { to, chat: chatId, name: card.name || to, card }, own)
}
