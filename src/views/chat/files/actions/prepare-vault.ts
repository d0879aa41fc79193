import { filePorts } from '@/files/ports'
import { db } from '@/storage/database'
import { useChatStore } from '@/stores/chat'
import { useVaultStore } from '@/stores/vault'

/** Returns the vault store, ready for use. In a browser all its capabilities are false. */
export async function prepareVault(): Promise<ReturnType<typeof useVaultStore>> {
  const vault = useVaultStore()
  await vault.initialize(db, {
    download: (...file) => useChatStore().downloadFile(...file),
    // Only the page's own file service has plans. Without one, the file is downloaded and written.
    assemblyPlan: async (fileId) => filePorts.get().fileService?.()?.assemblyPlan(fileId),
  })
  return vault
}
