import { connectionForPool, isOpen, sendFrame } from './carriers'
import type { RelayConnection, RouterState } from './state'

/** What subscriptions ask of their siblings. */
export interface SubscriptionCalls {
  getPoolIdForChat(chatId: string): string | undefined
  getConnectionForChat(chatId: string): RelayConnection | undefined
  /** Whether the relay refused the chat for good. */
  isRejected(connection: RelayConnection, chatId: string): boolean
  clearRefusal(connection: RelayConnection, chatId: string): void
  /** Sends what waits for the pool. */
  flush(poolId: string): void
  completeMove(poolId: string, connection: RelayConnection): void
  /** Closes a socket that no longer answers, and reconnects. */
  dropLostSocket(connection: RelayConnection): void
}

/** A pool's chats on their way to being subscribed on a connection. */
interface Round {
  /** Stored chats that are told to the pool-ready listeners once they are subscribed. */
  readonly chats: ReadonlySet<string>
  /** Chats whose answer is missing. */
  readonly awaiting: Set<string>
  timer?: ReturnType<typeof setTimeout>
}

/**
 * Which chats relays deliver, and which pools are ready: accepted, with their chats subscribed.
 * A ready pool stays so while any connection carries it.
 */
export class Subscriptions {
  /** By connection and pool. */
  readonly #rounds = new Map<RelayConnection, Map<string, Round>>()
  #reading: Promise<string[]> | undefined

  constructor(
    private readonly state: RouterState,
    private readonly calls: SubscriptionCalls,
  ) {}

  subscribe(chatId: string): void {
    this.state.desiredSubscriptions.add(chatId)
    const connection = this.calls.getConnectionForChat(chatId)
    if (!connection) return console.debug('[PoolRouter] Subscription remembered:', chatId)
    if (this.calls.isRejected(connection, chatId))
      return console.warn('[PoolRouter] Subscription stands refused:', chatId)
    this.subscribeChat(connection, chatId)
  }

  unsubscribe(chatId: string): void {
    this.state.desiredSubscriptions.delete(chatId)
    for (const connection of this.state.connections.values()) this.#leave(connection, chatId)
  }

  isSubscribed(chatId: string): boolean {
    return this.#all().some(({ subscriptions }) => subscriptions.has(chatId))
  }

  servingForChat(chatId: string): string[] {
    return this.#addressesWhere(chatId, ({ subscriptions }) => subscriptions.has(chatId))
  }

  pendingForChat(chatId: string): string[] {
    return this.#addressesWhere(chatId, ({ subscribing }) => subscribing.has(chatId))
  }

  readyPoolChats(): { poolId: string; chatIds: string[] }[] {
    return [...this.state.poolReadySet].map((poolId) => {
      const serving = this.#all().filter(({ poolIds }) => poolIds.includes(poolId))
      const chats = new Set(serving.flatMap(({ subscriptions }) => [...subscriptions]))
      return { poolId, chatIds: this.#ofPool(poolId, chats) }
    })
  }

  /** A pool was accepted on a connection: subscribes its chats there, then declares it ready. */
  async subscribePool(connection: RelayConnection, poolId: string): Promise<void> {
    const stored = await this.#storedChats(connection, poolId)
    if (!stored) return
    const wanted = this.#wantedChats(poolId, stored)
    if (this.state.poolReadySet.has(poolId) && this.#carries(connection, poolId)) {
      for (const chatId of wanted) this.subscribeChat(connection, chatId)
      return
    }
    if (wanted.size) console.log('[PoolRouter] Subscribing', wanted.size, 'chat(s) of', poolId)
    this.#startRound(connection, poolId, wanted, stored)
  }

  subscribeChat(connection: RelayConnection, chatId: string): void {
    if (!this.#lacks(connection, chatId)) return
    sendFrame(connection, 'subscribe', { chatId })
    connection.subscribing.add(chatId)
  }

  takeSubscribed(connection: RelayConnection, chatId: string): void {
    connection.subscriptions.add(chatId)
    this.calls.clearRefusal(connection, chatId)
    this.#answered(connection, chatId)
  }

  /** The relay no longer delivers the chat, or refused to. */
  takeUnsubscribed(connection: RelayConnection, chatId: string): void {
    connection.subscriptions.delete(chatId)
    this.#answered(connection, chatId)
  }

  /** A connection is open: the wanted chats of its pools are subscribed, and their queues leave. */
  resume(connection: RelayConnection): void {
    this.restore(connection)
    for (const poolId of connection.poolIds) this.calls.flush(poolId)
  }

  /** Subscribes the wanted chats that now route to this connection. */
  restore(connection: RelayConnection): void {
    for (const chatId of this.state.desiredSubscriptions)
      if (this.calls.getConnectionForChat(chatId) === connection)
        this.subscribeChat(connection, chatId)
  }

  /** A pool lost a connection: another one takes over, or it stops being ready. */
  reroute(poolId: string): void {
    if (!this.state.poolReadySet.has(poolId)) return
    const carrier = connectionForPool(this.state, poolId)
    if (carrier) {
      this.calls.flush(poolId)
      void this.#takeOver(carrier, poolId)
      return
    }
    this.endReadiness(poolId)
    // One that is still being opened may have subscribed the pool's chats, and would not do it again.
    const next = this.#all().find(
      ({ status, poolIds }) => status === 'authenticating' && poolIds.includes(poolId),
    )
    if (next) void this.subscribePool(next, poolId)
  }

  /** Unsubscribes the pool's chats on a connection that serves it no longer. */
  leavePool(connection: RelayConnection, poolId: string): void {
    const { subscriptions, subscribing } = connection
    this.#endRound(connection, poolId)
    const chats = this.#ofPool(poolId, [...subscriptions, ...subscribing])
    for (const chatId of chats) this.#leave(connection, chatId)
  }

  /** The socket is gone, and its subscriptions with it. */
  lose(connection: RelayConnection): void {
    for (const poolId of this.#rounds.get(connection)?.keys() ?? [])
      this.#endRound(connection, poolId)
    this.#rounds.delete(connection)
    connection.subscriptions.clear()
    connection.subscribing.clear()
  }

  endReadiness(poolId: string): void {
    this.state.poolReadySet.delete(poolId)
  }

  /** Chats that only the lost connection delivered are told as ready anew: something may be missing. */
  async #takeOver(connection: RelayConnection, poolId: string): Promise<void> {
    const stored = await this.#storedChats(connection, poolId)
    if (!stored || !this.#carries(connection, poolId)) return
    const missing = [...this.#wantedChats(poolId, stored)].filter((chatId) =>
      this.#lacks(connection, chatId),
    )
    if (!missing.length) return
    const chats = missing.filter((chatId) => stored.has(chatId))
    this.#startRound(connection, poolId, missing, chats)
  }

  #startRound(
    connection: RelayConnection,
    poolId: string,
    wanted: Iterable<string>,
    chats: Iterable<string>,
  ): void {
    // This one also ends what an unfinished round began.
    const earlier = this.#endRound(connection, poolId)
    const round: Round = {
      chats: new Set([...(earlier?.chats ?? []), ...chats]),
      awaiting: new Set(earlier?.awaiting),
    }
    const rounds = this.#rounds.get(connection) ?? new Map<string, Round>()
    this.#rounds.set(connection, rounds.set(poolId, round))
    for (const chatId of wanted) {
      // No answer would come for a chat that is refused for good.
      if (connection.subscriptions.has(chatId) || this.calls.isRejected(connection, chatId))
        continue
      round.awaiting.add(chatId)
      this.subscribeChat(connection, chatId)
    }
    this.#settle(connection, poolId, round)
  }

  /** Declares the pool ready when no answer is missing; else allows the relay some more silence. */
  #settle(connection: RelayConnection, poolId: string, round: Round): void {
    clearTimeout(round.timer)
    if (round.awaiting.size) {
      const limit = this.state.config.subscribeTimeout
      round.timer = setTimeout(() => {
        console.warn('[PoolRouter] Unanswered subscriptions:', round.awaiting.size, connection.url)
        this.calls.dropLostSocket(connection)
      }, limit)
      return
    }
    this.#endRound(connection, poolId)
    const chats = [...round.chats].filter((chatId) => connection.subscriptions.has(chatId))
    console.log('[PoolRouter] Pool ready:', poolId, 'with', chats.length, 'chat(s)')
    this.calls.completeMove(poolId, connection)
    this.state.poolReadySet.add(poolId)
    this.calls.flush(poolId)
    this.state.listeners.poolReady.emit(poolId, chats)
  }

  #endRound(connection: RelayConnection, poolId: string): Round | undefined {
    const rounds = this.#rounds.get(connection)
    const round = rounds?.get(poolId)
    clearTimeout(round?.timer)
    rounds?.delete(poolId)
    return round
  }

  #answered(connection: RelayConnection, chatId: string): void {
    connection.subscribing.delete(chatId)
    for (const [poolId, round] of this.#rounds.get(connection) ?? [])
      if (round.awaiting.delete(chatId)) this.#settle(connection, poolId, round)
  }

  #leave(connection: RelayConnection, chatId: string): void {
    const { subscriptions, subscribing } = connection
    this.calls.clearRefusal(connection, chatId)
    if (!subscriptions.has(chatId) && !subscribing.has(chatId)) return
    sendFrame(connection, 'unsubscribe', { chatId })
    subscriptions.delete(chatId)
    this.#answered(connection, chatId)
  }

  /** The pool's chats in the database; nothing when the connection lost the pool meanwhile. */
  async #storedChats(
    connection: RelayConnection,
    poolId: string,
  ): Promise<ReadonlySet<string> | undefined> {
    const pool = this.state.poolConfigs.get(poolId)
    if (!pool) {
      console.warn('[PoolRouter] No pool to subscribe:', poolId)
      return undefined
    }
    const chats = await this.#readChats()
    const isCurrent = this.state.connections.get(connection.serverId) === connection
    if (!isCurrent || !isOpen(connection) || !connection.poolIds.includes(poolId)) return undefined
    return new Set(chats.filter((chatId) => chatId.startsWith(`${pool.slug}:`)))
  }

  /** Pools that are accepted together share one read. */
  #readChats(): Promise<string[]> {
    this.#reading ??= this.state.db
      .getRelayChats()
      .then((chats) => chats.map(({ id }) => id))
      .catch((error: unknown) => {
        console.error('[PoolRouter] Chats could not be read:', error)
        return []
      })
      .finally(() => (this.#reading = undefined))
    return this.#reading
  }

  #wantedChats(poolId: string, stored: ReadonlySet<string>): Set<string> {
    return new Set([...stored, ...this.#ofPool(poolId, this.state.desiredSubscriptions)])
  }

  /** Whether the chat could be delivered there, but was not even asked for. */
  #lacks(connection: RelayConnection, chatId: string): boolean {
    const { subscriptions, subscribing } = connection
    const isHeld = subscriptions.has(chatId) || subscribing.has(chatId)
    return !isHeld && !this.calls.isRejected(connection, chatId)
  }

  #ofPool(poolId: string, chats: Iterable<string>): string[] {
    return [...chats].filter((chatId) => this.calls.getPoolIdForChat(chatId) === poolId)
  }

  #carries(connection: RelayConnection, poolId: string): boolean {
    return connectionForPool(this.state, poolId) === connection
  }

  #addressesWhere(chatId: string, holds: (connection: RelayConnection) => boolean): string[] {
    if (!this.calls.getPoolIdForChat(chatId)) return []
    return this.#all()
      .filter(holds)
      .map(({ url }) => url)
  }

  #all(): RelayConnection[] {
    return [...this.state.connections.values()]
  }
}
