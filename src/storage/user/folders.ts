import { firstLocalUser } from './local-user'
import type { FolderRow } from '../schema'
import { nextStamp } from '../settings/stamps'
import type { ChatTables } from '../db/tables'

/**
 * Stores a folder created or replaced on this device, stamped to win over every version known here.
 */
export const putUserFolder = (db: ChatTables, folder: FolderRow): Promise<void> =>
  changeFolders(db, async () => {
    const stamp = nextStamp(await newestStamp(db, folder.id), Date.now())
    await db.chatFolders.put({ ...folder, stamp })
  })

/** Changed fields, or a function that derives them from the stored row (undefined: no change). */
export type FolderPatch = Partial<FolderRow> | ((row: FolderRow) => Partial<FolderRow> | undefined)

export const updateUserFolder = (db: ChatTables, id: string, change: FolderPatch): Promise<void> =>
  changeFolders(db, async () => {
    const folder = await db.chatFolders.get(id)
    const patch = folder && (typeof change === 'function' ? change(folder) : change)
    if (!folder || !patch) return
    await db.chatFolders.update(id, { ...patch, stamp: nextStamp(folder.stamp, Date.now()) })
  })

/**
 * Deletes a folder. A user-created folder leaves a tombstone, so that older copies cannot bring it
 * back.
 */
export const deleteUserFolder = (db: ChatTables, id: string): Promise<void> =>
  changeFolders(db, async () => {
    const folder = await db.chatFolders.get(id)
    if (!folder) return
    const stamp = nextStamp(await newestStamp(db, id), Date.now())
    await db.chatFolders.delete(id)
    const user = await firstLocalUser(db)
    if (folder.isSystem || !user) return
    const folderTombstones = { ...user.folderTombstones, [id]: stamp }
    await db.localUsers.update(user.id, { folderTombstones })
  })

const changeFolders = <Result>(db: ChatTables, change: () => Promise<Result>): Promise<Result> =>
  db.transaction('rw', db.chatFolders, db.localUsers, change)

/** Returns the newer of the folder's stamp and its tombstone's, or 0 if it has neither. */
async function newestStamp(db: ChatTables, id: string): Promise<number> {
  const [folder, user] = [await db.chatFolders.get(id), await firstLocalUser(db)]
  return Math.max(folder?.stamp ?? 0, user?.folderTombstones?.[id] ?? 0)
}
