import type { ChatContext } from '../chat-context'

/** How many of the members who are online send an event again on average, beside its author. */
const HELPERS = 4

/**
 * Whether we should send an event again that somebody has missed. Its author always does. The other members draw
 * lots, so the answer can differ from call to call.
 */
export async function shouldResend(
  { db, identities, state }: Pick<ChatContext, 'db' | 'identities' | 'state'>,
  chatId: string,
  author: string,
): Promise<boolean> {
  const own = await identities.participantOf(await db.chats.get(chatId))
  const members = await db.getActiveIntroductions(chatId)
  // A relay may not tell who is online.
  const online = members.filter(({ avatarDid }) => state.presence.isOnline(avatarDid))
  const helpers = online.length || members.length
  return author === own?.did || Math.random() * helpers < HELPERS
}
