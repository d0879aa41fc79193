import type { ChatRow } from '@/client/contract/types'
import { isPackChat } from '@/stickers/pack-chats'
import type { FolderRow } from '@/storage/schema'

/** The list that a chat is shown in, or 'removed' if none shows it. */
export type ChatVisibility = 'removed' | 'left' | 'system' | 'sticker' | 'normal'

type ChatFacts = Pick<
  ChatRow,
  'id' | 'leftAt' | 'isSystem' | 'isStickerPack' | 'metadata' | 'duplicateOf'
>

/** Classifies a chat. Chats that were moved to the trash folder manually count as left. */
export function chatVisibility(
  chat: ChatFacts,
  trash?: Pick<FolderRow, 'includedChatIds'>,
): ChatVisibility {
  const isPack = isStickerChat(chat)
  if (chat.duplicateOf || (isPack && chat.leftAt)) return 'removed'
  if (chat.leftAt || trash?.includedChatIds?.includes(chat.id)) return 'left'
  if (chat.isSystem) return 'system'
  return isPack ? 'sticker' : 'normal'
}

export const isStickerChat = ({ id, isStickerPack, metadata }: ChatFacts): boolean =>
  isStickerPack ||
  (metadata instanceof Object && Reflect.get(metadata, 'isStickerPack') === true) ||
  isPackChat(id)
