import { sharedChatService } from '@/chat/shared-chat-service'
import { readPackInvite } from '@/protocol/events/sticker-packs'
import { whenStickerPackService } from '@/stickers/current-service'
import { packNameOf } from '@/stickers/pack-chats'
import { db } from '@/storage/database'
import { isFrame, Refused, textOf, type Frame } from '../../frame'

/** Sends a sticker of a pack that this account has. The message offers the pack to its readers. */
export async function sendSticker({ chat, attachments, sticker }: Frame): Promise<Frame> {
  const [attachment] = Array.isArray(attachments) ? attachments : []
  const held = isFrame(attachment) && isFrame(attachment.held) ? attachment.held : {}
  const pack = isFrame(sticker) ? textOf(sticker.pack) : ''
  await knowPack(pack)
  const stickers = (await (await whenStickerPackService()).getPack(pack))?.stickers ?? []
  // The page may know the sticker by another id, but not its file.
  const found = stickers.find(({ fileId }) => fileId === held.file)
  if (!found) throw new Refused('not_found', `the pack has no file ${textOf(held.file)}`)
  const id = await sharedChatService.sendStickerMessage(pack, found.id, textOf(chat))
  return { files: (await db.messagesView.get(id))?.fileRefs ?? [] }
}

/** The page makes a pack by writing its records, and the engine lists packs by their rows. */
async function knowPack(packChatId: string): Promise<void> {
  if (await db.stickerPacks.get(packChatId)) return
  const chat = await db.chats.get(packChatId)
  if (!chat) throw new Refused('not_found', `no pack ${packChatId}`)
  const now = new Date()
  await db.stickerPacks.put({
    packChatId,
    name: packNameOf(chat.name),
    icon: '',
    stickers: [],
    // The genesis tells whose records count.
    creatorDid: '',
    installedAt: now,
    updatedAt: now,
  })
}

/** Joins the chat of the pack that a sticker message offers. */
export async function joinAnnouncedPack(from: Frame): Promise<Frame> {
  const message = await db.messagesView.get(textOf(from.message))
  const invite = message?.stickerMeta && readPackInvite(message.stickerMeta)
  if (!invite || message?.chatId !== from.chat) throw new Refused('not_found', 'no such invite')
  await (await whenStickerPackService()).installPackFromInvite(invite)
  return { chat: { id: invite.chatId } }
}
