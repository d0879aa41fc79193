import { opaqueId } from '@/protocol/encoding'
import { type EventIdOwner, PUBLIC_ID_SECRET, reserveEventId } from '@/protocol/events/event-id'
import type { ChatContext } from '../chat-context'

export type EventIdContext = Pick<ChatContext, 'chatEncryptionMode' | 'identities' | 'keys'>

/**
 * Returns the id for one of our logged events. `sender` is a DID or a local avatar id. Receivers
 * reject the event if its chat, sender or time changes afterwards.
 *
 * A message is shown before anything is read from the database, so the id is merely random if the
 * sender's DID or the chat's keys are not in memory yet.
 */
export function newEventId(
  { identities, chatEncryptionMode, keys }: EventIdContext,
  { chatId, sender, ts }: EventIdOwner,
): string {
  const did = sender.startsWith('did:') ? sender : identities.byId(sender)?.did
  const isPublic = chatEncryptionMode.get(chatId) === 'none'
  const secret = isPublic ? PUBLIC_ID_SECRET : keys.chatKeys.peekEventIdSecret(chatId)
  return did && secret !== undefined
    ? reserveEventId({ chatId, sender: did, ts }, secret)
    : opaqueId()
}
