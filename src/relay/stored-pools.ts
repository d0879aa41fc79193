import { computePoolId } from '@/protocol/crypto/pool-proofs'
import type { PoolConfig } from '@/storage/schema'
import { movedAddress } from './mailbox-relays'
import { configIdentity, configSight, ownerOfPool, recordPoolEvent } from './pool-audit'
import { type DefaultPool, getDefaultPoolConfig } from './runtime-config'
import type { RelayDatabase } from './router-state'

/**
 * Loads the stored pools at start-up, repairing damaged keys and applying the configured default
 * pool.
 */
export async function loadPools(db: RelayDatabase): Promise<PoolConfig[]> {
  const pools: PoolConfig[] = []
  for (const pool of await db.getAllPools()) pools.push(await withRepairedKey(pool, db))

  const offer = getDefaultPoolConfig()
  if (!offer) return pools
  const offered = await poolOfOffer(offer)
  if (pools.some(({ type }) => type !== 'vault')) return alignWithConfig(pools, offered, offer, db)
  const created = await createDefaultPool(offered, db)
  return created ? [...pools, created] : pools
}

/** Padded base64 of at least 16 bytes, as generated keys are. Most passphrases have no padding. */
const GENERATED_KEY = /^(?:[A-Za-z\d+/]{4}){5,}(?:[A-Za-z\d+/]{2}==|[A-Za-z\d+/]{3}=)$/

/**
 * Repairs a generated key whose "+" characters were decoded as spaces from a link. A passphrase that
 * really contains spaces is left alone, because the relay knows it only with them.
 */
async function withRepairedKey(pool: PoolConfig, db: RelayDatabase): Promise<PoolConfig> {
  if (!pool.poolKey.includes(' ')) return pool
  const poolKey = pool.poolKey.replaceAll(' ', '+')
  const id = await computePoolId(pool.slug, poolKey)
  if (id !== pool.id && !GENERATED_KEY.test(poolKey)) return pool

  const ids = `${pool.id.slice(0, 16)} → ${id.slice(0, 16)}`
  console.warn(`[PoolRouter] Mending the damaged key of pool ${pool.slug}: ${ids}`)
  const mended = { ...pool, id, poolKey }
  try {
    await db.rekeyPool(pool.id, mended)
    return mended
  } catch (error) {
    console.error(`[PoolRouter] Key of pool ${pool.slug} not mended:`, error)
    return pool
  }
}

type OfferedPool = Pick<PoolConfig, 'id' | 'slug' | 'name' | 'serverUrl' | 'poolKey'> &
  Required<Pick<PoolConfig, 'origin' | 'configured'>>

async function poolOfOffer({ name, key, serverUrl, ...offer }: DefaultPool): Promise<OfferedPool> {
  const slug = offer.slug || name
  const id = await computePoolId(slug, key)
  const configured = { name, serverUrl }
  return { id, slug, name, serverUrl, poolKey: key, origin: 'config', configured }
}

/**
 * Updates the stored pools to match the configured one if the configuration has changed. The user's
 * edits last until then, and a pool that the user may have set up is never replaced.
 */
async function alignWithConfig(
  pools: PoolConfig[],
  offered: OfferedPool,
  offer: DefaultPool,
  db: RelayDatabase,
): Promise<PoolConfig[]> {
  const siteConfig = configSight(offer)
  const record = (
    event: 'config-confirmed' | 'config-moved' | 'config-refused',
    { id: poolId, slug, serverUrl }: PoolConfig,
    note: string,
  ) => {
    const source = configIdentity(siteConfig)
    const row = { poolId, slug, event, source, site: siteConfig.site, serverUrl, note }
    return recordPoolEvent(row, db.poolAudit)
  }
  const replace = (old: PoolConfig, pool: PoolConfig, all: PoolConfig[]) =>
    all.map((each) => (each === old ? pool : each))

  const same = pools.find(({ id }) => id === offered.id)
  if (same) {
    const isAligned = matchesConfig(same, offered)
    const isEdited = same.name !== offered.name || same.serverUrl !== offered.serverUrl
    if (isOfferKnown(same, offered) && (isAligned || isEdited)) return pools
    const confirmed = { ...same, ...offered }
    const others = await moveVaultPools(pools, same.serverUrl, offered.serverUrl, db)
    await db.savePool(confirmed)
    if (!isAligned) await record('config-confirmed', confirmed, 'слаг и ключ совпали с конфигом')
    return replace(same, confirmed, others)
  }

  const rival = pools.find(({ type, slug }) => type !== 'vault' && slug === offered.slug)
  if (!rival) return pools
  const owner = await ownerOfPool(rival, db.poolAudit)
  if (owner !== 'config') {
    const because =
      owner === 'user'
        ? 'запись принадлежит человеку'
        : 'владелец записи неизвестен — она старше аудита'
    console.warn(`[PoolRouter] Configuration offers another key for pool ${rival.slug}: not taken`)
    const note = `конфиг предлагал другой ключ, не тронуто: ${because}`
    await record('config-refused', rival, note)
    return pools
  }
  const moved = { ...rival, ...offered }
  const others = await moveVaultPools(pools, rival.serverUrl, offered.serverUrl, db)
  await db.rekeyPool(rival.id, moved)
  await record('config-moved', moved, `прежняя запись ${rival.id.slice(0, 8)}…@${rival.serverUrl}`)
  return replace(rival, moved, others)
}

/**
 * A vault pool uses the relay of another pool, so it moves with that pool. Otherwise the account's
 * devices and those who knock would keep meeting at the old relay. Call this before the other pool
 * is stored: if the page closes in between, the next start repeats both.
 */
const moveVaultPools = (
  pools: PoolConfig[],
  from: string,
  serverUrl: string,
  db: RelayDatabase,
): Promise<PoolConfig[]> =>
  Promise.all(
    pools.map(async (pool) => {
      if (pool.type !== 'vault' || pool.serverUrl !== from) return pool
      const address = movedAddress(pool, serverUrl)
      await db.pools.update(pool.id, address)
      return { ...pool, ...address }
    }),
  )

const isOfferKnown = ({ configured }: PoolConfig, { name, serverUrl }: OfferedPool) =>
  configured?.name === name && configured.serverUrl === serverUrl

const matchesConfig = (pool: PoolConfig, { slug, name, serverUrl }: OfferedPool) =>
  pool.slug === slug &&
  pool.name === name &&
  pool.serverUrl === serverUrl &&
  pool.origin === 'config'

async function createDefaultPool(
  offered: OfferedPool,
  db: RelayDatabase,
): Promise<PoolConfig | undefined> {
  try {
    if (await db.forgottenPools.get(offered.id)) {
      console.log(`[PoolRouter] Default pool ${offered.slug} was removed by the person`)
      return undefined
    }
    const pool: PoolConfig = { ...offered, icon: '', color: '#8A2BE2', createdAt: new Date() }
    await db.savePool(pool)
    return pool
  } catch (error) {
    console.error('[PoolRouter] Default pool not created:', error)
    return undefined
  }
}
