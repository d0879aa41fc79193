import type { ChatRow } from '@/client/contract/types'
import { screenState } from '@/stores/screen-state'

/** Returns why the other person of a direct chat cannot be reached there, if that is so. */
export function missingPeer(chat: ChatRow | undefined): 'awaited' | 'left' | undefined {
  if (chat?.type !== 'direct' || !chat.peer) return undefined
  const { membershipCache } = screenState()
  membershipCache.versionOf(chat.id)
  if (!membershipCache.isLoaded(chat.id)) return undefined
  const seat = membershipCache.resolveMember(chat.id, chat.peer)
  // An invite reserves a seat, which has no key until the person joins.
  if (!seat?.hotPublicKey) return 'awaited'
  return seat.isActive ? undefined : 'left'
}
