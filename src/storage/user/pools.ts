import { sealPoolKey } from '@/keys/sealed/sealed-keys'
import type { CachedPeerRow, PoolConfig } from '../schema'
import type { ChatTables } from '../db/tables'

/** Stores a pool. A vault pool's private key is stored sealed. */
export const savePool = (db: ChatTables, pool: PoolConfig): Promise<void> =>
  rekeyPool(db, pool.id, pool)

export const getPoolBySlug = (db: ChatTables, slug: string): Promise<PoolConfig | undefined> =>
  db.pools.where({ slug }).first()

export const deletePool = (db: ChatTables, id: string): Promise<void> =>
  db.transaction('rw', db.pools, db.poolSettings, async () => {
    await db.pools.delete(id)
    await db.poolSettings.delete(id)
  })

/** Stores a pool in place of the one under `oldId`, moving its settings if the id has changed. */
export async function rekeyPool(db: ChatTables, oldId: string, pool: PoolConfig): Promise<void> {
  const row = await sealPoolKey(pool, db)
  await db.transaction('rw', db.pools, db.poolSettings, async () => {
    const stored = await db.pools.get(oldId)
    // Prefer the stored sealed key: a password change may have resealed it since `pool` was read.
    const sealed = pool.vaultPrivateKey ? row.sealed : (stored?.sealed ?? row.sealed)
    await db.pools.put({ ...row, ...(sealed && { sealed }) })
    if (pool.id === oldId) return
    const settings = await db.poolSettings.get(oldId)
    await deletePool(db, oldId)
    if (settings) await db.poolSettings.put({ ...settings, id: pool.id })
  })
}

export async function saveCachedPeers(db: ChatTables, peers: CachedPeerRow[]): Promise<void> {
  await db.cachedPeers.bulkPut(peers)
}

/** Deletes cached peers older than `maxAgeMs` and returns how many there were. */
export function clearStalePeers(db: ChatTables, maxAgeMs: number): Promise<number> {
  const oldest = Date.now() - maxAgeMs
  return db.cachedPeers.filter((peer) => peer.cachedAt < oldest).delete()
}
