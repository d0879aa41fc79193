import type { ChatRow } from '@/client/contract/types'
import { screenState } from '@/stores/screen-state'

/** Whether this is a direct chat that the other person has not accepted yet. */
export function isAwaitingPeer(chat: ChatRow | undefined): boolean {
  if (chat?.type !== 'direct' || !chat.peer) return false
  const { membershipCache } = screenState()
  membershipCache.versionOf(chat.id)
  if (!membershipCache.isLoaded(chat.id)) return false
  // An invite reserves a seat, which has no key until the person joins.
  return !membershipCache.resolveMember(chat.id, chat.peer)?.hotPublicKey
}
