import { isNonEmptyString, omitNullish } from '@/base/values'
import type { FolderSource } from '@/collections/personal/hooks'
import type { FolderRecord } from '@/collections/personal/records'
import { isRecord } from '@/protocol/encoding'
import type { ChatDatabase } from '@/storage/database'
import type { FolderCondition, FolderRow } from '@/storage/schema'
import { mergeAccountFolders } from '@/storage/user/merge-account-folders'

/** Keeps the user's folders in step with the account's collection "folders". */
export class AccountFolders {
  /** The differences already answered, so that further snapshots do not repeat the write. */
  readonly #answered = new Set<string>()

  constructor(
    private readonly db: ChatDatabase,
    private readonly publish: (id: string, folder: FolderRecord | null) => void,
  ) {}

  /** Publishes a folder as it is stored now, or its removal if it is gone. */
  async publishStored(id: string): Promise<void> {
    const row = await this.db.chatFolders.get(id)
    if (!row?.isSystem) this.publish(id, row ? recordOf(row) : null)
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
      records.map(rowOf),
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

function recordOf(row: FolderRow): FolderRecord {
  const { id, name, icon, order, stamp } = row
  const { conditions = [], includedChatIds = [], excludedChatIds = [] } = row
  const optional = omitNullish({ icon: icon || undefined, stamp })
  return { id, name, order, conditions, includedChatIds, excludedChatIds, ...optional }
}

function rowOf(record: FolderRecord): FolderRow {
  const { conditions, includedChatIds = [], excludedChatIds = [] } = record
  return {
    ...record,
    conditions: conditions.map(readCondition),
    includedChatIds: [...includedChatIds],
    excludedChatIds: [...excludedChatIds],
  }
}

/** An unreadable condition stays, as one that never holds: dropping it would widen the folder. */
function readCondition(value: unknown): FolderCondition {
  const { type, poolSlugs } = isRecord(value) ? value : {}
  return {
    type: typeof type === 'string' ? type : '',
    ...(Array.isArray(poolSlugs) && { poolSlugs: poolSlugs.filter(isNonEmptyString) }),
  }
}
