import type { ChatTables } from '@/storage/db/tables'
import type { FolderItemRow } from '@/storage/schema'
import type { FolderEntry } from '../access/folder-access'

/** Identifies one state of a file in a folder. It changes if the file is edited or renamed. */
export const folderItemKey = ({ name, size, mtime }: FolderEntry): string =>
  [name, size, mtime].join('\0')

export type SyncedItem = Pick<FolderItemRow, 'hash' | 'sentHash' | 'key' | 'name'>

/** Remembers for each link the files that it has synced, and those that it was told to leave. */
export class FolderItemIndex {
  constructor(
    private readonly db: Pick<ChatTables, 'folderSyncItems' | 'folderSyncLinks' | 'transaction'>,
  ) {}

  rows(linkId: string): Promise<FolderItemRow[]> {
    return this.db.folderSyncItems.where({ linkId }).toArray()
  }

  async itemsOf(linkId: string): Promise<SyncedItems> {
    return new SyncedItems(await this.rows(linkId))
  }

  /** Marks files as seen without having sent them, so that they stay in the folder only. */
  async seedExisting(linkId: string, entries: readonly FolderEntry[]): Promise<void> {
    const syncedAt = new Date()
    await this.db.folderSyncItems.bulkAdd(
      entries.map((entry) => ({
        linkId,
        hash: '',
        key: folderItemKey(entry),
        name: entry.name,
        syncedAt,
      })),
    )
  }

  /**
   * Forgets the files that `seedExisting` has marked, so that the next pass treats them as new. Returns
   * their number.
   */
  forgetSeeded(linkId: string): Promise<number> {
    return this.db.folderSyncItems.where({ linkId, hash: '' }).delete()
  }

  /** Remembers a synced file. There is one row for each key, and one for content without a key. */
  async remember(linkId: string, item: SyncedItem): Promise<void> {
    const { folderSyncItems, folderSyncLinks } = this.db
    await this.db.transaction('rw', folderSyncItems, folderSyncLinks, async () => {
      // A link can be removed while one of its files is still on the way.
      if (!(await folderSyncLinks.get(linkId))) return
      const { hash, key } = item
      const sameKey = key && (await folderSyncItems.where({ linkId, key }).first())
      const sameContent = async () => {
        const rows = await folderSyncItems.where({ linkId, hash }).toArray()
        return rows.find((row) => !key || !row.key)
      }
      const earlier = sameKey || (await sameContent())
      await folderSyncItems.put({ ...earlier, ...item, linkId, syncedAt: new Date() })
    })
  }
}

/** What a link remembers, read once for each pass and extended as the pass goes on. */
export class SyncedItems {
  readonly #byKey = new Map<string, SyncedItem>()
  readonly #hashes = new Set<string>()

  constructor(items: readonly SyncedItem[]) {
    for (const item of items) this.add(item)
  }

  add(item: SyncedItem): void {
    if (item.key) this.#byKey.set(item.key, item)
    if (item.hash) this.#hashes.add(item.hash)
    if (item.sentHash) this.#hashes.add(item.sentHash)
  }

  /** Returns what was remembered for a file in its present state. */
  get(entry: FolderEntry): SyncedItem | undefined {
    return this.#byKey.get(folderItemKey(entry))
  }

  /** Whether the link has synced this content before, in either direction. */
  hasHash(hash: string): boolean {
    return this.#hashes.has(hash)
  }
}
