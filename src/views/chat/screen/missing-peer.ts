import type { ChatRow } from '@/client/contract/types'
import { isInvitedByLink, isRequestRefused } from '@/stores/knocks/request-notes'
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

/** Returns what the other person of a direct chat has to do before the user's messages reach them, if anything. */
export function awaitedStep(
  chat: ChatRow | undefined,
  mayPost: boolean,
): 'peer' | 'link' | 'return' | undefined {
  // Once the user has left the chat, nobody is asked into it any more.
  const reason = mayPost && missingPeer(chat)
  if (!chat || !reason) return undefined
  // What the user writes meanwhile is sent when the other person is back.
  if (reason === 'left') return 'return'
  if (chat.awaitsMessages || isRequestRefused(chat.id)) return undefined
  return isInvitedByLink(chat.id) ? 'link' : 'peer'
}
