import { perOwner } from '@/base/per-owner'
import { logError } from '@/base/errors'
import type { ChatContext } from '../chat-context'

// Some of what arrives is dropped although it will count later: an event signed with a new hot key or a
// sync frame encrypted under a new chat key, if it overtakes the key rotation, a post in a channel that
// overtakes its author's right to post, and the messages of a blocked person. A sync makes up for it once
// the key or the right has come, or the person is unblocked.

type SyncingContext = Pick<ChatContext, 'sync'>

/** The chats in which something was dropped since their last such sync. */
const affectedChatsOf = perOwner<SyncingContext, Set<string>>(() => new Set())

export function noteDropped(context: SyncingContext, chatId: string): void {
  affectedChatsOf(context).add(chatId)
}

/**
 * Call this after a member's new hot key or role or a new chat key has been applied, or a member is
 * unblocked.
 */
export function resyncDropped(context: SyncingContext, chatId: string): void {
  if (!affectedChatsOf(context).delete(chatId)) return
  context.sync?.requestSync(chatId).catch(logError('[ChatService] No sync for what was dropped:'))
}
