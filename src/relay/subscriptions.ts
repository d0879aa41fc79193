import { isOpen, sendFrame } from './connection-helpers'
import type { RelayConnections } from './connections'
import { markNotReady, markReady } from './pool-life'
import { connectionForPool, connectionsForChat, poolIdForChat } from './routing'
import type { RelayConnection, RouterState } from './router-state'
import type { EnvelopeSender } from './sending'

/** A batch of subscribe requests for one pool's chats on one connection. */
interface Round {
  /** The stored chats to report to the pool-ready listeners once they are subscribed. */
  readonly chats: ReadonlySet<string>
  /** Chats that the relay has not replied for yet. */
  readonly awaiting: Set<string>
  timer?: ReturnType<typeof setTimeout>
}

/**
 * Manages chat subscriptions and pool readiness. A pool is ready once a relay has accepted it and
 * its chats are subscribed, and stays ready while any connection serves it.
 */
export class Subscriptions {
  /** Rounds in progress, by connection and pool id. */
  readonly #rounds = new Map<RelayConnection, Map<string, Round>>()
  #reading: Promise<string[]> | undefined

  constructor(
    private readonly state: RouterState,
    private readonly connections: Pick<RelayConnections, 'dropLostSocket'>,
    private readonly sender: Pick<EnvelopeSender, 'flush'>,
  ) {
    const { frames, listeners } = state
    frames.on('subscribed', (connection, { chatId }) => this.handleSubscribed(connection, chatId))
    frames.on('unsubscribed', (connection, { chatId }) =>
      this.handleUnsubscribed(connection, chatId),
    )
    listeners.poolAuthorised.add(
      (connection, poolId) => void this.subscribePool(connection, poolId),
    )
    listeners.poolLost.add((poolId) => this.#reroute(poolId))
    listeners.opened.add((connection) => {
      this.restore(connection)
      for (const poolId of connection.poolIds) this.sender.flush(poolId)
    })
    listeners.lost.add((connection) => {
      this.#clear(connection)
      for (const poolId of connection.poolIds) this.#reroute(poolId)
    })
  }

  subscribe(chatId: string): void {
    this.state.desiredSubscriptions.add(chatId)
    const connections = connectionsForChat(this.state, chatId)
    if (!connections.length) console.debug('[PoolRouter] Subscription remembered:', chatId)
    for (const connection of connections) {
      if (isRejected(connection, chatId))
        console.warn('[PoolRouter] Subscription stands refused:', chatId)
      else this.subscribeChat(connection, chatId)
    }
  }

  /** Ends the subscription to a chat whose data is erased here. After a return, it may all be sent again. */
  unsubscribe(chatId: string): void {
    this.state.desiredSubscriptions.delete(chatId)
    this.state.recentEnvelopes.forgetChat(chatId)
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

  /**
   * Called when a relay accepts a pool. Subscribes to its chats there, then marks the pool ready.
   */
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

  handleSubscribed(connection: RelayConnection, chatId: string): void {
    connection.subscriptions.add(chatId)
    connection.refusals.delete(chatId)
    this.#answered(connection, chatId)
  }

  /** Called when the relay has ended or refused the chat's subscription. */
  handleUnsubscribed(connection: RelayConnection, chatId: string): void {
    connection.subscriptions.delete(chatId)
    this.#answered(connection, chatId)
  }

  /** Subscribes to the desired chats that now route to this connection. */
  restore(connection: RelayConnection): void {
    for (const chatId of this.state.desiredSubscriptions)
      if (connectionsForChat(this.state, chatId).includes(connection))
        this.subscribeChat(connection, chatId)
  }

  /** Called when a pool loses a connection. Moves it to another one, or marks it as not ready. */
  #reroute(poolId: string): void {
    if (!this.state.poolReadySet.has(poolId)) return
    const carrier = connectionForPool(this.state, poolId)
    if (carrier) {
      this.sender.flush(poolId)
      void this.#takeOver(carrier, poolId)
      return
    }
    markNotReady(this.state, poolId)
    // A connection that is still authenticating may have finished its round for this pool already,
    // and would not mark it ready again by itself.
    const next = this.#all().find(
      ({ status, poolIds }) => status === 'authenticating' && poolIds.includes(poolId),
    )
    if (next) void this.subscribePool(next, poolId)
  }

  /** Unsubscribes from the pool's chats on a connection that no longer serves it. */
  leavePool(connection: RelayConnection, poolId: string): void {
    const { subscriptions, subscribing } = connection
    this.#endRound(connection, poolId)
    const chats = this.#ofPool(poolId, [...subscriptions, ...subscribing])
    for (const chatId of chats) this.#leave(connection, chatId)
  }

  /** Clears the connection's subscriptions and rounds after its socket has closed. */
  #clear(connection: RelayConnection): void {
    for (const poolId of this.#rounds.get(connection)?.keys() ?? [])
      this.#endRound(connection, poolId)
    this.#rounds.delete(connection)
    connection.subscriptions.clear()
    connection.subscribing.clear()
    // A relay may accept on a new socket what it refused on this one.
    connection.refusals.clear()
  }

  /**
   * Subscribes to the chats that only the lost connection delivered, and reports them as ready
   * again because they may have missed messages.
   */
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
    // Merge any unfinished round into the new one.
    const earlier = this.#endRound(connection, poolId)
    const round: Round = {
      chats: new Set([...(earlier?.chats ?? []), ...chats]),
      awaiting: new Set(earlier?.awaiting),
    }
    const rounds = this.#rounds.get(connection) ?? new Map<string, Round>()
    this.#rounds.set(connection, rounds.set(poolId, round))
    for (const chatId of wanted) {
      // The relay would never reply for a chat that it has permanently refused.
      if (connection.subscriptions.has(chatId) || isRejected(connection, chatId)) continue
      round.awaiting.add(chatId)
      this.subscribeChat(connection, chatId)
    }
    this.#settle(connection, poolId, round)
  }

  /** Marks the pool ready if every chat has a reply; otherwise restarts the subscribe timeout. */
  #settle(connection: RelayConnection, poolId: string, round: Round): void {
    clearTimeout(round.timer)
    if (round.awaiting.size) {
      const limit = this.state.config.subscribeTimeout
      round.timer = setTimeout(() => {
        console.warn('[PoolRouter] Unanswered subscriptions:', round.awaiting.size, connection.url)
        this.connections.dropLostSocket(connection)
      }, limit)
      return
    }
    this.#endRound(connection, poolId)
    const chats = [...round.chats].filter((chatId) => connection.subscriptions.has(chatId))
    console.log('[PoolRouter] Pool ready:', poolId, 'with', chats.length, 'chat(s)')
    this.state.listeners.poolSubscribed.emit(connection, poolId)
    markReady(this.state, poolId)
    this.sender.flush(poolId)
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
    connection.refusals.delete(chatId)
    if (!subscriptions.has(chatId) && !subscribing.has(chatId)) return
    sendFrame(connection, 'unsubscribe', { chatId })
    subscriptions.delete(chatId)
    this.#answered(connection, chatId)
  }

  /**
   * Returns the ids of the pool's stored chats, or undefined if the connection stopped serving the
   * pool during the read.
   */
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

  /** Reads all chat ids. Pools that are accepted together share one database read. */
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

  /** Whether the chat is neither subscribed, requested nor refused on this connection. */
  #lacks(connection: RelayConnection, chatId: string): boolean {
    const { subscriptions, subscribing } = connection
    const isHeld = subscriptions.has(chatId) || subscribing.has(chatId)
    return !isHeld && !isRejected(connection, chatId)
  }

  #ofPool(poolId: string, chats: Iterable<string>): string[] {
    return [...chats].filter((chatId) => poolIdForChat(this.state, chatId) === poolId)
  }

  #carries(connection: RelayConnection, poolId: string): boolean {
    return connectionForPool(this.state, poolId) === connection
  }

  #addressesWhere(chatId: string, holds: (connection: RelayConnection) => boolean): string[] {
    if (!poolIdForChat(this.state, chatId)) return []
    return this.#all()
      .filter(holds)
      .map(({ url }) => url)
  }

  #all(): RelayConnection[] {
    return [...this.state.connections.values()]
  }
}

/** Whether the relay has permanently refused the chat on this connection. */
const isRejected = ({ refusals }: RelayConnection, chatId: string): boolean =>
  refusals.get(chatId)?.phase === 'rejected'
