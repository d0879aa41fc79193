import { canonicalJson } from '@/protocol/encoding'
import type { FolderRow } from '@/storage/schema'
import { incomingWins, type SettingStamps } from '@/storage/settings/stamps'
import { folderRecordOf } from '@/collections/personal/folder-rows'

export interface SyncedFolders {
  folders: readonly FolderRow[]
  /** When each deleted folder was deleted. */
  tombstones: SettingStamps
}

export interface FolderChanges {
  put: FolderRow[]
  remove: string[]
  tombstones: SettingStamps
}

/** One device's version of a folder. It was deleted, or never existed, if there is no folder. */
interface FolderSide {
  folder?: FolderRow
  stamp: number
}

/**
 * Merges another device's folders into the local ones. The newer version of each folder wins.
 * `isLatest` tells that the account has no newer snapshot than the one they come from.
 */
export function mergeSyncedFolders(
  local: SyncedFolders,
  incoming: SyncedFolders,
  isLatest: boolean,
): FolderChanges {
  const changes: FolderChanges = { put: [], remove: [], tombstones: { ...local.tombstones } }
  const [here, there] = [sidesOf(local), sidesOf(incoming)]
  for (const id of new Set([...there.folders.keys(), ...Object.keys(incoming.tombstones)])) {
    const [own, other] = [here.sideOf(id), there.sideOf(id)]
    if (!other.stamp) {
      if (isLatest && other.folder && !own.folder && !own.stamp) changes.put.push(other.folder)
      continue
    }
    if (!incomingWins(comparable(own), comparable(other), isLatest)) continue
    if (other.folder) {
      changes.put.push(other.folder)
      delete changes.tombstones[id]
    } else {
      changes.tombstones[id] = other.stamp
      if (here.folders.has(id)) changes.remove.push(id)
    }
  }
  return changes
}

function sidesOf({ folders, tombstones }: SyncedFolders) {
  const byId = new Map(folders.filter(({ isSystem }) => !isSystem).map((row) => [row.id, row]))
  return {
    folders: byId,
    sideOf(id: string): FolderSide {
      const [folder, deletedAt] = [byId.get(id), tombstones[id]]
      if (!folder || (deletedAt !== undefined && deletedAt >= (folder.stamp ?? 0)))
        return { stamp: deletedAt ?? 0 }
      return { folder, stamp: folder.stamp ?? 0 }
    },
  }
}

/**
 * Equal stamps are decided by the text of the values, which has to be the same on every device. With
 * a folder's JSON as the value, a deletion wins: the tombstone of a folder that another device
 * deleted has the folder's own stamp.
 */
const comparable = ({ folder, stamp }: FolderSide) => ({
  value: folder ? canonicalJson(folderRecordOf(folder)) : null,
  stamp,
})
