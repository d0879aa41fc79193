import { buildVaultPool } from './build-vault-pool'
import { currentIdentity } from './current-user'
import { accountVaultPool, recordAccountVault } from './vault-pool'
import { getColdKeyAccess } from '@/keys/identity/key-source'
import { errorMessageOf } from '@/base/errors'
import { generateVaultKeyPair, type VaultKeyPair } from '@/protocol/crypto/vault-keys'
import { getPoolRouter } from '@/relay/router'
import { db } from '@/storage/database'
import type { PoolConfig } from '@/storage/schema'

let ensuring: Promise<PoolConfig> | undefined

/** Returns the pool that holds the user's mailbox, creating it on the first call. */
export const ensureMailboxPool = (): Promise<PoolConfig> =>
  (ensuring ??= findOrCreate().finally(() => (ensuring = undefined)))

/** The public key that identifies the user's mailbox, or undefined if there is no mailbox yet. */
export const mailboxPublicKey = async (): Promise<string | undefined> =>
  (await accountVaultPool())?.vaultPublicKey

async function findOrCreate(): Promise<PoolConfig> {
  const router = getPoolRouter()
  await router.initialize()
  const known = await accountVaultPool()
  if (known) {
    if (known.vaultPrivateKey) await sealKey(known)
    // Don't overwrite a registered pool: the router's copy may hold the decrypted key.
    if (!router.getPool(known.id)) router.registerPool(known)
    return known
  }
  const keys = await mailboxKeys()
  const serverUrl = router.getUserPools().find((pool) => pool.serverUrl)?.serverUrl ?? ''
  const pool = buildVaultPool(keys, serverUrl)
  await db.savePool(pool)
  await recordAccountVault(pool.id)
  router.registerPool(pool)
  console.log(`[Mailbox] Pool ${pool.slug} made`)
  return pool
}

/**
 * Encrypts a pool key that an older version stored in plain text. If the key store is locked, this
 * is retried on the next start.
 */
const sealKey = (pool: PoolConfig): Promise<void> =>
  db.savePool(pool).catch((error: unknown) => {
    console.warn('[Mailbox] Key not sealed yet:', errorMessageOf(error))
  })

/**
 * Derives the mailbox keys from the cold key, so that all devices of the identity share one
 * mailbox.
 */
async function mailboxKeys(): Promise<VaultKeyPair> {
  const identity = currentIdentity()
  try {
    if (identity) return await getColdKeyAccess().deriveVaultKeys(identity.id)
    console.log('[Mailbox] No identity yet: the keys are random')
  } catch (error) {
    console.warn('[Mailbox] Keys not derived, so they are random:', errorMessageOf(error))
  }
  return generateVaultKeyPair()
}
