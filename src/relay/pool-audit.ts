import { sha256Hex } from '@/protocol/encoding'
import { db } from '@/storage/database'
import type { PoolConfig } from '@/storage/schema'
import type { DefaultPool } from './runtime-config'
import type { RelayDatabase } from './state'

// A journal of where each pool came from: it settles whether a configuration may change a pool.

export const AUDIT_LIMIT = 500

export type PoolAuditEvent =
  | 'config-created'
  | 'config-confirmed'
  | 'config-moved'
  | 'config-refused'
  | 'user-added'
  | 'user-edited'
  | 'user-removed'
  | 'imported'

export interface PoolAuditRow {
  id: number
  poolId: string
  slug: string
  event: PoolAuditEvent
  /** Who brought the pool: the identity of a configuration, "config", "user" or "import". */
  source: string
  /** The origin of the page whose configuration spoke. */
  site?: string
  serverUrl?: string
  note?: string
  at: Date
}

type AuditTable = RelayDatabase['poolAudit']

/** Never fails: a missing line must not cost the pool. */
export async function recordPoolEvent(
  row: Omit<PoolAuditRow, 'id' | 'at'>,
  table: AuditTable = db.poolAudit,
): Promise<void> {
  try {
    await table.db.transaction('rw', table, async () => {
      await table.add({ ...row, at: new Date() })
      const surplus = (await table.count()) - AUDIT_LIMIT
      if (surplus > 0) await table.limit(surplus).delete()
    })
  } catch (error) {
    console.warn('[poolAudit] событие не записано:', error)
  }
}

/** The rows of one pool or of all, newest first. */
export async function listPoolAudit(
  { poolId }: { poolId?: string } = {},
  table: AuditTable = db.poolAudit,
): Promise<PoolAuditRow[]> {
  const rows = poolId ? table.where({ poolId }) : table.toCollection()
  return newestFirst(await rows.toArray())
}

type PoolOwner = 'config' | 'user' | 'unknown'

const OWNER_BY_EVENT: Partial<Record<PoolAuditEvent, PoolOwner>> = {
  'config-created': 'config',
  'config-confirmed': 'config',
  'config-moved': 'config',
  'user-added': 'user',
  'user-edited': 'user',
  imported: 'user',
}

/** Whose pool it is, by the newest event that tells. */
export async function poolOwner(
  slug: string,
  table: AuditTable = db.poolAudit,
): Promise<PoolOwner> {
  for (const { event } of newestFirst(await table.where({ slug }).toArray())) {
    const owner = OWNER_BY_EVENT[event]
    if (owner) return owner
  }
  return 'unknown'
}

// All rows of this table are written above.
const newestFirst = (rows: Record<string, unknown>[]) =>
  (rows as unknown as PoolAuditRow[]).sort((a, b) => b.id - a.id)

/** Pools that this page has looked at. */
const noted = new Set<string>()

export const resetNotedPools = (): void => noted.clear()

/** Writes down where the configuration's pools came from, once for each. */
export async function notePoolsSeen(
  pools: readonly PoolConfig[],
  sight: ConfigSight | null,
  table: AuditTable = db.poolAudit,
): Promise<void> {
  for (const { id: poolId, slug, type, origin, serverUrl } of pools) {
    if (type === 'vault' || origin !== 'config' || noted.has(poolId)) continue
    noted.add(poolId)
    if (await table.where({ poolId }).count()) continue
    const source = sight ? configIdentity(sight) : 'config'
    const site = sight && { site: sight.site }
    await recordPoolEvent(
      { poolId, slug, event: 'config-created', source, ...site, serverUrl },
      table,
    )
  }
}

/** The default pool as one site offers it. */
export interface ConfigSight {
  site: string
  slug: string
  name: string
  key: string
  serverUrl: string
}

export const configSight = ({ slug, name, key, serverUrl }: DefaultPool): ConfigSight => ({
  site: globalThis.location?.origin ?? '',
  slug: slug || name,
  name,
  key,
  serverUrl,
})

export const configIdentity = ({ site, slug, name, key, serverUrl }: ConfigSight): string =>
  `cfg:${sha256Hex([site, slug, name, key, serverUrl].join('\0')).slice(0, 16)}`
