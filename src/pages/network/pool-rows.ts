import type { PoolEntry } from '@/client/contract/types'
import type { PoolConfig } from '@/storage/schema'

/** Converts the user's pools to pool records. The entries carry no keys. */
export const poolRows = (pools: readonly PoolEntry[]): PoolConfig[] =>
  pools
    .filter(({ kind }) => kind !== 'vault')
    .map(({ id, slug, name, serverUrl, icon, color, createdAt = new Date() }) => ({
      id,
      slug,
      name,
      serverUrl,
      poolKey: '',
      type: 'regular',
      createdAt,
      ...(icon && { icon }),
      ...(color && { color }),
    }))
