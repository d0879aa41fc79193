import { computePoolId } from '@/protocol/crypto/pool-proofs'
import type { PoolConfig } from '@/storage/schema'
import { DEVELOPMENT_POOL } from './pool'

/** Returns a pool of the development relay as a client stores it. */
export async function storedPool(
  serverUrl: string,
  { slug, key } = DEVELOPMENT_POOL,
): Promise<PoolConfig> {
  const id = await computePoolId(slug, key)
  return { id, slug, name: slug, serverUrl, poolKey: key, createdAt: new Date() }
}
