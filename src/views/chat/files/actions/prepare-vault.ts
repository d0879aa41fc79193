import { nodeFacade } from '@/client/node/current-node'
import { filePorts } from '@/files/ports'
import { vaultFileSource } from '@/files/vault/vault-file-source'
import { db } from '@/storage/database'
import { useChatStore } from '@/stores/chat'
import { useVaultStore } from '@/stores/vault'

/** Returns the vault store, ready for use. In a browser all its capabilities are false. */
export async function prepareVault(): Promise<ReturnType<typeof useVaultStore>> {
  const vault = useVaultStore()
  const source = vaultFileSource(
    nodeFacade() !== null,
    filePorts.get().fileService?.(),
    (fileId, chatId) => useChatStore().downloadFile(fileId, chatId),
  )
  if (source) await vault.initialize(db, source)
  return vault
}
