import { shallowRef } from 'vue'
import type { PoolConfig } from '@/storage/schema'
import { connectionForPool } from './carriers'
import type { RelayConnection, RouterState } from './state'
import { loadPools } from './stored-pools'

/** What the registry asks of its siblings. */
export interface RegistryCalls {
  connectToServer(url: string, poolIds: string[]): Promise<void>
  /** Takes a pool and its chats from a connection, and closes one that is left without pools. */
  releasePool(connection: RelayConnection, poolId: string): void
  endReadiness(poolId: string): void
  forgetAllRefusals(): void
  /** Subscribes the wanted chats that now route to this connection. */
  restoreSubscriptions(connection: RelayConnection): void
  /** Queued and tracked envelopes follow a pool whose id changed. */
  moveEnvelopes(oldPoolId: string, newPoolId: string): void
}

/** Chats are addressed by the slug of their pool, so two pools cannot share one. */
export class PoolSlugTakenError extends Error {
  override readonly name = 'PoolSlugTakenError'

  constructor(
    readonly slug: string,
    /** Name of the pool that holds the slug. */
    readonly takenBy: string,
  ) {
    super(
      `Слаг «${slug}» уже занят пулом «${takenBy}»: чаты адресуются слагом, и двум пулам с одним слагом не разойтись`,
    )
  }
}

/** The relay pools that the client knows, and which chat belongs to which. */
export class PoolRegistry {
  readonly #initialized = shallowRef(false)
  #initialization: Promise<void> | undefined
  /** Pool ids by chat. */
  readonly #routes = new Map<string, string>()
  /** New addresses by pool; the old route is kept until the new one works. */
  readonly #moves = new Map<string, { toUrl: string }>()

  constructor(
    private readonly state: RouterState,
    private readonly calls: RegistryCalls,
  ) {}

  get isInitialized(): boolean {
    return this.#initialized.value
  }

  /** Loads the stored pools, once. */
  async initialize(): Promise<void> {
    if (this.isInitialized) return
    this.#initialization ??= this.#load().finally(() => (this.#initialization = undefined))
    await this.#initialization
  }

  async #load(): Promise<void> {
    if (this.state.ports().node()) {
      console.log('[PoolRouter] за контрактом узел — соединений страница не поднимает')
      return
    }
    const pools = await loadPools(this.state.db)
    // One that was registered meanwhile carries its opened key.
    for (const pool of pools)
      if (!this.state.poolConfigs.has(pool.id)) this.state.poolConfigs.set(pool.id, pool)
    this.#routes.clear()
    this.#initialized.value = true
    console.log(`[PoolRouter] ${pools.length} pools known`)
    // Without a relay nothing else would tell that chats have a pool after all.
    this.state.listeners.poolsChanged.emit()
  }

  /** Stores a new pool. Callers connect it. */
  async addPool(pool: PoolConfig): Promise<void> {
    this.#requireFreeSlug(pool)
    await this.#save(pool)
    this.registerPool(pool)
    this.#tell('added', pool)
  }

  /** Makes a pool known whose row somebody else writes. */
  registerPool(pool: PoolConfig): void {
    this.state.poolConfigs.set(pool.id, pool)
    this.#routes.clear()
    this.calls.forgetAllRefusals()
  }

  /** `previousId` is needed when a new key or slug has changed the id. */
  async updatePool(pool: PoolConfig, previousId = pool.id): Promise<void> {
    this.#requireFreeSlug(pool, previousId)
    const previous = this.state.poolConfigs.get(previousId)
    const movesAway = previous !== undefined && previous.serverUrl !== pool.serverUrl
    await this.#save(pool, previousId)
    if (previousId !== pool.id) this.#unregister(previousId)
    this.registerPool(pool)

    if (previousId !== pool.id) this.calls.moveEnvelopes(previousId, pool.id)
    // The change is stored: whoever made it does not wait for the relay.
    if (previousId === pool.id && movesAway) void this.#move(pool)
    else if (!connectionForPool(this.state, pool.id)) void this.#connect(pool)
    this.#tell('updated', pool)
  }

  async removePool(poolId: string): Promise<void> {
    const { db, poolConfigs } = this.state
    const pool = poolConfigs.get(poolId)
    if (pool) await db.forgottenPools.put({ id: poolId, slug: pool.slug, at: new Date() })
    await db.deletePool(poolId)
    this.#unregister(poolId)
    this.calls.forgetAllRefusals()
    this.#tell('removed', pool)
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

  /** By the slug that begins the chat's id; older chats begin with the pool's name. */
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

  /** The pool is ready on this connection: a move to its address is done. */
  completeMove(poolId: string, connection: RelayConnection): void {
    if (this.#moves.get(poolId)?.toUrl === connection.url) this.#finishMove(poolId, connection)
  }

  /** The connection to this address is lost: moves there end without a new route. */
  abandonMoves(url: string): void {
    for (const [poolId, { toUrl }] of this.#moves) if (toUrl === url) this.#finishMove(poolId)
  }

  async #move(pool: PoolConfig): Promise<void> {
    const move = { toUrl: pool.serverUrl }
    this.#moves.set(pool.id, move)
    // A relay that already serves the pool tells of no new readiness.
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
      this.calls.restoreSubscriptions(arrived)
      console.log(`[PoolRouter] Pool ${poolId.slice(0, 16)} moved to ${move.toUrl}`)
      return
    }
    this.calls.endReadiness(poolId)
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
      await this.calls.connectToServer(serverUrl, [id])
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
    // Its chats are found by the record, so that goes last.
    this.#release(poolId)
    this.state.poolConfigs.delete(poolId)
    this.state.poolServers.forget(poolId)
    this.#routes.clear()
    this.calls.endReadiness(poolId)
  }

  /** Takes the pool from all connections, but for the one to `keptUrl`. */
  #release(poolId: string, keptUrl?: string): void {
    for (const connection of this.state.connections.values())
      if (connection.url !== keptUrl) this.calls.releasePool(connection, poolId)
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

  #tell(change: string, pool?: PoolConfig): void {
    console.log(`[PoolRouter] Pool ${pool?.slug ?? ''} ${change}`)
    this.state.listeners.poolsChanged.emit()
  }
}
