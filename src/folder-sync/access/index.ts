import { androidFolderAccess } from './android-folder-access'
import { desktopFolderAccess } from './desktop-folder-access'
import type { FolderAccess } from './folder-access'
import { folderSyncBridge, folderSyncPlugin } from './has-folder-access'

/**
 * Returns this device's access to folders, or undefined if it has none, as in a browser. Each call
 * registers with the shell anew, so keep the result.
 */
export function folderAccess(): FolderAccess | undefined {
  const bridge = folderSyncBridge()
  if (bridge) return desktopFolderAccess(bridge)
  const plugin = folderSyncPlugin()
  return plugin && androidFolderAccess(plugin)
}
