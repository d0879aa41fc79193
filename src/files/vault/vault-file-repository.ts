import type { ChatTables } from '@/storage/db/tables'
import type { VaultFileRow } from '@/storage/schema'

export const isVaultOwned = (row: VaultFileRow): boolean => row.owner !== 'user'

/** The table of plaintext copies on this device. */
export class VaultFileRepository {
  constructor(private readonly db: Pick<ChatTables, 'vaultFiles'>) {}

  get(fileId: string): Promise<VaultFileRow | undefined> {
    return this.db.vaultFiles.get(fileId)
  }

  async byHash(hash: string): Promise<VaultFileRow[]> {
    return hash ? this.db.vaultFiles.where({ hash }).toArray() : []
  }

  all(): Promise<VaultFileRow[]> {
    return this.db.vaultFiles.toArray()
  }

  async put(row: VaultFileRow): Promise<void> {
    await this.db.vaultFiles.put(row)
  }

  /** Forgets the vault's copies of other files at a path that has been written anew. */
  async removeOthersAt(path: string, fileId: string): Promise<void> {
    await this.db.vaultFiles
      .filter((row) => row.path === path && row.fileId !== fileId && isVaultOwned(row))
      .delete()
  }

  remove(fileId: string): Promise<void> {
    return this.db.vaultFiles.delete(fileId)
  }
}
