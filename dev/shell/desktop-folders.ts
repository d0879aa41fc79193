/*
 * Turns the desktop's calls about linked folders into calls on one `ShellFolders`, whose `observe`
 * records each of them and can hold it. Writing takes two steps: chunks gather in a staged file
 * outside the folder, and `commit` renames that file onto its final name.
 */
import { basename } from 'node:path'
import type { FolderSyncBridge } from '@/folder-sync/access/desktop-folder-access'
import type { ShellFolders } from './folders'

interface DesktopFolderOptions {
  handOver: (action: 'open' | 'reveal', path: string) => Promise<void>
  /** Whether the user lets runnable files into a folder when the app asks. */
  allowsExecutables: () => boolean
}

/** Returns the desktop's `folderSync`. */
export function createDesktopFolders(
  folders: ShellFolders,
  { handOver, allowsExecutables }: DesktopFolderOptions,
): FolderSyncBridge {
  // The separator keeps different pairs apart: folder `/a` with `b/c` and folder `/a/b` with `c`
  // must not share one staged file.
  const keyOf = (folder: string, name: string) => `${folder}\0${name}`
  return folders.observe<FolderSyncBridge>({
    list: (folder) => folders.list(folder, { deep: true }),
    stat: (folder, name) => folders.stat(folder, name),
    readChunk: (...range) => folders.read(...range),
    writeChunk: (folder, name, bytes, append) => folders.stage(keyOf(folder, name), bytes, append),
    commit: (folder, name) => folders.commit(folder, name, keyOf(folder, name)),
    discard: (folder, name) => folders.discard(keyOf(folder, name)),
    async pick() {
      const path = folders.pick()
      return path ? { path, label: basename(path) } : null
    },
    forget: async (folder) => void folders.granted.delete(folder),
    watch: async (folder) => folders.watch(folder),
    unwatch: async (folder) => folders.unwatch(folder),
    onChanged: (callback) => folders.onChanged(callback),
    allowExecutables: async (_folder, allow) => allow && allowsExecutables(),
    granted: async () => [...folders.granted],
    // `find` succeeds for a file that does not exist, so it is left to `handOver` to reject.
    openFile: async (folder, name) => handOver('open', await folders.find(folder, name)),
    reveal: async (folder, name) => handOver('reveal', await folders.find(folder, name)),
  })
}
