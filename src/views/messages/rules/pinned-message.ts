import type { MessageRow } from '@/chat/lists/chat-message-cache'
import type { Pin } from '@/stores/pins/message-pins'
import { isSelectable } from './message-kinds'

/**
 * Returns the newest pinned message among the loaded ones. Pins that nobody could remove are
 * skipped, or they would cover the others for good: any member can pin a system line, a deleted
 * message or an id that does not exist.
 */
export function findPinnedMessage(
  pins: readonly Pin[],
  loaded: (messageId: string) => MessageRow | undefined,
): MessageRow | undefined {
  for (const { messageId } of pins) {
    const message = loaded(messageId)
    if (message && isSelectable(message)) return message
  }
  return undefined
}
