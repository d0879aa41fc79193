import type { TransportEnvelope } from '@/protocol/types'
import type { ChatContext } from '../context'

/** A relay has taken an own message. */
export function noteSent({ db, state }: ChatContext, chatId: string, messageId: string): void {
  state.eventStore.emit('MESSAGE_SENT', chatId, { messageId })
  db.messagesView
    .update(messageId, { status: 'sent' })
    .catch((error: unknown) =>
      console.error(`[ChatService] Message is sent, but not noted as such: ${messageId}`, error),
    )
}

/** What a relay delivers, it has taken. The tab that sent it may be closed and never hear so. */
export async function noteDelivered(
  context: ChatContext,
  { id, c: chatId }: TransportEnvelope,
): Promise<void> {
  const known = await context.db.messagesView.get(id)
  if (known?.chatId === chatId && known.status === 'pending') noteSent(context, chatId, id)
}
