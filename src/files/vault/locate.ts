import type { VaultFileRow } from '@/storage/schema'
import type { UserCopyAccess, FileSink } from './types'
import { isVaultOwned, type VaultFileRepository } from './vault-file-repository'

export interface LocateDeps {
  repository: VaultFileRepository
  sink: Pick<FileSink, 'stat'>
  reach?: UserCopyAccess | undefined
}

/**
 * Finds an intact copy of a file: its own, or else one with the same root hash. Drops the rows of
 * broken copies on the way, except for the rows that record the user's copies.
 */
export async function locate(
  deps: LocateDeps,
  fileId: string,
  hash = '',
): Promise<VaultFileRow | undefined> {
  const { repository, reach } = deps
  const own = await repository.get(fileId)
  if (own && (await intact(deps, own))) return own
  if (own) await repository.remove(fileId)

  const others = (await repository.byHash(hash))
    .filter((row) => reach || !row.source)
    .sort((a, b) => b.usedAt - a.usedAt)
  for (const row of others) {
    if (await intact(deps, row)) return { ...row, fileId }
    if (isVaultOwned(row)) await repository.remove(row.fileId)
  }
  return undefined
}

/** Whether a copy is still as it was written. One that cannot be checked counts as intact. */
async function intact({ sink, reach }: LocateDeps, row: VaultFileRow): Promise<boolean> {
  try {
    const stat = await (row.source ? reach?.stat(row.source) : sink.stat?.(row.path))
    if (stat === undefined) return true
    return stat?.size === row.size && (row.mtime === undefined || stat.mtime === row.mtime)
  } catch (error) {
    if (row.source) console.warn('[FileVault] Не проверить копию в папке:', row.name, error)
    else console.warn('[FileVault] Не проверить копию:', row.path, error)
    return false
  }
}
