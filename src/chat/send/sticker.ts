import { logError } from '@/base/errors'
import { StickerSendRefusal } from '@/stickers/errors'
import type { ChatContext } from '../chat-context'
import { requireChatEncryptionMode } from './encryption-mode'
import { requireFileService } from './files'
import { sendOwnMessage } from './messages'
import { newOutgoingMessage } from './new-outgoing-message'

/**
 * Sends a sticker of an installed pack. Returns the message's id as soon as it is certain to be sent, if need be
 * by the next page.
 */
export async function sendStickerMessage(
  context: ChatContext,
  packId: string,
  stickerId: string,
  chatId: string,
): Promise<string> {
  const files = requireFileService(context)
  const { stickers } = context
  if (!stickers) throw new Error('StickerPackService not initialized')
  // Check first: if sending failed later, the announced file would be left behind in the chat.
  await requireChatEncryptionMode(context, chatId)
  const found = await stickers.findSticker(packId, stickerId)
  if (!found.ok) throw new StickerSendRefusal(found, packId, stickerId)

  const { fileId: source, ...sticker } = found.def
  const stickerMeta = await stickers.buildStickerMeta(packId, found.def)
  const file = { ...sticker, id: source }
  const message = newOutgoingMessage(context, chatId, {
    type: 'sticker',
    content: '',
    fileRefs: [await files.sendStickerAsFile(chatId, file, packId)],
    stickerMeta,
  })
  sendOwnMessage(context, message).catch(logError('[ChatService] Sticker not sent yet:'))
  return message.id
}
