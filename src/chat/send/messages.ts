import { logError } from '@/base/errors'
import { perOwner } from '@/base/per-owner'
import { omitNullish } from '@/base/values'
import type { MessageFormat, MessageView } from '@/protocol/types'
import { cacheUntilTablesChange } from '@/storage/db/watch-table'
import { clockOffsets } from '@/storage/messages/relay-clock'
import type { ChatContext } from '../chat-context'
import { anySeatOf } from '../membership/any-seat-of'
import { requireChatEncryptionMode } from './encryption-mode'
import { newOutgoingMessage } from './new-outgoing-message'
import { sendOrWaitForChat } from './blocked-chats'
import { ensureIntroduced } from './seat/introduction'
import { sendUnsent } from './try-send-message'
import { unlockedTabs } from './unlocked-tabs'
import { isLocked } from './when-keys-open'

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
    time,
    onStored,
  }: {
    type?: string
    format?: MessageFormat | undefined
    /** Defaults to now. */
    time?: Pick<MessageView, 'ts' | 'clockOffset'>
    onStored?: () => void
  } = {},
): Promise<string> {
  await requireChatEncryptionMode(context, chatId)
  const files = fileIds.length ? { fileRefs: [...fileIds] } : {}
  const said = { type, content: text, ...omitNullish({ format }), ...files, ...time }
  const message = newOutgoingMessage(context, chatId, said)
  const sending = sendOwnMessage(context, message)
  onStored?.()
  await sending
  return message.id
}

/** Shows our message immediately and sends it as soon as the chat is ready. */
export async function sendOwnMessage(context: ChatContext, message: MessageView): Promise<void> {
  const { id, chatId } = message
  const clockOffset = message.clockOffset ?? clockOffsets.offsetFor(message.ts, chatId)
  const { eventStore } = context.state
  eventStore.emit('MESSAGE_CREATED', chatId, { ...message, ...omitNullish({ clockOffset }) })
  joinAgainIfAwaited(context, message).catch(logError('[ChatService] Not joined again:'))
  if (await sendOrWaitForChat(context, chatId, () => sendUnsent(context, id))) return
  if (await isLocked(context.keys.hotKeys, message.senderAvatarId))
    unlockedTabs(context.db).announce('send')
}

/**
 * Joins again if the author was removed and invited again while away. The invite lets them write at once, but the
 * others count them as a member only once they have joined.
 */
async function joinAgainIfAwaited(
  context: ChatContext,
  { chatId, senderAvatarId }: MessageView,
): Promise<void> {
  const awaited = await awaitedIdentitiesIn(context)(chatId)
  const author = awaited.find(({ id }) => id === senderAvatarId)
  if (author) await ensureIntroduced(context, author, chatId)
}

/** Returns those of our identities whose join a chat awaits. Cached, because every message asks. */
const awaitedIdentitiesIn = perOwner((context: ChatContext) =>
  cacheUntilTablesChange(['avatars', 'chatIntroductions'], async (chatId: string) => {
    const own = [...(await context.identities.load()).values()]
    const seats = await Promise.all(own.map(({ did }) => anySeatOf(context, chatId, did)))
    return own.filter((_, at) => seats[at]?.awaitedSince)
  }),
)
