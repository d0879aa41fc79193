import { logError } from '@/base/errors'
import type { TransportEnvelope } from '@/protocol/types'
import { orderKeyNow } from '@/storage/messages/relay-clock'
import type { ChatContext } from '../../chat-context'

/** Marks one of our messages as sent, once a relay has accepted it. */
export function markMessageSent(
  { db, state }: Pick<ChatContext, 'db' | 'state'>,
  chatId: string,
  messageId: string,
): void {
  state.eventStore.emit('MESSAGE_SENT', chatId, { messageId })
  db.messagesView
    .update(messageId, { status: 'sent', acceptedAt: orderKeyNow(chatId) })
    .catch(logError(`[ChatService] Message is sent, but not noted as such: ${messageId}`))
}

/**
 * Marks our pending message as sent when a relay delivers it back. The tab that sent it may have
 * closed before the acknowledgement.
 */
export async function markSentIfPending(
  context: Pick<ChatContext, 'db' | 'state'>,
  { id, c: chatId }: TransportEnvelope,
): Promise<void> {
  const known = await context.db.messagesView.get(id)
  if (known?.chatId === chatId && known.status === 'pending') markMessageSent(context, chatId, id)
}
