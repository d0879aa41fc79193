import { DIRECT_REQUEST_KIND, isDirectRefusedKnock } from '@/protocol/contact/knock-messages'
import { hasNonEmptyStrings } from '@/protocol/encoding'
import type { KnockRecord } from '@/storage/schema'

/** Returns the id of the chat that a knock offers, or undefined if it offers none. */
export function offeredChat({ content }: Pick<KnockRecord, 'content'>): string | undefined {
  if (content.kind !== DIRECT_REQUEST_KIND || !('invite' in content)) return undefined
  return hasNonEmptyStrings(content.invite, ['chatId']) ? content.invite.chatId : undefined
}

/**
 * Returns the id under which the account's chat list notes that a knock was declined, or undefined if it does not. A
 * refusal of our own request offers no chat, so it is noted under its own id, which is the same on all devices.
 */
export const notedAs = (knock: Pick<KnockRecord, 'id' | 'content'>): string | undefined =>
  isDirectRefusedKnock(knock.content) ? knock.id : offeredChat(knock)

/**
 * Identifies what a knock is about: the same person offering the same chat again. Undefined for a
 * knock that offers no chat.
 */
export function knockSubjectKey(
  knock: Pick<KnockRecord, 'senderDid' | 'content'>,
): string | undefined {
  const chatId = offeredChat(knock)
  return chatId && `${knock.senderDid}|${chatId}`
}
