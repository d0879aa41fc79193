import { omitNullish } from '@/protocol/encoding'
import type { ForwardedFrom, MessageView } from '@/protocol/types'
import type { ChatContext } from '../context'
import { newMessage, sendOwnMessage } from './messages'
import { requireChatEncryptionMode } from './mode'

interface SourceChat {
  chatId: string
  chatName?: string
}

export interface ForwardOptions {
  senderName?: string
  sourceChat?: SourceChat
}

export async function sendForwardedMessage(
  context: ChatContext,
  message: MessageView,
  targetChatId: string,
  options: ForwardOptions = {},
): Promise<string> {
  // Asked first: files that were announced in the other chat would stay there.
  await requireChatEncryptionMode(context, targetChatId)
  const { content, stickerMeta } = message
  const forward = newMessage(context, targetChatId, {
    type: 'forward',
    content,
    ...omitNullish({ fileRefs: await filesIn(context, message, targetChatId), stickerMeta }),
    forwardedFrom: originOf(message, options),
  })
  await sendOwnMessage(context, forward)
  return forward.id
}

/** What the forward tells of the chat that it comes from. */
export function forwardSourceChat(
  { id: chatId, type, title }: { id: string; type?: string; title?: string },
  targetChatId: string,
): SourceChat | undefined {
  if (chatId === targetChatId) return undefined
  return type && type !== 'direct' && title ? { chatId, chatName: title } : { chatId }
}

/** Where a message was first written: a forward of a forward names that place too. */
const originOf = (message: MessageView, { senderName, sourceChat }: ForwardOptions) =>
  message.forwardedFrom ??
  (omitNullish({
    originalMessageId: message.id,
    originalSenderId: message.senderAvatarId,
    originalSenderName: senderName,
    originalTimestamp: message.createdAt,
    originalChatId: sourceChat?.chatId,
    originalChatName: sourceChat?.chatName,
    originalContentSig: message.csg,
  }) satisfies ForwardedFrom)

/** Announces the message's files in the other chat, one after the other. */
async function filesIn(
  { ports }: ChatContext,
  { fileRefs = [], chatId }: MessageView,
  targetChatId: string,
): Promise<string[] | undefined> {
  if (!fileRefs.length) return undefined
  const { files } = ports
  if (!files) throw new Error('FileService not initialized — connect to a chat first')
  const announced: string[] = []
  for (const fileId of fileRefs)
    announced.push(await files.reannounceFile(fileId, chatId, targetChatId))
  return announced
}
