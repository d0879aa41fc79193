import { isFounder } from '@/protocol/contact/invites'
import type { ChatContext } from '../chat-context'

/**
 * Returns the invite token for the identity's next join: the one that it has just been given, or else the one
 * that it came with.
 */
export async function joinTokenFor(
  { db, membership }: Pick<ChatContext, 'db' | 'membership'>,
  chatId: string,
  did: string,
  given?: string,
): Promise<string | undefined> {
  // The creator and the two people of a direct chat need no token, and one could keep them out. The creator's
  // own is void once they have changed their hot key. With the other person's, a join waits for that
  // person's seat, so that both would wait for each other if both join again.
  if (isFounder(await membership.getGenesisFacts(chatId), did)) return undefined
  const chat = await db.chats.get(chatId)
  return given ?? chat?.inviteToken ?? (await membership.ownJoinToken(chatId, did))
}
