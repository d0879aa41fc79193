/*
 * Exchanges pools between the router of this device and the account's pool records. Reading and
 * adopting both initialize the router first. An incoming record is turned into a pool config,
 * skipped if the pool is known or was forgotten here, and otherwise added and connected.
 */
import { chatInPool } from '@/account/vault-pool'
import { errorMessageOf, logError } from '@/base/errors'
import type { PersonalStateHooks } from '@/collections/personal/hooks'
import type { PoolRecord } from '@/collections/personal/records'
import { computePoolId } from '@/protocol/crypto/pool-proofs'
import { computeVaultPoolId } from '@/protocol/crypto/vault-keys'
import type { PoolRouter } from '@/relay/router'
import type { ChatDatabase } from '@/storage/database'
import type { PoolConfig } from '@/storage/schema'

/** Publishes this device's pools, and adds those of the account's other devices. */
export function poolHooks(
  db: ChatDatabase,
  router: PoolRouter,
): Pick<PersonalStateHooks, 'pools' | 'adoptPools' | 'setPoolsWriter'> {
  // Ends the current subscription to pool changes. At most one writer is subscribed: setting
  // another, or none, stops the one before.
  let stopWriter: (() => void) | undefined

  async function adoptPool(record: PoolRecord): Promise<void> {
    const pool = await poolFromRecord(record, router.getPools()[0]?.serverUrl ?? '')
    // A pool the user has forgotten on this device must not come back through the records of
    // another device.
    if (router.getPool(pool.id) || (await db.forgottenPools.get(pool.id))) return
    await router.addPool(pool)
    console.log(`[ChatStore] Pool ${pool.slug} added from another device`)
    // The connection is not awaited, so a slow server does not hold up the remaining records.
    if (pool.serverUrl)
      router.connectToServer(pool.serverUrl, [pool.id]).catch(logError('[ChatStore] New pool:'))
  }

  return {
    async pools(storageChat) {
      await router.initialize()
      // Whoever reads the records has the storage chat's pool already, and publishing it would
      // leave its private key unsealed in the collection tables.
      return router.getPools().filter((pool) => !chatInPool(storageChat, pool))
    },
    async adoptPools(records) {
      await router.initialize()
      // One record after the other, so a second record of the same pool finds the first already
      // added. A failure is logged and the loop goes on.
      for (const record of records)
        await adoptPool(record).catch((error: unknown) =>
          console.warn(`[ChatStore] Pool ${record.slug} not added:`, errorMessageOf(error)),
        )
    },
    setPoolsWriter(writer) {
      stopWriter?.()
      stopWriter = writer ? router.onPoolsChanged(writer) : undefined
    },
  }
}

async function poolFromRecord(record: PoolRecord, fallbackUrl: string): Promise<PoolConfig> {
  const { slug, name = slug, serverUrl = fallbackUrl, poolKey = '' } = record
  const { vaultPublicKey, vaultPrivateKey } = record
  const pool = { slug, name, serverUrl, poolKey, origin: 'user', createdAt: new Date() } as const
  // A record with just one of the two vault keys counts as a regular pool. The id is computed here
  // in both cases, from the slug and pool key or from the public vault key.
  if (!vaultPublicKey || !vaultPrivateKey)
    return { ...pool, id: await computePoolId(slug, poolKey), type: 'regular' }
  const id = computeVaultPoolId(vaultPublicKey)
  return { ...pool, id, type: 'vault', vaultPublicKey, vaultPrivateKey }
}
