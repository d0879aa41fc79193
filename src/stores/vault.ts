import { defineStore } from 'pinia'
import { computed, shallowRef } from 'vue'
import { logError } from '@/base/errors'
import type { FileVault } from '@/files/vault/file-vault'
import { publishFileCapabilities } from '@/files/vault/sinks'
import type { VaultFileSource } from '@/files/vault/types'
import type { ChatTables } from '@/storage/db/tables'
import { useBusy } from './use-busy'

type FileArgs = [fileId: string, chatId: string, name: string]

/** The page's vault of plaintext file copies. There is none in a browser. */
export const useVaultStore = defineStore('vault', () => {
  const vault = shallowRef<FileVault>()
  const { busy, whileBusy } = useBusy()

  /** Creates the vault on the first call. Await it before any action: it loads the vault's code. */
  async function initialize(db: ChatTables, files?: VaultFileSource): Promise<void> {
    const { createFileVault } = await import('@/files/vault/file-vault')
    if (vault.value) return vault.value.useFiles(files)
    vault.value = createFileVault(db, files)
    if (!vault.value) return
    publishFileCapabilities()
    vault.value.sweep().catch(logError('[FileVault] Уборка не прошла:'))
  }

  return {
    available: computed(() => vault.value !== undefined),
    busy,
    initialize,

    canReveal: () => vault.value?.canReveal ?? false,
    canOpen: () => vault.value?.canOpen ?? false,
    canShare: () => vault.value?.canShare ?? false,
    canSave: () => vault.value?.canSave ?? false,
    canInstall: () => vault.value?.canInstall ?? false,

    open: (...file: FileArgs) => whileBusy(async () => vault.value?.open(...file)),
    reveal: (...file: FileArgs) => whileBusy(async () => vault.value?.reveal(...file)),
    /** Returns false if this device has no share sheet for files. */
    share: (...file: FileArgs) =>
      whileBusy(async () => {
        if (!vault.value?.canShare) return false
        await vault.value.share(...file)
        return true
      }),
    /** Returns null if the vault cannot save on this device. */
    save: (...file: FileArgs) =>
      whileBusy(async () => (vault.value?.canSave ? vault.value.save(...file) : null)),
    install: (...file: FileArgs) =>
      whileBusy(async () => {
        if (!vault.value) throw new Error('Закрома не подняты')
        await vault.value.install(...file)
      }),

    usedBytes: async () => (await vault.value?.usedBytes()) ?? 0,
    clear: async () => vault.value?.clear(),
  }
})
