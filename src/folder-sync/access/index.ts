import { getShellBridge, shellGlobal, shellPlugin } from '@/platform/native/plugins'
import { androidFolderAccess, type FolderSyncPlugin } from './android-folder-access'
import { desktopFolderAccess, type FolderSyncBridge } from './desktop-folder-access'
import type { FolderAccess } from './folder-access'

/**
 * Returns this device's access to folders, or undefined if it has none, as in a browser. Each call
 * registers with the shell anew, so keep the result.
 */
export function folderAccess(): FolderAccess | undefined {
  const bridge = shellGlobal<FolderSyncBridge>('folderSync', 'writeChunk')
  if (bridge) return desktopFolderAccess(bridge)
  const plugin =
    getShellBridge()?.platform === 'android'
      ? shellPlugin<FolderSyncPlugin>('FolderSync')
      : undefined
  return plugin && androidFolderAccess(plugin)
}
