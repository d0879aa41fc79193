/*
 * Defines the built-in folders and adds those that the database lacks. Rows that are already
 * stored are not written again.
 */
import type { ChatDatabase } from '@/storage/database'
import type { FolderRow } from '@/storage/schema'

/**
 * Orders are 9000, 9001 and 9002, so these sort behind user folders with lower orders. The id is
 * derived from the type, which lets later runs find the same rows.
 */
const SYSTEM_FOLDERS: readonly FolderRow[] = [
  {
    name: 'Стикеры',
    icon: '🎭',
    systemType: 'sticker-packs',
    conditions: [{ type: 'sticker-pack' }],
  },
  { name: 'Синк', icon: '🔄', systemType: 'sync', conditions: [{ type: 'system' }] },
  { name: 'Корзина', icon: '🗑\uFE0F', systemType: 'trash', conditions: [] },
].map((folder, index) => ({
  ...folder,
  id: `system-${folder.systemType}`,
  order: 9000 + index,
  isSystem: true,
  includedChatIds: [],
  excludedChatIds: [],
}))

/** Creates the system folders that are missing. Never rejects. */
export async function ensureSystemFolders(db: ChatDatabase): Promise<void> {
  try {
    const stored = await db.chatFolders.bulkGet(SYSTEM_FOLDERS.map(({ id }) => id))
    // bulkGet answers in the order of the ids, with undefined for a missing row, so the indexes
    // match.
    const missing = SYSTEM_FOLDERS.filter((_, index) => !stored[index])
    if (!missing.length) return
    await db.chatFolders.bulkPut(missing)
    console.log(
      '[FolderStore] Ensured system folders:',
      missing.map(({ id }) => id),
    )
  } catch (error) {
    console.warn('[FolderStore] ensureSystemFolders failed (non-critical):', error)
  }
}
