import { getShellBridge, shellGlobal, shellPlugin } from '@/platform/native/plugins'
import type { FolderSyncPlugin } from './android-folder-access'
import type { FolderSyncBridge } from './desktop-folder-access'

export const folderSyncBridge = (): FolderSyncBridge | undefined =>
  shellGlobal<FolderSyncBridge>('folderSync', 'writeChunk')

export const folderSyncPlugin = (): FolderSyncPlugin | undefined =>
  getShellBridge()?.platform === 'android' ? shellPlugin<FolderSyncPlugin>('FolderSync') : undefined

/** Whether the app can reach folders on this device. Never true in a browser. */
export const hasFolderAccess = (): boolean => Boolean(folderSyncBridge() ?? folderSyncPlugin())
