import type { StorageBridge } from '@/platform/native/storage'
import type { ChatDatabase } from '@/storage/database'
import {
  CHAT_CLASS_DIRECT,
  CHAT_CLASS_GROUP,
  CHAT_CLASS_UNKNOWN,
  lastClassToEvict,
} from './eviction'
import { MediaStorageUsage } from './media-storage-usage'
import { readAllFiles } from './read-all-files'
import { recountFiles } from './recount-files'
import type { ChatSpaceUsage, SpaceViewSource } from './types'

type FilesDatabase = Pick<ChatDatabase, 'name' | 'fileMetadata' | 'fileChunks' | 'chats'>

/** Measures and frees space through the desktop shell, which keeps its own account of chunks. */
export const bridgeSpaceSource = (bridge: StorageBridge, db: FilesDatabase): SpaceViewSource => ({
  async view() {
    const usage = await bridge.usage()
    const { total, byClass, chunks, copies, free = null, budget = null } = usage
    const bytesOf = (chatClass: number) => byClass[chatClass]?.bytes ?? 0
    return {
      usage: total,
      quota: budget ?? (free === null ? null : total + free),
      budget,
      free,
      recoverable: copies.bytes + bytesOf(CHAT_CLASS_GROUP),
      onlyHere: bytesOf(CHAT_CLASS_DIRECT) + bytesOf(CHAT_CLASS_UNKNOWN),
      chunks,
      copies,
      heldForever: await withFileCounts(usage.heldForever ?? [], db),
    }
  },

  onlyHereByChat: async () => withFileCounts(await bridge.onlyHere(), db),
  dropOnlyHere: (chat) => new MediaStorageUsage(db).clearChatCache(chat),

  async reclaim(bytes, options) {
    // The shell does not say which chunks it deleted, so compare its list before and after.
    const evicted = new Set(await db.fileChunks.hashes())
    const { freed, short } = await bridge.reclaim(bytes, lastClassToEvict(options))
    for (const hash of await db.fileChunks.hashes()) evicted.delete(hash)
    await recountFiles(db, evicted)
    return { bytes: freed, short }
  },
})

/** Adds to each chat's row the number of its files that have at least one chunk on this device. */
export async function withFileCounts(
  rows: readonly { chat: string; bytes: number }[],
  db: FilesDatabase,
): Promise<ChatSpaceUsage[]> {
  if (!rows.length) return []
  const held = new Set(await db.fileChunks.hashes())
  const counts = new Map<string, number>()
  for (const { chatId, chunks } of await readAllFiles(db))
    if (chunks.some((hash) => held.has(hash))) counts.set(chatId, (counts.get(chatId) ?? 0) + 1)
  return rows.map((row) => ({ ...row, count: counts.get(row.chat) ?? 0 }))
}
