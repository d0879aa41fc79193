import { chatState } from '@/chat/chat-state'
import { identityIn } from './identity-in'

/** Returns when the user left the chat or was removed (ms), or NaN if they are not a former member. Reactive. */
export function ownExitFrom(chatId: string): number {
  const { membershipCache } = chatState()
  membershipCache.versionOf(chatId)
  const seat = membershipCache.get(chatId)?.get(identityIn(chatId)?.did ?? '')
  return seat?.isActive === false ? Number(seat.leftAt) : NaN
}

/** Whether a former member has joined the chat again on this device, and is not in it yet. Reactive. */
export const isReturning = (chatId: string): boolean =>
  ownExitFrom(chatId) <= (chatState().returns.get(chatId) ?? 0)
