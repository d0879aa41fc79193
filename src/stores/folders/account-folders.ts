import { folderRecordOf, folderRowOf } from '@/collections/personal/folder-rows'
import type { FolderRecord, FolderSource } from '@/collections/personal/shared-folders'
import type { ChatDatabase } from '@/storage/database'
import { mergeAccountFolders } from '@/storage/user/merge-account-folders'

/** Publishes a folder, or its deletion if it is null. */
export type FolderPublisher = (id: string, folder: FolderRecord | null) => void

/** Keeps the user's folders in step with the account's collection "folders". */
export class AccountFolders {
  /** The differences already answered, so that further snapshots do not repeat the write. */
  readonly #answered = new Set<string>()

  constructor(
    private readonly db: ChatDatabase,
    private readonly publish: FolderPublisher,
  ) {}

  /** Publishes a folder as it is stored now, or its removal if it is gone. */
  async publishStored(id: string): Promise<void> {
    const row = await this.db.chatFolders.get(id)
    if (!row?.isSystem) this.publish(id, row ? folderRecordOf(row) : null)
  }

  /** Merges a snapshot of the collection, and publishes what is newer here or missing there. */
  readonly applyRemoteFolders = async (
    records: readonly FolderRecord[],
    { owner, storageChat, removedIds, mayPublishMissing }: FolderSource,
  ): Promise<void> => {
    const source = `${owner} ${storageChat}`
    const { outdated, missing } = await mergeAccountFolders(
      this.db,
      source,
      records.map(folderRowOf),
      removedIds,
    )
    for (const { id, stamp } of mayPublishMissing ? [...outdated, ...missing] : outdated) {
      const difference = `${source} ${id} ${stamp}`
      if (this.#answered.has(difference)) continue
      this.#answered.add(difference)
      await this.publishStored(id)
    }
  }
}
