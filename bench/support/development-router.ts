import { DEVELOPMENT_POOL } from '@dev/relay/pool'
import { computePoolId } from '@/protocol/crypto/pool-proofs'
import { PoolRouter } from '@/relay/router'
import { db } from '@/storage/database'

/** Creates a router that knows the development pool of a relay, but is not connected yet. */
export async function createDevelopmentRouter(relay: string) {
  const { slug, key } = DEVELOPMENT_POOL
  const router = new PoolRouter({}, { db })
  const poolId = await computePoolId(slug, key)
  const pool = { id: poolId, slug, name: slug, serverUrl: relay, poolKey: key }
  router.registerPool({ ...pool, createdAt: new Date() })
  return { router, poolId }
}
