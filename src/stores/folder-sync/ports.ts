import { definePorts, REQUIRED } from '@/base/ports'
import type { FolderSyncSetup } from '@/folder-sync/create'

export type ChatsOfFolderSync = Pick<FolderSyncSetup, 'deps' | 'fileEvents'>

export const folderSyncStorePorts = definePorts<{
  /**
   * Resolves once files can be read, with the access to the chats for the folders that this page
   * keeps in step. The chats are in this page or in a local node.
   */
  loadChats(): Promise<ChatsOfFolderSync>
}>('folder sync store', { loadChats: REQUIRED })
