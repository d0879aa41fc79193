import { logError } from '@/base/errors'
import type { TransportEnvelope } from '@/protocol/types'
import { orderKeyNow } from '@/storage/messages/relay-clock'
import type { ChatContext } from '../../chat-context'
import {
  holdChangeIfRefused,
  holdPostAfterExit,
  holdPostIfRefused,
  holdPostOfGuest,
} from './hold-own-messages'
import { takeBackRemovals } from './take-back-removals'

/** Marks one of our messages as sent, once a relay has accepted it. */
export function markMessageSent(context: ChatContext, chatId: string, messageId: string): void {
  const { identities, state } = context
  const roster = state.membershipCache.get(chatId)
  const isSeated = !roster || roster.isActive(identities.speakerDidIn(chatId))
  const mark = () => noteAcceptance(context, chatId, messageId)
  // Checked first, because a list that has shown the message as sent would go on doing so.
  const marking = isSeated
    ? mark()
    : holdPostOfGuest(context, chatId, messageId).then((isHeld) => (isHeld ? undefined : mark()))
  marking.catch(logError(`[ChatService] Message is sent, but not noted as such: ${messageId}`))
}

async function noteAcceptance(
  context: ChatContext,
  chatId: string,
  messageId: string,
): Promise<void> {
  const { db, locks, state } = context
  state.eventStore.emit('MESSAGE_SENT', chatId, { messageId })
  const sent = { status: 'sent', acceptedAt: orderKeyNow(chatId) } as const
  if (!(await db.messagesView.update(messageId, sent))) return
  await holdPostIfRefused(context, chatId, messageId)
  const message = await db.messagesView.get(messageId)
  if (!message) return
  await holdPostAfterExit(context, message)
  const remover = message.type === 'participant_removed' && message.technicalData?.removedBy
  if (remover)
    await locks.withLiveChatLock(chatId, () => takeBackRemovals(context, chatId, remover))
}

/** Does the same for an edit, deletion or file event of ours. */
export function markChangeSent(context: ChatContext, chatId: string, eventId: string): void {
  const { db, state } = context
  if (!state.unsentChanges.remove(eventId)) return
  db.rawEvents
    .update(eventId, { acceptedAt: orderKeyNow(chatId) })
    .then(() => holdChangeIfRefused(context, chatId, eventId))
    .catch(logError(`[ChatService] Change is sent, but not noted as such: ${eventId}`))
}

/**
 * Marks our pending message as sent when a relay delivers it back. The tab that sent it may have
 * closed before the acknowledgement.
 */
export async function markSentIfPending(
  context: ChatContext,
  { id, c: chatId }: TransportEnvelope,
): Promise<void> {
  const known = await context.db.messagesView.get(id)
  if (known?.chatId === chatId && known.status === 'pending') markMessageSent(context, chatId, id)
}
