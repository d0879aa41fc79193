import type { VaultFileRow } from '@/storage/schema'
import type { FileSink, VaultLimits } from './types'
import { isVaultOwned, type VaultFileRepository } from './vault-file-repository'

export const VAULT_LIMITS: VaultLimits = { maxBytes: 2 * 1024 ** 3, maxAgeMs: 14 * 86_400_000 }

export const totalSize = (rows: readonly VaultFileRow[]): number =>
  rows.reduce((sum, { size }) => sum + size, 0)

/** Picks the vault's copies that are too old, then the least recently used until the rest fit. */
export function vaultSweepPick(
  rows: readonly VaultFileRow[],
  { maxBytes, maxAgeMs }: VaultLimits,
  now: number,
  keep: readonly string[] = [],
): VaultFileRow[] {
  const own = rows.filter(isVaultOwned).sort((a, b) => a.usedAt - b.usedAt)
  let total = totalSize(own)
  const picked: VaultFileRow[] = []
  for (const row of own) {
    if (keep.includes(row.fileId) || (now - row.usedAt <= maxAgeMs && total <= maxBytes)) continue
    picked.push(row)
    total -= row.size
  }
  return picked
}

/** Removes the copies that `pick` chooses from all rows, and returns how many there were. */
export async function removeCopies(
  { repository, sink }: { repository: VaultFileRepository; sink: Pick<FileSink, 'remove'> },
  pick: (rows: VaultFileRow[]) => VaultFileRow[],
): Promise<number> {
  const rows = await repository.all()
  const picked = new Set(pick(rows))
  // Files with equal content share a path, and on the phone so do files with equal names.
  const pathsInUse = new Set(rows.filter((row) => !picked.has(row)).map(({ path }) => path))
  for (const { fileId, name, path } of picked) {
    try {
      if (!pathsInUse.has(path)) await sink.remove(path)
    } catch (error) {
      console.warn('[FileVault] Выложенная копия не убрана:', name, error)
    }
    await repository.remove(fileId)
  }
  return picked.size
}
