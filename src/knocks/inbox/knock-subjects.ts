import { DIRECT_REQUEST_KIND } from '@/protocol/contact/knock-messages'
import { hasNonEmptyStrings } from '@/protocol/encoding'
import type { KnockRecord } from '@/storage/schema'

/** Returns the id of the chat that a knock offers, or undefined if it offers none. */
export function offeredChat({ content }: Pick<KnockRecord, 'content'>): string | undefined {
  if (content.kind !== DIRECT_REQUEST_KIND || !('invite' in content)) return undefined
  return hasNonEmptyStrings(content.invite, ['chatId']) ? content.invite.chatId : undefined
}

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
