import { errorMessageOf } from '@/base/errors'
import { useFolderSyncStore } from '@/stores/folder-sync'

/** Starts keeping the linked folders in step. Returns at once: it first waits for the files. */
export function startFolderSync(): void {
  const store = useFolderSyncStore()
  store.initialize().catch((error: unknown) => {
    console.error('[App] Синхронизация папок не поднялась:', error)
    store.startupFailure = errorMessageOf(error) ?? String(error)
  })
}
