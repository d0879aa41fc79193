import type { ChatContext } from '../chat-context'
import { isPersonBlockedIn } from './blocks'
import { createBlockListAccess, type Identity } from './chat-list-sync'

/**
 * Whether one of the user's identities has blocked a person. Nobody is blocked if the list cannot be
 * read, and an identity never blocks itself. Code that cannot wait asks `db.blockedPeople`, which
 * follows the current identity's list.
 */
export async function isPersonBlocked(
  { ports: { account } }: Pick<ChatContext, 'ports'>,
  identity: Identity | null | undefined,
  did: string,
): Promise<boolean> {
  if (!account || !identity?.did || identity.did === did) return false
  try {
    return await isPersonBlockedIn(createBlockListAccess(account, identity), did)
  } catch (error) {
    console.warn('[ChatService] Чёрный список не прочитан:', error)
    return false
  }
}
