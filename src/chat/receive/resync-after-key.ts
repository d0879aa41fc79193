import { perOwner } from '@/base/per-owner'
import { logError } from '@/base/errors'
import type { ChatContext } from '../chat-context'

// Two things are dropped if they overtake a key rotation: an event signed with the sender's new hot
// key, and a sync frame encrypted under the chat's new key. A sync after the rotation makes up for
// both.

type SyncingContext = Pick<ChatContext, 'sync'>

/** The chats in which an event or sync frame was dropped because its key had not arrived yet. */
const affectedChatsOf = perOwner<SyncingContext, Set<string>>(() => new Set())

export function noteDroppedForKey(context: SyncingContext, chatId: string): void {
  affectedChatsOf(context).add(chatId)
}

/** Call this after a member's new hot key or a new chat key has been applied. */
export function resyncAfterKey(context: SyncingContext, chatId: string): void {
  if (!affectedChatsOf(context).delete(chatId)) return
  context.sync?.requestSync(chatId).catch(logError('[ChatService] No sync after a key rotation:'))
}
