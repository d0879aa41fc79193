import { shallowRef } from 'vue'
import type { PeerEntry } from '@/relay/frames'
import { listPoolAudit, type PoolAuditRow } from '@/relay/pool-audit'
import { getPoolRouter } from '@/relay/router'
import { db } from '@/storage/database'
import type { CachedPeerRow } from '@/storage/schema'

export type StoredPeer = CachedPeerRow & PeerEntry

/** Reads the pool router's state, the pool audit and the stored peers, at each `refresh`. */
export function useRouterSnapshot() {
  const router = shallowRef(getPoolRouter().getDiagnostics())
  const audit = shallowRef<PoolAuditRow[]>([])
  const peers = shallowRef<StoredPeer[]>([])

  async function refresh(): Promise<void> {
    router.value = getPoolRouter().getDiagnostics()
    audit.value = await listPoolAudit().catch(() => [])
    // The cast is safe: only the router writes these rows, from validated peer lists.
    const stored = (await db.getCachedPeers().catch(() => [])) as StoredPeer[]
    peers.value = [...stored].sort((one, other) => other.cachedAt - one.cachedAt)
  }

  function poolLabel(poolId: string): string {
    const pool = router.value.pools.find(({ id }) => id === poolId)
    return pool ? pool.name || pool.slug : `${poolId.slice(0, 8)}...`
  }

  return { router, audit, peers, refresh, poolLabel }
}
