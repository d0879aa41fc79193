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
  loaded: (messageId: string) => MessageRow | null | undefined,
): MessageRow | undefined {
  for (const { messageId } of pins) {
    const message = loaded(messageId)
    if (message && isSelectable(message)) return message
  }
  return undefined
}

/** Any member can pin thousands of invented ids, and looking them all up would hold up the chat. */
const MAX_LOOKED_UP = 30

/**
 * Returns the id of the next pinned message to look up, or undefined once the newest one that can be
 * shown is known. `known` returns null for a message that was not found.
 */
export function nextPinToLookUp(
  pins: readonly Pin[],
  known: (messageId: string) => MessageRow | null | undefined,
): string | undefined {
  for (const { messageId } of pins.slice(0, MAX_LOOKED_UP)) {
    const message = known(messageId)
    if (message === undefined) return messageId
    if (message && isSelectable(message)) return undefined
  }
  return undefined
}
