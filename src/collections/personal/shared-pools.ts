import { errorMessageOf, logError } from '@/base/errors'
import { SharedRuns } from '@/base/shared-runs'
import { asFiniteNumber, asNonEmptyString as text, omitNullish } from '@/base/values'
import { computePoolId } from '@/protocol/crypto/pool-proofs'
import { computeVaultPoolId } from '@/protocol/crypto/vault-keys'
import { canonicalJson, fieldsOf } from '@/protocol/encoding'
import type { PoolRouter } from '@/relay/router'
import type { ChatDatabase } from '@/storage/database'
import { applyClockOffset } from '@/storage/messages/order'
import { clockOffsets } from '@/storage/messages/relay-clock'
import type { PoolConfig } from '@/storage/schema'
import type { AccountRecords, AccountSnapshot, SharedThing } from './account-records'
import type { PersonalValue } from './record-store'

/** The name of the account collection that holds the pools. */
export const POOLS = 'pools'

export interface PoolRecord {
  slug: string
  serverUrl?: string | undefined
  name?: string | undefined
  poolKey?: string | undefined
  vaultPublicKey?: string | undefined
  vaultPrivateKey?: string | undefined
  renamedAt?: number | undefined
  /**
   * When the user added the pool (ms, by the clock of that device). The other devices take it over as
   * `createdAt`, so that each can tell whether a deletion is of the pool that it has, or of an earlier one.
   */
  addedAt?: number | undefined
  /** When the user deleted the pool on one of their devices (ms, by the relays' clocks). */
  deletedAt?: number | undefined
}

interface SharedPoolsDeps {
  db: ChatDatabase
  router: PoolRouter
  records: AccountRecords
}

/** Keeps this device's pools in step with those of the account's other devices. */
export class SharedPools implements SharedThing {
  readonly name = POOLS

  readonly #runs = new SharedRuns(() => this.#publish())
  /** The ids of the pools that have been here, until their deletion is published. */
  readonly #known = new Set<string>()
  /** By pool, the deletion that was last taken over from another device. */
  readonly #deletions = new Map<string, number>()

  constructor(private readonly deps: SharedPoolsDeps) {}

  start = (): (() => void) =>
    this.deps.router.onPoolsChanged(
      () => void this.publish().catch(logError('[AccountRecords] Pools not published:')),
    )

  /** Writes the pools of which the account holds no record, or another one. */
  publish = (): Promise<void> => this.#runs.run('')

  async #publish(): Promise<void> {
    const { router, records } = this.deps
    const storageChat = records.target?.chat
    if (!storageChat) return
    await router.initialize()
    for (const pool of router.getPools()) {
      const held = await records.read(this.name, recordKey(pool))
      const record = poolFromState(held?.state)
      const addedAt = record && !record.deletedAt ? record.addedAt : Number(pool.createdAt)
      const s = poolToState({ ...pool, addedAt })
      // The other devices read these records in the storage chat, so they already have its pool.
      // Publishing it would also leave its private key unencrypted in the collection tables.
      if (storageChat.startsWith(`${pool.slug}:`) || !poolFromState(s)) continue
      if (held && canonicalJson(held.state) === canonicalJson(s)) continue
      const isGivenUp = await this.#isGivenUp(pool, record)
      // It may have been deleted meanwhile.
      if (!isGivenUp && router.getPool(pool.id)) await this.#write(pool, s)
    }
    for (const { id } of router.getPools()) this.#known.add(id)
    await this.#publishDeletions()
  }

  async #publishDeletions(): Promise<void> {
    const { db, router, records } = this.deps
    for (const forgotten of await db.forgottenPools.toArray()) {
      const held = await records.read(this.name, recordKey(forgotten))
      const record = poolFromState(held?.state)
      if (!held || !record || router.getPoolBySlug(record.slug)) continue
      const wasHere = this.#known.delete(forgotten.id)
      if (record.deletedAt) continue
      // A record that is later than the deletion comes from a device that still needs the pool. But
      // if the pool was deleted just now (`wasHere`), the record cannot really be later: the clock
      // of its device is fast.
      const isLater = held.ts >= Number(forgotten.at) * 1000 && !wasHere
      const isSame = (await poolFromRecord(record, '')).id === forgotten.id
      if (isSame && !isLater)
        await this.#write(record, poolToState({ ...record, deletedAt: relayTimeOf(forgotten.at) }))
    }
  }

  #write(pool: PoolRecord, s: Record<string, unknown>): Promise<void> {
    const body = (owner: string) => ({ t: { y: 'account', i: owner }, s })
    return this.deps.records.write(this.name, recordKey(pool), body, { origin: 'auto' })
  }

  /** Whether the pool was deleted on another device, and no chat here would be lost with it. */
  async #isGivenUp({ id, slug, createdAt }: PoolConfig, record?: PoolRecord): Promise<boolean> {
    if (!record?.deletedAt) return false
    // If the pool was deleted soon after it was added, the clocks are too inexact to tell which came first.
    const isSame = record.addedAt === Number(createdAt)
    if (!isSame && record.deletedAt < relayTimeOf(createdAt)) return false
    // The user has added the pool again since. How wrong the clocks are may not be known yet.
    if (record.deletedAt === this.#deletions.get(id)) return false
    return !(await this.deps.db.chats.where('id').startsWith(`${slug}:`).count())
  }

  async apply({ values }: AccountSnapshot): Promise<void> {
    const pools = values.flatMap(({ state }) => poolFromState(state) ?? [])
    if (!pools.length) return
    await this.deps.router.initialize()
    for (const pool of pools)
      await this.#adopt(pool).catch((error: unknown) =>
        console.warn(`[AccountRecords] Pool ${pool.slug} not added:`, errorMessageOf(error)),
      )
  }

  async #adopt(record: PoolRecord): Promise<void> {
    const { db, router } = this.deps
    const pool = await poolFromRecord(record, router.getPools()[0]?.serverUrl ?? '')
    const known = router.getPool(pool.id)
    if (known && record.deletedAt && (await this.#isGivenUp(known, record))) {
      await router.removePool(pool.id)
      // Only now, or the pool would seem to have been added again, and would be published.
      this.#deletions.set(pool.id, record.deletedAt)
      // If the user adds the pool again on the other device, it comes back here too.
      return db.forgottenPools.delete(pool.id)
    }
    if (known) return record.deletedAt ? this.publish() : this.#takeName(known, record)
    if (record.deletedAt || (await db.forgottenPools.get(pool.id))) return
    this.#known.add(pool.id)
    await addAndConnect(pool, router)
  }

  async #takeName(pool: PoolConfig, { name, renamedAt = 0 }: PoolRecord): Promise<void> {
    const { renamedAt: ownTime = 0 } = pool
    // A device that was set up from an old account file has published the old name again.
    if (renamedAt < ownTime) await this.publish()
    else if (name && renamedAt > ownTime && pool.type !== 'vault')
      await this.deps.router.updatePool({ ...pool, name, renamedAt })
  }
}

/**
 * Brings a pool back that the user has deleted on this device. Call it when they have joined a chat of the
 * pool on another one. `read` returns a record of the account's collection of pools.
 */
export async function recallPool(
  slug: string,
  { db, router }: Pick<SharedPoolsDeps, 'db' | 'router'>,
  read: (key: string) => Promise<Pick<PersonalValue, 'state'> | undefined>,
): Promise<void> {
  const deleted = await db.forgottenPools.filter((pool) => pool.slug === slug).primaryKeys()
  if (!deleted.length) return
  // From now on, the pool is also added if its record arrives only later.
  await db.forgottenPools.bulkDelete(deleted)
  const record = poolFromState((await read(recordKey({ slug })))?.state)
  if (!record || record.deletedAt) return
  await addAndConnect(await poolFromRecord(record, router.getPools()[0]?.serverUrl ?? ''), router)
}

async function addAndConnect(pool: PoolConfig, router: PoolRouter): Promise<void> {
  await router.addPool(pool)
  console.log(`[AccountRecords] Pool ${pool.slug} added from another device`)
  if (pool.serverUrl)
    router.connectToServer(pool.serverUrl, [pool.id]).catch(logError('[AccountRecords] New pool:'))
}

/** Makes times comparable that different devices have noted (ms). */
const relayTimeOf = (date: Date): number =>
  applyClockOffset(Number(date) * 1000, clockOffsets.leastOffset()) / 1000

async function poolFromRecord(record: PoolRecord, fallbackUrl: string): Promise<PoolConfig> {
  const { slug, name = slug, serverUrl = fallbackUrl, poolKey = '' } = record
  const { vaultPublicKey, vaultPrivateKey, renamedAt, addedAt } = record
  const pool = {
    slug,
    name,
    serverUrl,
    poolKey,
    ...(renamedAt && { renamedAt }),
    origin: 'user',
    createdAt: addedAt ? new Date(addedAt) : new Date(),
  } as const
  if (!vaultPublicKey || !vaultPrivateKey)
    return { ...pool, id: await computePoolId(slug, poolKey), type: 'regular' }
  const id = computeVaultPoolId(vaultPublicKey)
  return { ...pool, id, type: 'vault', vaultPublicKey, vaultPrivateKey }
}

// ── The record ──

const recordKey = ({ slug }: { slug: string }): string => `pool:${slug}`

export const poolToState = (pool: PoolRecord): Record<string, unknown> =>
  omitNullish({
    sl: pool.slug,
    url: text(pool.serverUrl),
    nm: text(pool.name),
    pk: text(pool.poolKey),
    vpub: text(pool.vaultPublicKey),
    vpriv: text(pool.vaultPrivateKey),
    rt: pool.renamedAt,
    at: asFiniteNumber(pool.addedAt),
    dt: pool.deletedAt,
  })

/** Returns undefined for a record that cannot be used. */
export function poolFromState(state: unknown): PoolRecord | undefined {
  const { sl, url, nm, pk, vpub, vpriv, rt, at, dt } = fieldsOf(state)
  const slug = text(sl)
  const keys = { poolKey: text(pk), vaultPublicKey: text(vpub), vaultPrivateKey: text(vpriv) }
  if (!slug || !(keys.poolKey || (keys.vaultPublicKey && keys.vaultPrivateKey))) return undefined
  const times = {
    renamedAt: asFiniteNumber(rt),
    addedAt: asFiniteNumber(at),
    deletedAt: asFiniteNumber(dt),
  }
  return { slug, ...omitNullish({ serverUrl: text(url), name: text(nm), ...keys, ...times }) }
}
