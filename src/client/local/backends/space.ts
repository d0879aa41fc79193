import type { ChatSpace } from '@/chat/space/space'
import { lastClassToEvict } from '@/files/space/eviction'
import { MediaStorageUsage } from '@/files/space/media-storage-usage'
import type { MediaCategory } from '@/files/space/usage'
import type { ChatDatabase } from '@/storage/database'
import type { SpaceSource } from '../deps'

const CATEGORIES: readonly MediaCategory[] = ['photos', 'videos', 'audio', 'files']

/** Serves the view "space" and the commands "space.clear" and "space.reclaim". */
export function spaceSource({ db, space }: { db: ChatDatabase; space: ChatSpace }): SpaceSource {
  const storage = new MediaStorageUsage(db)
  return {
    async usage() {
      const usage = await storage.calculateUsage()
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
      if (all) return storage.clearAllCache()
      if (chat) return storage.clearChatCache(chat)
      const category = CATEGORIES.find((known) => known === kind)
      if (!category) throw new Error('Область очистки не названа')
      return storage.clearCategoryCache(category)
    },

    async reclaim(wanted, includeOnlyHere) {
      const upTo = lastClassToEvict({ includeOnlyHere })
      const { bytes, short } = await space.reclaim(wanted, { upTo })
      return { freedBytes: bytes, shortBytes: short }
    },
  }
}
