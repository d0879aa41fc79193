import { logError } from '@/base/errors'
import { perOwner } from '@/base/per-owner'
import { sleep } from '@/base/sleep'
import type { ChatContext } from '@/chat/chat-context'
import { isPersonBlocked } from '@/chat/devices/is-person-blocked'
import { directPeerOf } from '@/chat/send/recipients'
import { mustAskBeforeKeySharing } from '@/keys/epochs/key-sharing'
import { cardOfMember } from '../direct-knocks'
import { knockDirectInWindow } from './knock-direct-in-window'

/** Two devices that have the chat hear each other within this time of the later one's start. */
const SILENCE_MS = 30_000
/** How long after somebody has connected a relay may report it. */
const REPORT_DELAY_MS = 60_000

/** Stops following the person in the chat that was opened before. */
const stopsOf = perOwner<ChatContext, { stop?: () => void }>(() => ({}))

/**
 * Offers the open direct chat again if the other person is connected, but nobody is heard there: they may have
 * restored an account file that is older than the chat. A device that has the chat ignores the offer.
 */
export async function followSilentPeer(
  context: ChatContext,
  chatId: string,
  silenceMs = SILENCE_MS,
): Promise<void> {
  const { db, state } = context
  const chat = await db.chats.get(chatId)
  const own = await context.identities.seatIdentityOf(chatId)
  const to = chat?.type === 'direct' ? directPeerOf(chat, own?.did) : undefined
  const following = stopsOf(context)
  following.stop?.()
  if (!to) return

  const check = async () => {
    await sleep(silenceMs)
    const since = state.presence.onlineSince(to) ?? 0
    const isSilent = since - REPORT_DELAY_MS > (state.heardAt.get(chatId) ?? 0)
    if (!isSilent || state.silentChats.has(chatId)) return
    // Whoever has left or blocked the other person does not ask for them.
    const isIn = own?.did && (await context.permissions.getActiveIntroduction(chatId, own.did))
    if (!isIn || (await isPersonBlocked(context, own, to))) return
    const card = await cardOfMember(db, chatId, to)
    if (!card) return
    state.silentChats.add(chatId)
    if (mustAskBeforeKeySharing()) return
    await knockDirectInWindow(context, { to, chat: chatId, name: card.name || to, card }, own)
  }
  following.stop = state.presence.onCameOnline((did) => {
    if (did === to) check().catch(logError('[knocks] The chat was not offered again:'))
  })
  await check()
}
