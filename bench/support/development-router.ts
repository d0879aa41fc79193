import { storedPool } from '@dev/relay/stored-pool'
import { PoolRouter } from '@/relay/router'
import { db } from '@/storage/database'

/** Creates a router that knows the development pool of a relay, but is not connected yet. */
export async function createDevelopmentRouter(relay: string) {
  const router = new PoolRouter({}, { db })
  const pool = await storedPool(relay)
  router.registerPool(pool)
  return { router, poolId: pool.id }
}
