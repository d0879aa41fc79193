import { logError } from '@/base/errors'
import { useFolderSyncStore } from '@/stores/folder-sync'

/** Starts keeping the linked folders in step. Returns at once: it first waits for the files. */
export const startFolderSync = (): void =>
  void useFolderSyncStore().initialize().catch(logError('[App] Синхронизация папок не поднялась:'))
