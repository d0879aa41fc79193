import type { ChatContext } from '../chat-context'
import { emitMembershipChanged } from './membership-changed'

/**
 * Notifies listeners of a membership change and schedules the follow-up work for after the chat's
 * lock is released.
 */
export async function handleMembershipChange(
  context: Pick<ChatContext, 'locks' | 'membershipChanges' | 'sync'>,
  chatId: string,
): Promise<void> {
  notifyMembershipListeners(context, chatId)
  await context.locks.afterChatUnlock(chatId, () => context.membershipChanges.followUp(chatId))
}

export function notifyMembershipListeners(
  { sync }: Pick<ChatContext, 'sync'>,
  chatId: string,
): void {
  sync?.notifyMembershipChanged(chatId)
  emitMembershipChanged(chatId)
}
