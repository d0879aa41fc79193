import type { ChatTables } from '@/storage/db/tables'
import type { VaultFileRow } from '@/storage/schema'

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

  remove(fileId: string): Promise<void> {
    return this.db.vaultFiles.delete(fileId)
  }
}
