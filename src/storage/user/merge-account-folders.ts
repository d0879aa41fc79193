import { canonicalJson } from '@/protocol/encoding'
import type { ChatTables } from '../db/tables'
import type { FolderRow } from '../schema'
import { firstLocalUser } from './local-user'

/** What the account has yet to learn from this device. */
export interface FolderDifferences {
  /** The account's versions of the folders that were changed or deleted here later. */
  outdated: FolderRow[]
  /** The folders that the account has never held. */
  missing: FolderRow[]
}

/**
 * Merges all of an account's folders into the table. `source` names the identity and storage chat
 * that they come from: only a folder that the same source held before is deleted for being absent.
 * `removed` holds the time (µs) of each removal that the account knows of.
 */
export const mergeAccountFolders = (
  db: ChatTables,
  source: string,
  folders: readonly FolderRow[],
  removed: ReadonlyMap<string, number>,
): Promise<FolderDifferences> =>
  db.transaction('rw', db.chatFolders, db.localUsers, async () => {
    const user = await firstLocalUser(db)
    const rows = new Map((await db.chatFolders.toArray()).map((row) => [row.id, row]))
    const tombstones = new Map(Object.entries(user?.folderTombstones ?? {}))
    const known = user?.accountFolderIds?.[source] ?? []
    const differences: FolderDifferences = { outdated: [], missing: [] }

    for (const folder of folders) {
      const row = rows.get(folder.id)
      rows.delete(folder.id)
      if (row?.isSystem) continue
      // At equal stamps the account wins, because it is the same for all devices.
      const ownStamp = row?.stamp ?? tombstones.get(folder.id) ?? 0
      if (ownStamp > (folder.stamp ?? 0)) differences.outdated.push(folder)
      else if (!row || canonicalJson(row) !== canonicalJson(folder))
        await db.chatFolders.put(folder)
    }

    let hasDeleted = false
    for (const row of rows.values()) {
      if (row.isSystem) continue
      const { id, stamp = 0 } = row
      const removedAt = removed.get(id)
      if (removedAt === undefined ? !known.includes(id) : stamp * 1000 > removedAt) {
        differences.missing.push(row)
        continue
      }
      // The tombstone keeps the folder's own stamp, so that any later edit revives it everywhere.
      tombstones.set(id, stamp)
      await db.chatFolders.delete(id)
      hasDeleted = true
    }

    const ids = folders.map(({ id }) => id).sort()
    if (user && (hasDeleted || ids.join() !== known.join()))
      await db.localUsers.update(user.id, {
        folderTombstones: Object.fromEntries(tombstones),
        accountFolderIds: { ...user.accountFolderIds, [source]: ids },
      })
    return differences
  })
