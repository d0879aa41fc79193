/*
 * Builds the view of an outgoing message without awaiting any read, so it can be shown at once.
 * The time is settled first, because the clock offset, the id and `createdAt` follow from it.
 * `said` is spread last, so a field it carries replaces the one computed here.
 */
import { omitNullish } from '@/base/values'
import { nowMicroseconds } from '@/protocol/time'
import type { MessageView } from '@/protocol/types'
import { clockOffsets } from '@/storage/messages/relay-clock'
import type { ChatContext } from '../chat-context'
import { newEventId } from './new-event-id'

/** Builds a pending message from the identity that speaks in the chat. */
export function newOutgoingMessage(
  context: ChatContext,
  chatId: string,
  said: Partial<MessageView> & Pick<MessageView, 'type' | 'content'>,
): MessageView {
  const { chatEncryptionMode } = context
  // `ts` counts microseconds and `createdAt` milliseconds: 1,700,000 becomes 1,700.
  const { ts = nowMicroseconds(), clockOffset = clockOffsets.offsetFor(ts, chatId) } = said
  const sender = said.senderAvatarId ?? context.identities.speakerIn(chatId)?.id ?? ''
  return {
    id: newEventId(context, { chatId, sender, ts }),
    chatId,
    senderAvatarId: sender,
    createdAt: new Date(Math.floor(ts / 1000)),
    ts,
    status: 'pending',
    ...omitNullish({
      clockOffset,
      encryptionLevel: chatEncryptionMode.get(chatId),
    }),
    ...said,
  }
}
