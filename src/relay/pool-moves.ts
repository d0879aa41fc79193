import type { PoolConfig } from '@/storage/schema'
import type { RelayConnections } from './connections'
import { markNotReady } from './pool-life'
import type { RelayConnection, RouterState } from './router-state'
import type { Subscriptions } from './subscriptions'

/** Takes pools to the relay that their record names, and away from the others. */
export class PoolMoves {
  /** Pending relay changes by pool id. The old relay stays in use until the new one works. */
  readonly #moves = new Map<string, { toUrl: string }>()

  constructor(
    private readonly state: RouterState,
    private readonly connections: Pick<RelayConnections, 'connectToServer' | 'releasePool'>,
    private readonly subscriptions: Pick<Subscriptions, 'leavePool' | 'restore'>,
  ) {
    const { listeners } = state
    listeners.poolSubscribed.add((connection, poolId) => {
      if (this.#moves.get(poolId)?.toUrl === connection.url) this.#finish(poolId, connection)
    })
    listeners.lost.add((connection) => this.#abandonMovesTo(connection))
  }

  async connect({ id, slug, serverUrl }: PoolConfig): Promise<void> {
    if (!serverUrl) return
    try {
      await this.connections.connectToServer(serverUrl, [id])
    } catch (error) {
      console.warn(`[PoolRouter] Pool ${slug} not connected:`, error)
    }
  }

  /** Connects the pool to its new relay, and then releases it from the old one. */
  async move(pool: PoolConfig): Promise<void> {
    const move = { toUrl: pool.serverUrl }
    this.#moves.set(pool.id, move)
    // A relay that already serves the pool will not signal readiness again.
    const serving = this.#connectionAt(move.toUrl, pool.id)
    if (serving) return this.#finish(pool.id, serving)
    await this.connect(pool)
    if (this.#moves.get(pool.id) !== move) return
    if (!this.#connectionAt(move.toUrl, pool.id)) this.#finish(pool.id)
  }

  /** Releases the pool from all relays. Call it while the pool's chats can still be found. */
  leave(poolId: string): void {
    this.#moves.delete(poolId)
    this.#release(poolId)
  }

  #finish(poolId: string, arrived?: RelayConnection): void {
    const move = this.#moves.get(poolId)
    if (!move) return
    this.#moves.delete(poolId)
    this.#release(poolId, move.toUrl)
    if (arrived) {
      this.subscriptions.restore(arrived)
      console.log(`[PoolRouter] Pool ${poolId.slice(0, 16)} moved to ${move.toUrl}`)
      return
    }
    markNotReady(this.state, poolId)
    console.warn(`[PoolRouter] Old route dropped, though ${move.toUrl} is not yet reachable`)
  }

  /** Leaves pools without a relay if the one that they were moving to is lost. */
  #abandonMovesTo(lost: RelayConnection): void {
    const successor = this.#all().find(({ url }) => url === lost.url)
    if (successor && successor !== lost) return
    for (const [poolId, { toUrl }] of this.#moves) if (toUrl === lost.url) this.#finish(poolId)
  }

  /** Removes the pool from every connection except the one to `keptUrl`. */
  #release(poolId: string, keptUrl?: string): void {
    for (const connection of this.#all()) {
      if (connection.url === keptUrl) continue
      this.subscriptions.leavePool(connection, poolId)
      this.connections.releasePool(connection, poolId)
    }
  }

  #connectionAt(url: string, poolId: string): RelayConnection | undefined {
    return this.#all().find(
      (connection) =>
        connection.url === url &&
        connection.status === 'connected' &&
        connection.poolIds.includes(poolId),
    )
  }

  #all(): RelayConnection[] {
    return [...this.state.connections.values()]
  }
}
