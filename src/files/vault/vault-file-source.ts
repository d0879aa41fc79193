import type { VaultFileSource } from './types'

export interface VaultFileService {
  downloadFile: VaultFileSource['download']
  assemblyPlan: NonNullable<VaultFileSource['assemblyPlan']>
}

/** Returns the vault's source of content: the local node if there is one, else the file service. */
export function vaultFileSource(
  hasNode: boolean,
  service: VaultFileService | null | undefined,
  downloadFromNode: VaultFileSource['download'],
): VaultFileSource | undefined {
  if (hasNode) return { download: downloadFromNode }
  if (!service) return undefined
  return {
    download: (fileId, chatId) => service.downloadFile(fileId, chatId),
    assemblyPlan: (fileId, chatId) => service.assemblyPlan(fileId, chatId),
  }
}
