/**
 * Describes a pool by the slug that prefixes its chat ids and the key its proofs are made with.
 */
export interface Pool {
  slug: string
  key: string
}

export const DEVELOPMENT_POOL: Pool = { slug: 'dev', key: 'dev-pool-key' }
