import { logError } from '@/base/errors'
import type { ChatContext } from '../chat-context'

// An event that overtakes its sender's key rotation fails the signature check and is dropped. Once
// the rotation arrives, a sync fetches the event again.

type SyncingContext = Pick<ChatContext, 'sync'>

/** The chats in which an event was dropped for its signature since the last key rotation. */
const affectedChats = new WeakMap<SyncingContext, Set<string>>()

export function noteRejectedSignature(context: SyncingContext, chatId: string): void {
  affectedChats.set(context, (affectedChats.get(context) ?? new Set<string>()).add(chatId))
}

/** Call this after a member's new hot key has been applied. */
export function refetchRejectedEvents(context: SyncingContext, chatId: string): void {
  if (!affectedChats.get(context)?.delete(chatId)) return
  context.sync?.requestSync(chatId).catch(logError('[ChatService] No sync after a key rotation:'))
}
