import { perOwner } from '@/base/per-owner'
import type { ChatDatabase } from '@/storage/database'
import { cacheUntilTablesChange } from '@/storage/db/watch-table'

/** Reads each chat's row once for all messages that arrive between two changes of the table. */
export const cachedChatRows = perOwner((db: ChatDatabase) =>
  cacheUntilTablesChange(['chats'], async (chatId: string) => db.chats.get(chatId)),
)
