/*
 * Makes sure that this device has the pool whose id follows from the account's public key. A known
 * pool at most gets an earlier creation time, and a new one is built and added. Both paths end by
 * adopting the pool as the account's vault. Connecting comes last and is not awaited, so an
 * unreachable server does not hold up the restore.
 */
import { logError } from '@/base/errors'
import { computeVaultPoolId } from '@/protocol/crypto/vault-keys'
import { buildVaultPool } from '../build-vault-pool'
import { earlierCreatedAt } from '../sync-chat'
import { adoptAccountVault } from '../vault-pool'
import type { VaultServiceDeps } from './deps'
import type { VaultKeyPairEntry } from './vault-snapshot'

/** Adds the account's vault pool, unless this device has it. Failures are only logged. */
export const restoreVaultPool = (
  deps: Pick<VaultServiceDeps, 'db' | 'pools'>,
  keyPair: VaultKeyPairEntry,
): Promise<void> =>
  restore(deps, keyPair).catch(logError('[VaultService] Failed to restore vault pool:'))

async function restore(
  { db, pools }: Pick<VaultServiceDeps, 'db' | 'pools'>,
  { publicKey, privateKey, createdAt }: VaultKeyPairEntry,
): Promise<void> {
  const id = computeVaultPoolId(publicKey)
  const known = await db.pools.get(id)
  if (known) {
    const earlier = earlierCreatedAt(known.createdAt, createdAt)
    // The row is written only if its time moves back.
    if (earlier && earlier < known.createdAt) await db.pools.update(id, { createdAt: earlier })
    return adoptAccountVault(id, db)
  }
  await pools.initialize()
  // The first pool that has a server lends its address, and '' means that none has one.
  const serverUrl = pools.getPools().find((each) => each.serverUrl)?.serverUrl ?? ''
  const pool = buildVaultPool({ publicKey, privateKey }, serverUrl, earlierCreatedAt(createdAt))
  await pools.addPool(pool)
  await adoptAccountVault(id, db)
  console.log(`[VaultService] Restored vault pool (slug=${pool.slug})`)
  if (pool.serverUrl)
    pools
      .connectToServer(pool.serverUrl, [id])
      .catch(logError('[VaultService] Vault pool registered, authentication deferred:'))
}
