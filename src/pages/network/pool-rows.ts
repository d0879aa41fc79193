import type { PoolEntry } from '@/client/contract/types'
import type { PoolConfig } from '@/storage/schema'

/** Returns the pools that the user manages, which are all but the mailbox pools. */
export const visiblePools = (rows: readonly PoolEntry[]): PoolEntry[] =>
  rows.filter(({ kind }) => kind !== 'vault')

/** Converts the rows of the "pools" view to pool records. The view carries no keys. */
export const poolRows = (rows: readonly PoolEntry[]): PoolConfig[] =>
  visiblePools(rows).map(({ id, slug, name, serverUrl, icon, color, createdAt = new Date() }) => ({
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
