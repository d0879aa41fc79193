import type { ChatContext } from '@/chat/chat-context'
import type { MediaCategory } from '@/files/space/usage'
import type { SpaceSource } from '../deps'

const CATEGORIES: readonly MediaCategory[] = ['photos', 'videos', 'audio', 'files']

/** Serves the view "space" and the commands "space.clear" and "space.reclaim". */
export function spaceSource({ spaceReady }: Pick<ChatContext, 'spaceReady'>): SpaceSource {
  return {
    async usage() {
      const { media } = await spaceReady.when()
      const usage = await media.calculateUsage()
      return {
        usedBytes: usage.totalBytes,
        sharedBytes: usage.sharedBytes,
        files: usage.fileCount,
        categories: usage.perCategory,
        chats: usage.perChat.map(({ chatId, totalBytes, sharedBytes, ...kinds }) => ({
          chat: chatId,
          bytes: totalBytes,
          sharedBytes,
          kinds,
        })),
      }
    },

    async clear({ all, chat, kind }) {
      const { media } = await spaceReady.when()
      if (all) return media.clearAllCache()
      if (chat) return media.clearChatCache(chat)
      const category = CATEGORIES.find((known) => known === kind)
      if (!category) throw new Error('Область очистки не названа')
      return media.clearCategoryCache(category)
    },

    async reclaim(wanted, includeOnlyHere) {
      const space = await spaceReady.when()
      const { bytes, short } = await space.freeUp(wanted, { includeOnlyHere })
      return { freedBytes: bytes, shortBytes: short }
    },
  }
}
