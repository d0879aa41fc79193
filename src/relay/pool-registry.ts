import { shallowRef } from 'vue'
import { logError } from '@/base/errors'
import { ConcurrencyLimiter } from '@/base/limiter'
import { watchTable } from '@/storage/db/watch-table'
import type { PoolConfig } from '@/storage/schema'
import { connectionForPool } from './connection-helpers'
import type { RelayConnection, RouterState } from './router-state'
import { loadPools } from './stored-pools'

/** What `PoolRegistry` needs from the router's other components. */
export interface PoolRegistryDeps {
  connectToServer(url: string, poolIds: string[]): Promise<void>
  /**
   * Removes a pool and its chats from a connection, and closes the connection if it has no pools
   * left.
   */
  releasePool(connection: RelayConnection, poolId: string): void
  markNotReady(poolId: string): void
  forgetAllRefusals(): void
  /** Subscribes to the desired chats that now route to this connection. */
  restoreSubscriptions(connection: RelayConnection): void
  /** Reassigns queued and tracked envelopes after a pool's id has changed. */
  moveEnvelopes(oldPoolId: string, newPoolId: string): void
}

/**
 * Thrown when a pool's slug is already in use. Slugs must be unique because chat ids begin with
 * them.
 */
export class PoolSlugTakenError extends Error {
  override readonly name = 'PoolSlugTakenError'

  constructor(
    readonly slug: string,
    /** Name of the pool that already uses the slug. */
    readonly takenBy: string,
  ) {
    super(
      `Слаг «${slug}» уже занят пулом «${takenBy}»: чаты адресуются слагом, и двум пулам с одним слагом не разойтись`,
    )
  }
}

/** Holds the client's pools and maps each chat to its pool. */
export class PoolRegistry {
  readonly #initialized = shallowRef(false)
  #initialization: Promise<void> | undefined
  /** Cache of pool ids by chat id. */
  readonly #routes = new Map<string, string>()
  /** Pending relay changes by pool id. The old relay stays in use until the new one works. */
  readonly #moves = new Map<string, { toUrl: string }>()
  /** Runs pool changes one at a time, so that the table is never compared with a half-made change. */
  readonly #changes = new ConcurrencyLimiter(1)

  constructor(
    private readonly state: RouterState,
    private readonly deps: PoolRegistryDeps,
  ) {}

  get isInitialized(): boolean {
    return this.#initialized.value
  }

  /** Loads the stored pools on the first call. */
  async initialize(): Promise<void> {
    if (this.isInitialized) return
    this.#initialization ??= this.#load().finally(() => (this.#initialization = undefined))
    await this.#initialization
  }

  async #load(): Promise<void> {
    if (this.state.ports().node?.()) {
      console.log('[PoolRouter] за контрактом узел — соединений страница не поднимает')
      return
    }
    const pools = await loadPools(this.state.db)
    // Keep a pool that was registered while loading: it may hold an unlocked key.
    for (const pool of pools)
      if (!this.state.poolConfigs.has(pool.id)) this.state.poolConfigs.set(pool.id, pool)
    this.#routes.clear()
    this.#initialized.value = true
    console.log(`[PoolRouter] ${pools.length} pools known`)
    // If no relay is reachable, this is the only signal that chats now have a pool.
    this.state.listeners.poolsChanged.emit()
  }

  /** Stores a new pool without connecting it. */
  addPool(pool: PoolConfig): Promise<void> {
    return this.#changes.run(async () => {
      this.#requireFreeSlug(pool)
      await this.#save(pool)
      this.registerPool(pool)
      this.#emitChange('added', pool)
    })
  }

  /** Registers a pool in memory only. The caller is responsible for storing it. */
  registerPool(pool: PoolConfig): void {
    this.state.poolConfigs.set(pool.id, pool)
    this.#routes.clear()
    this.deps.forgetAllRefusals()
  }

  /** Stores a changed pool. Pass `previousId` if a new key or slug has changed its id. */
  updatePool(pool: PoolConfig, previousId = pool.id): Promise<void> {
    return this.#changes.run(async () => {
      this.#requireFreeSlug(pool, previousId)
      await this.#save(pool, previousId)
      // Otherwise the account's record of the old pool would bring it back.
      if (previousId !== pool.id) await this.#markForgotten(previousId)
      this.#applyUpdate(pool, previousId)
      await this.#saveVaultRelays()
    })
  }

  removePool(poolId: string): Promise<void> {
    return this.#changes.run(async () => {
      await this.#markForgotten(poolId)
      await this.state.db.deletePool(poolId)
      this.#applyRemoval(poolId)
      await this.#saveVaultRelays()
    })
  }

  /** Applies the pools that other tabs add, edit and remove. Returns an unsubscribe function. */
  followOtherTabs(): () => void {
    return watchTable('pools', () => {
      this.#changes
        .run(() => this.#applyStoredPools())
        .catch(logError('[PoolRouter] Pools of another tab not applied:'))
    })
  }

  /** Mailbox pools are left alone, because each tab registers its own with the unlocked key. */
  async #applyStoredPools(): Promise<void> {
    await this.#initialization
    if (!this.isInitialized || this.state.halted) return
    const stored = (await this.state.db.getAllPools()).filter(({ type }) => type !== 'vault')
    const removed = () =>
      this.getUserPools().filter((known) => !stored.some(({ id }) => id === known.id))
    for (const pool of stored) {
      // A new key gives a pool a new id, but keeps its slug.
      const known = this.getPool(pool.id) ?? removed().find(({ slug }) => slug === pool.slug)
      if (!known || isEdited(known, pool)) this.#applyUpdate(pool, known?.id ?? pool.id)
    }
    for (const { id } of removed()) this.#applyRemoval(id)
  }

  #applyUpdate(pool: PoolConfig, previousId: string): void {
    const previous = this.getPool(previousId)
    const movesAway = previous !== undefined && previous.serverUrl !== pool.serverUrl
    if (previousId !== pool.id) this.#unregister(previousId)
    this.registerPool(pool)

    if (previousId !== pool.id) this.deps.moveEnvelopes(previousId, pool.id)
    // The change is already stored, so the caller need not wait for the relay.
    if (previousId === pool.id && movesAway) void this.#move(pool)
    else if (!connectionForPool(this.state, pool.id)) void this.#connect(pool)
    this.#emitChange(previous ? 'updated' : 'added', pool)
    if (movesAway && pool.type !== 'vault') this.#moveVaultPools(previous.serverUrl, pool.serverUrl)
  }

  #applyRemoval(poolId: string): void {
    const pool = this.getPool(poolId)
    this.#unregister(poolId)
    this.deps.forgetAllRefusals()
    this.#emitChange('removed', pool)
    const left = this.getUserPools().flatMap(({ serverUrl }) => serverUrl || [])
    if (pool && left[0] && !left.includes(pool.serverUrl))
      this.#moveVaultPools(pool.serverUrl, left[0])
  }

  /**
   * A mailbox uses the relay of another pool, and follows it. Otherwise the account's devices and
   * those who knock would keep meeting at the old relay.
   */
  #moveVaultPools(from: string, serverUrl: string): void {
    for (const pool of this.getPools())
      if (pool.type === 'vault' && pool.serverUrl === from)
        this.#applyUpdate({ ...pool, serverUrl }, pool.id)
  }

  /** Stores only the relays, so that the sealed keys of the rows are left untouched. */
  async #saveVaultRelays(): Promise<void> {
    for (const { id, type, serverUrl } of this.getPools())
      if (type === 'vault') await this.state.db.pools.update(id, { serverUrl })
  }

  async #markForgotten(id: string): Promise<void> {
    const pool = this.getPool(id)
    if (pool) await this.state.db.forgottenPools.put({ id, slug: pool.slug, at: new Date() })
  }

  getPools(): PoolConfig[] {
    return [...this.state.poolConfigs.values()]
  }

  getUserPools(): PoolConfig[] {
    return this.getPools().filter(({ type }) => type !== 'vault')
  }

  getPool(poolId: string): PoolConfig | undefined {
    return this.state.poolConfigs.get(poolId)
  }

  getPoolBySlug(slug: string): PoolConfig | undefined {
    return this.#onlyPool('slug', slug)
  }

  getPoolForChat(chatId: string): PoolConfig | undefined {
    const poolId = this.getPoolIdForChat(chatId)
    return poolId === undefined ? undefined : this.getPool(poolId)
  }

  /**
   * Finds a chat's pool by the prefix of the chat id: the pool's slug, or its name for older chats.
   */
  getPoolIdForChat(chatId: string): string | undefined {
    const known = this.#routes.get(chatId)
    if (known !== undefined) return known
    const end = chatId.indexOf(':')
    if (end < 0) return undefined
    const prefix = chatId.slice(0, end)
    const found = (this.getPoolBySlug(prefix) ?? this.#onlyPool('name', prefix))?.id
    if (found !== undefined) this.#routes.set(chatId, found)
    return found
  }

  forgetChatRoute(chatId: string): void {
    this.#routes.delete(chatId)
  }

  /** Called when the pool becomes ready on a connection. Completes a pending move to that relay. */
  completeMove(poolId: string, connection: RelayConnection): void {
    if (this.#moves.get(poolId)?.toUrl === connection.url) this.#finishMove(poolId, connection)
  }

  /**
   * Called when the connection to `url` is lost. Ends pending moves to it, leaving those pools
   * without a relay.
   */
  abandonMoves(url: string): void {
    for (const [poolId, { toUrl }] of this.#moves) if (toUrl === url) this.#finishMove(poolId)
  }

  async #move(pool: PoolConfig): Promise<void> {
    const move = { toUrl: pool.serverUrl }
    this.#moves.set(pool.id, move)
    // A relay that already serves the pool will not signal readiness again.
    const serving = this.#connectionAt(move.toUrl, pool.id)
    if (serving) return this.#finishMove(pool.id, serving)
    await this.#connect(pool)
    if (this.#moves.get(pool.id) !== move) return
    if (!this.#connectionAt(move.toUrl, pool.id)) this.#finishMove(pool.id)
  }

  #finishMove(poolId: string, arrived?: RelayConnection): void {
    const move = this.#moves.get(poolId)
    if (!move) return
    this.#moves.delete(poolId)
    this.#release(poolId, move.toUrl)
    if (arrived) {
      this.deps.restoreSubscriptions(arrived)
      console.log(`[PoolRouter] Pool ${poolId.slice(0, 16)} moved to ${move.toUrl}`)
      return
    }
    this.deps.markNotReady(poolId)
    console.warn(`[PoolRouter] Old route dropped, though ${move.toUrl} is not yet reachable`)
  }

  #connectionAt(url: string, poolId: string): RelayConnection | undefined {
    return [...this.state.connections.values()].find(
      (connection) =>
        connection.url === url &&
        connection.status === 'connected' &&
        connection.poolIds.includes(poolId),
    )
  }

  async #connect({ id, slug, serverUrl }: PoolConfig): Promise<void> {
    if (!serverUrl) return
    try {
      await this.deps.connectToServer(serverUrl, [id])
    } catch (error) {
      console.warn(`[PoolRouter] Pool ${slug} not connected:`, error)
    }
  }

  async #save(pool: PoolConfig, previousId = pool.id): Promise<void> {
    await this.state.db.rekeyPool(previousId, pool)
    await this.state.db.forgottenPools.delete(pool.id)
  }

  #unregister(poolId: string): void {
    this.#moves.delete(poolId)
    // Release before deleting: finding the pool's chats needs its entry in `poolConfigs`.
    this.#release(poolId)
    this.state.poolConfigs.delete(poolId)
    this.state.poolServers.forget(poolId)
    this.#routes.clear()
    this.deps.markNotReady(poolId)
  }

  /** Removes the pool from every connection except the one to `keptUrl`. */
  #release(poolId: string, keptUrl?: string): void {
    for (const connection of this.state.connections.values())
      if (connection.url !== keptUrl) this.deps.releasePool(connection, poolId)
  }

  #requireFreeSlug({ id, slug }: PoolConfig, previousId = id): void {
    const holder = this.getPools().find(
      (pool) => pool.slug === slug && pool.id !== id && pool.id !== previousId,
    )
    if (holder) throw new PoolSlugTakenError(slug, holder.name)
  }

  #onlyPool(member: 'slug' | 'name', text: string): PoolConfig | undefined {
    const [found, another] = this.getPools().filter((pool) => pool[member] === text)
    if (!another) return found
    console.error(`[PoolRouter] Ambiguous chat address: several pools have the ${member} "${text}"`)
    return undefined
  }

  #emitChange(change: string, pool?: PoolConfig): void {
    console.log(`[PoolRouter] Pool ${pool?.slug ?? ''} ${change}`)
    this.state.listeners.poolsChanged.emit()
  }
}

const EDITABLE_FIELDS = ['id', 'name', 'serverUrl', 'icon', 'color'] as const

const isEdited = (known: PoolConfig, stored: PoolConfig): boolean =>
  EDITABLE_FIELDS.some((field) => known[field] !== stored[field])
