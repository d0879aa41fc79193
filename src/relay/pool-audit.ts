import { sha256Hex } from '@/protocol/encoding'
import { db } from '@/storage/database'
import type { PoolConfig } from '@/storage/schema'
import type { DefaultPool } from './runtime-config'
import type { RelayDatabase } from './router-state'

// An audit log of where each pool came from. `ownerOfPool` decides whether a site's configuration may
// replace a pool.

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
  /** What caused the event: a configuration's fingerprint, "config", "user" or "import". */
  source: string
  /** Origin of the site whose configuration caused the event. */
  site?: string
  serverUrl?: string
  note?: string
  at: Date
}

type AuditTable = RelayDatabase['poolAudit']

/**
 * Appends an audit row. Never rejects: a failed audit write must not fail the change to the pool.
 */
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

/** Returns the audit rows of one pool or of all pools, newest first. */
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

/**
 * Returns whether a pool belongs to the site's configuration, which may then replace its key. A user
 * who only renames the pool, or has its relay tried again, does not take it over.
 */
export async function ownerOfPool(
  { slug, origin, configured }: Pick<PoolConfig, 'slug' | 'origin' | 'configured'>,
  table: AuditTable = db.poolAudit,
): Promise<PoolOwner> {
  if (origin === 'user') return 'user'
  return configured ? 'config' : poolOwner(slug, table)
}

/** Returns the owner that the newest event implies, for pools without a record of their origin. */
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

// The cast is safe: only `recordPoolEvent` writes this table.
const newestFirst = (rows: Record<string, unknown>[]) =>
  (rows as unknown as PoolAuditRow[]).sort((a, b) => b.id - a.id)

/** Ids of the pools that `notePoolsSeen` has already checked since the page loaded. */
const noted = new Set<string>()

export const resetNotedPools = (): void => noted.clear()

/** Records a "config-created" event for each configured pool that has no audit row yet. */
export async function notePoolsSeen(
  pools: readonly Pick<PoolConfig, 'id' | 'slug' | 'type' | 'origin' | 'serverUrl'>[],
  siteConfig: SitePoolConfig | null,
  table: AuditTable = db.poolAudit,
): Promise<void> {
  for (const { id: poolId, slug, type, origin, serverUrl } of pools) {
    if (type === 'vault' || origin !== 'config' || noted.has(poolId)) continue
    noted.add(poolId)
    if (await table.where({ poolId }).count()) continue
    const source = siteConfig ? configIdentity(siteConfig) : 'config'
    const site = siteConfig && { site: siteConfig.site }
    await recordPoolEvent(
      { poolId, slug, event: 'config-created', source, ...site, serverUrl },
      table,
    )
  }
}

/** The default pool as configured by a particular site. */
export interface SitePoolConfig {
  site: string
  slug: string
  name: string
  key: string
  serverUrl: string
}

export const configSight = ({ slug, name, key, serverUrl }: DefaultPool): SitePoolConfig => ({
  site: globalThis.location?.origin ?? '',
  slug: slug || name,
  name,
  key,
  serverUrl,
})

export const configIdentity = ({ site, slug, name, key, serverUrl }: SitePoolConfig): string =>
  `cfg:${sha256Hex([site, slug, name, key, serverUrl].join('\0')).slice(0, 16)}`
