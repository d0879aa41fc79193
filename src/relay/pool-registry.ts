import { shallowRef } from 'vue'
import { logError } from '@/base/errors'
import { ConcurrencyLimiter } from '@/base/limiter'
import { watchTable } from '@/storage/db/watch-table'
import type { PoolConfig } from '@/storage/schema'
import { movedAddress, type MailboxAddress } from './mailbox-relays'
import { markNotReady } from './pool-life'
import type { PoolMoves } from './pool-moves'
import { connectionForPool, onlyPool, poolIdForChat } from './routing'
import type { RouterState } from './router-state'
import type { EnvelopeSender } from './sending'
import { loadPools } from './stored-pools'

/**
 * Thrown when a pool's slug is already in use. Slugs must be unique because chat ids begin with
 * them.
 */
export class PoolSlugTakenError extends Error {
  override readonly name = 'PoolSlugTakenError'
  readonly code = 'pool-slug-taken'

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
  /** Runs pool changes one at a time, so that the table is never compared with a half-made change. */
  readonly #changes = new ConcurrencyLimiter(1)

  constructor(
    private readonly state: RouterState,
    private readonly moves: Pick<PoolMoves, 'connect' | 'move' | 'leave'>,
    private readonly sender: Pick<EnvelopeSender, 'moveEnvelopes'>,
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
    this.state.routes.clear()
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
      // The mailbox is still at the relay of the pool that was deleted last, which may be gone.
      if (pool.type === 'vault' || this.getUserPools().length > 1) return
      for (const mailbox of this.getPools()) {
        const { id, type, serverUrl } = mailbox
        if (type !== 'vault' || connectionForPool(this.state, id)) continue
        if (serverUrl && serverUrl !== pool.serverUrl)
          await this.#moveMailbox(mailbox, pool.serverUrl)
      }
    })
  }

  /** Registers a pool in memory only. The caller is responsible for storing it. */
  registerPool(pool: PoolConfig): void {
    this.state.poolConfigs.set(pool.id, pool)
    this.state.routes.clear()
    this.#forgetRefusals()
  }

  /** Stores a changed pool. Pass `previousId` if a new key or slug has changed its id. */
  updatePool(pool: PoolConfig, previousId = pool.id): Promise<void> {
    return this.#changes.run(async () => {
      this.#requireFreeSlug(pool, previousId)
      await this.#save(pool, previousId)
      // Otherwise the account's record of the old pool would bring it back.
      if (previousId !== pool.id) await this.#markForgotten(previousId)
      const previousUrl = this.getPool(previousId)?.serverUrl
      this.#applyUpdate(pool, previousId)
      if (pool.type !== 'vault' && previousUrl !== pool.serverUrl)
        await this.#moveMailboxes(previousUrl, pool.serverUrl)
    })
  }

  removePool(poolId: string): Promise<void> {
    return this.#changes.run(async () => {
      await this.#markForgotten(poolId)
      await this.state.db.deletePool(poolId)
      const serverUrl = this.getPool(poolId)?.serverUrl
      this.#applyRemoval(poolId)
      const left = this.getUserPools().flatMap((pool) => pool.serverUrl || [])
      if (left[0] && !left.includes(serverUrl ?? '')) await this.#moveMailboxes(serverUrl, left[0])
    })
  }

  /** Follows a mailbox that another device of the account has moved at the given time (µs). */
  followMailbox(poolId: string, serverUrl: string, movedAt: number): Promise<void> {
    return this.#changes.run(async () => {
      const pool = this.getPool(poolId)
      if (pool && movedAt > (pool.movedAt ?? 0)) await this.#moveMailbox(pool, serverUrl, movedAt)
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

  /**
   * Of mailbox pools only the address is taken, because each tab registers its own with the unlocked
   * key.
   */
  async #applyStoredPools(): Promise<void> {
    await this.#initialization
    if (!this.isInitialized || this.state.halted) return
    const all = await this.state.db.getAllPools()
    for (const { id, serverUrl, formerUrls = [], movedAt = 0 } of all) {
      const known = this.getPool(id)
      if (known && movedAt > (known.movedAt ?? 0))
        this.#applyAddress(known, { serverUrl, formerUrls, movedAt })
    }
    const stored = all.filter(({ type }) => type !== 'vault')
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

    if (previousId !== pool.id) this.sender.moveEnvelopes(previousId, pool.id)
    // The change is already stored, so the caller need not wait for the relay.
    if (previousId === pool.id && movesAway) void this.moves.move(pool)
    else if (!connectionForPool(this.state, pool.id)) void this.moves.connect(pool)
    this.#emitChange(previous ? 'updated' : 'added', pool)
  }

  #applyRemoval(poolId: string): void {
    const pool = this.getPool(poolId)
    this.#unregister(poolId)
    this.#forgetRefusals()
    this.#emitChange('removed', pool)
  }

  /**
   * A mailbox uses the relay of another pool, and follows it. Otherwise the account's devices and
   * those who knock would keep meeting at the old relay.
   */
  async #moveMailboxes(from: string | undefined, serverUrl: string): Promise<void> {
    if (!from || from === serverUrl) return
    for (const pool of this.getPools())
      if (pool.type === 'vault' && pool.serverUrl === from) await this.#moveMailbox(pool, serverUrl)
  }

  async #moveMailbox(mailbox: PoolConfig, serverUrl: string, at?: number): Promise<void> {
    const isReached = [...this.state.connections.values()].some(
      ({ url, status }) => url === mailbox.serverUrl && status === 'connected',
    )
    const address = movedAddress(mailbox, serverUrl, { isReached, ...(at && { at }) })
    this.#applyAddress(mailbox, address)
    // Nothing else, so that the sealed key of the row is left untouched.
    await this.state.db.pools.update(mailbox.id, address)
  }

  #applyAddress(mailbox: PoolConfig, address: MailboxAddress): void {
    const moved = { ...mailbox, ...address }
    this.registerPool(moved)
    void this.moves.connect(moved)
    this.#emitChange('moved', moved)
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
    return onlyPool(this.state, 'slug', slug)
  }

  getPoolForChat(chatId: string): PoolConfig | undefined {
    const poolId = poolIdForChat(this.state, chatId)
    return poolId === undefined ? undefined : this.getPool(poolId)
  }

  async #save(pool: PoolConfig, previousId = pool.id): Promise<void> {
    await this.state.db.rekeyPool(previousId, pool)
    await this.state.db.forgottenPools.delete(pool.id)
  }

  #unregister(poolId: string): void {
    this.moves.leave(poolId)
    this.state.poolConfigs.delete(poolId)
    this.state.poolServers.forget(poolId)
    this.state.routes.clear()
    markNotReady(this.state, poolId)
  }

  /** A changed list of pools may let a relay accept what it refused. */
  #forgetRefusals(): void {
    for (const { refusals } of this.state.connections.values()) refusals.clear()
  }

  #requireFreeSlug({ id, slug }: PoolConfig, previousId = id): void {
    const holder = this.getPools().find(
      (pool) => pool.slug === slug && pool.id !== id && pool.id !== previousId,
    )
    if (holder) throw new PoolSlugTakenError(slug, holder.name)
  }

  #emitChange(change: string, pool?: PoolConfig): void {
    console.log(`[PoolRouter] Pool ${pool?.slug ?? ''} ${change}`)
    this.state.listeners.poolsChanged.emit()
  }
}

const EDITABLE_FIELDS = ['id', 'name', 'serverUrl', 'icon', 'color'] as const

const isEdited = (known: PoolConfig, stored: PoolConfig): boolean =>
  EDITABLE_FIELDS.some((field) => known[field] !== stored[field])
