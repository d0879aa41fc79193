import { omitNullish } from '@/base/values'
import { nowMicroseconds } from '@/protocol/time'
import type { MessageFormat, MessageView } from '@/protocol/types'
import { clockOffsets } from '@/storage/messages/relay-clock'
import type { ChatContext } from '../chat-context'
import { requireChatEncryptionMode } from './encryption-mode'
import { newEventId } from './new-event-id'
import { sendOrWaitForChat } from './blocked-chats'
import { sendUnsent } from './try-send-message'

/**
 * Sends a text message and returns its id, even if the message has to wait before it can be sent.
 */
export async function sendMessage(
  context: ChatContext,
  content: string,
  chatId: string,
  replyToId?: string,
  format?: MessageFormat,
  quote?: string,
): Promise<string> {
  const reply = omitNullish({ replyToId, quote: replyToId && quote })
  const text = { type: 'text', content, ...omitNullish({ format }), ...reply }
  const message = newOutgoingMessage(context, chatId, text)
  await sendOwnMessage(context, message)
  return message.id
}

/** Calls `onStored` as soon as the message is certain to be sent, if need be by the next page. */
export async function sendMessageWithFiles(
  context: ChatContext,
  text: string,
  fileIds: readonly string[],
  chatId: string,
  {
    type = 'text',
    format,
    onStored,
  }: { type?: string; format?: MessageFormat | undefined; onStored?: () => void } = {},
): Promise<string> {
  await requireChatEncryptionMode(context, chatId)
  const files = fileIds.length ? { fileRefs: [...fileIds] } : {}
  const said = { type, content: text, ...omitNullish({ format }), ...files }
  const message = newOutgoingMessage(context, chatId, said)
  const sending = sendOwnMessage(context, message)
  onStored?.()
  await sending
  return message.id
}

/** Builds a pending message from the identity that speaks in the chat. */
export function newOutgoingMessage(
  context: ChatContext,
  chatId: string,
  said: Partial<MessageView> & Pick<MessageView, 'type' | 'content'>,
): MessageView {
  const { chatEncryptionMode } = context
  const { ts = nowMicroseconds() } = said
  const sender = said.senderAvatarId ?? context.identities.speakerIn(chatId)?.id ?? ''
  return {
    id: newEventId(context, { chatId, sender, ts }),
    chatId,
    senderAvatarId: sender,
    createdAt: new Date(Math.floor(ts / 1000)),
    ts,
    status: 'pending',
    ...omitNullish({
      clockOffset: clockOffsets.offsetFor(ts, chatId),
      encryptionLevel: chatEncryptionMode.get(chatId),
    }),
    ...said,
  }
}

/** Shows our message immediately and sends it as soon as the chat is ready. */
export async function sendOwnMessage(context: ChatContext, message: MessageView): Promise<void> {
  const { id, chatId } = message
  const clockOffset = message.clockOffset ?? clockOffsets.offsetFor(message.ts, chatId)
  const { eventStore } = context.state
  eventStore.emit('MESSAGE_CREATED', chatId, { ...message, ...omitNullish({ clockOffset }) })
  await sendOrWaitForChat(context, chatId, () => sendUnsent(context, id))
}
