import type { ChatRow } from '@/client/contract/types'
import { identityIn } from '@/stores/chat/identity-in'
import { isMemberOf } from '@/stores/chat/open-chat-row'
import {
  isInvitedByLink,
  isRefusedByBlock,
  isRequestRefused,
  isRequestUnanswered,
} from '@/stores/knocks/request-notes'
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

/**
 * Returns another direct chat that the user and the same person are both in. If one of them has deleted a chat and
 * written again, there are two.
 */
export function otherChatWithPeer(
  { id, peer }: ChatRow,
  chats: readonly ChatRow[],
): ChatRow | undefined {
  const { membershipCache } = screenState()
  const own = identityIn(id)?.did
  return chats.find(
    (chat) =>
      chat.id !== id &&
      peer &&
      chat.peer === peer &&
      isMemberOf(chat) &&
      !missingPeer(chat) &&
      membershipCache.isLoaded(chat.id) &&
      // In the chat of another identity, the person would learn that both belong to the same user.
      identityIn(chat.id)?.did === own,
  )
}

/**
 * Returns what a direct chat waits for, if the other person is not in it. With 'again', the user has to
 * ask once more. With 'refused' and 'blocked', nothing follows unless the user asks again.
 */
export function awaitedStep(
  chat: ChatRow | undefined,
  mayPost: boolean,
): 'peer' | 'link' | 'again' | 'return' | 'refused' | 'blocked' | undefined {
  // Once the user has left the chat, nobody is asked into it any more.
  const reason = mayPost && missingPeer(chat)
  if (!chat || !reason) return undefined
  // What the user writes meanwhile is sent when the other person is back.
  if (reason === 'left') return 'return'
  if (chat.awaitsMessages) return undefined
  if (isRequestRefused(chat.id)) return isRefusedByBlock(chat.id) ? 'blocked' : 'refused'
  if (isRequestUnanswered(chat.id)) return 'again'
  return isInvitedByLink(chat.id) ? 'link' : 'peer'
}
