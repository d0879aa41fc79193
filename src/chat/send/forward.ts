import { omitNullish } from '@/base/values'
import { isAttachedTo } from '@/storage/messages/is-attached-to'
import { sentAtOf } from '@/storage/messages/order'
import type { ForwardedFrom, MessageView } from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import { requireFileService } from './files'
import { sendOwnMessage } from './messages'
import { newOutgoingMessage } from './new-outgoing-message'
import { requireChatEncryptionMode } from './encryption-mode'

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
  // Check first: if sending failed later, the re-announced files would be left behind in the target
  // chat.
  await requireChatEncryptionMode(context, targetChatId)
  const { content, stickerMeta } = message
  const forward = newOutgoingMessage(context, targetChatId, {
    type: 'forward',
    content,
    ...omitNullish({
      fileRefs: await reannounceFiles(context, message, targetChatId),
      stickerMeta,
    }),
    forwardedFrom: buildForwardOrigin(message, options),
  })
  await sendOwnMessage(context, forward)
  return forward.id
}

/**
 * Describes a forward's source chat. Omits the name of a direct chat, and returns undefined for a
 * forward within the same chat.
 */
export function forwardSourceChat(
  { id: chatId, type, title }: { id: string; type?: string; title?: string },
  targetChatId: string,
): SourceChat | undefined {
  if (chatId === targetChatId) return undefined
  return type && type !== 'direct' && title ? { chatId, chatName: title } : { chatId }
}

/** Returns where a message was first written. Forwarding a forward keeps the original source. */
const buildForwardOrigin = (message: MessageView, { senderName, sourceChat }: ForwardOptions) =>
  message.forwardedFrom ??
  (omitNullish({
    originalMessageId: message.id,
    originalSenderId: message.senderAvatarId,
    originalSenderName: senderName,
    originalTimestamp: sentAtOf(message),
    originalChatId: sourceChat?.chatId,
    originalChatName: sourceChat?.chatName,
    originalContentSig: message.csg,
  }) satisfies ForwardedFrom)

/** Re-announces a message's files in the target chat, one at a time, and returns their new ids. */
async function reannounceFiles(
  context: Pick<ChatContext, 'fileService'>,
  message: MessageView,
  targetChatId: string,
): Promise<string[] | undefined> {
  const fileRefs = new Set(message.fileRefs)
  if (!fileRefs.size) return undefined
  const files = requireFileService(context)
  for (const fileId of fileRefs) {
    const file = await files.getFileMetadata(fileId)
    // The user cannot see a foreign file in the message, and would pass it on without knowing.
    if (!file || !isAttachedTo(message, file))
      throw new Error(`reannounceFile: unknown file ${fileId}`)
    // What is left of the message can still be forwarded. Nothing would be left of a lone file.
    if (file.isDeleted && (message.content || fileRefs.size > 1)) fileRefs.delete(fileId)
  }
  const announced: string[] = []
  for (const fileId of fileRefs)
    announced.push(await files.reannounceFile(fileId, message.chatId, targetChatId))
  return announced
}
