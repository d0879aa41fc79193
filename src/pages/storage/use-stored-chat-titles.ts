import { useChatStore } from '@/stores/chat'
import { useStickerPacks } from '../stickers/use-sticker-packs'

/** Returns the title of a chat that holds files. A sticker pack's chat keeps the pack's first name. */
export function useStoredChatTitles(): (chat: string) => string | undefined {
  const store = useChatStore()
  const { stickerPacks } = useStickerPacks()
  return (chat) =>
    stickerPacks.value?.find(({ packChatId }) => packChatId === chat)?.name ||
    store.rowOf(chat)?.title
}
