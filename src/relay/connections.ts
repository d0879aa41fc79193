import { logError } from '@/base/errors'
import { isVaultChatId } from '@/protocol/crypto/vault-keys'
import { connectionForPool } from './connection-helpers'
import {
  ObservableSet,
  PoolsRefusedError,
  type ConnectionStatus,
  type RelayConnection,
  type RouterState,
} from './router-state'

/** What `RelayConnections` needs from the router's other components. */
export interface RelayConnectionsDeps {
  getPoolIdForChat(chatId: string): string | undefined
  /**
   * Runs one authentication round. Rejects if the relay accepts none of the pools or does not
   * reply.
   */
  authenticate(connection: RelayConnection, poolIds: string[]): Promise<unknown>
  /** Aborts the current authentication round and clears the connection's refused subscriptions. */
  forgetAuth(connection: RelayConnection): void
  receive(connection: RelayConnection, text: string): void
  startPing(connection: RelayConnection): void
  stopPing(connection: RelayConnection): void
  /** Called once the connection is open, to restore subscriptions and send queued envelopes. */
  resume(connection: RelayConnection): void
  /** Clears the connection's subscriptions after its socket has closed. */
  clearSubscriptions(connection: RelayConnection): void
  /** Unsubscribes from the pool's chats on this connection. */
  leavePool(connection: RelayConnection, poolId: string): void
  /** Called when a pool loses a connection. Moves it to another one, or marks it as not ready. */
  reroute(poolId: string): void
  /** Puts the connection's in-flight envelopes back in their pools' queues. */
  requeue(connection: RelayConnection): void
  abandonMoves(url: string): void
  releasePeersWaiters(connection: RelayConnection): void
  clearBacklog(connection: RelayConnection): void
  tryPeerFailover(connection: RelayConnection): Promise<boolean>
  connectAll(): Promise<void>
  stopPeerDiscovery(): void
}

export interface PoolRouterDiagnostics {
  connections: {
    serverId: string
    url: string
    status: ConnectionStatus
    poolIds: string[]
    /** Number of subscribed chats. */
    subscriptions: number
  }[]
  pools: {
    id: string
    slug: string
    name: string
    serverUrl: string
    servers: string[]
    isReady: boolean
  }[]
  peerDiscoveryActive: boolean
  cachedPeerCount: number
  rejectedSubscriptions: { chatId: string; poolId: string; reason: string }[]
}

/** Number of failed reconnects after which a peer relay is tried instead. */
export const FAILOVER_THRESHOLD = 3

/** Keeps one WebSocket per relay URL and reconnects it whenever it is lost. */
export class RelayConnections {
  #made = 0
  /** For each connection, a callback that rejects its pending socket opening. */
  readonly #openings = new WeakMap<RelayConnection, (error: Error) => void>()

  constructor(
    private readonly state: RouterState,
    private readonly deps: RelayConnectionsDeps,
  ) {}

  /**
   * Connects to `url` if necessary, and resolves once authentication of the pools has finished
   * there.
   */
  async connectToServer(url: string, poolIds: string[]): Promise<void> {
    const known = this.#connectionTo(url)
    if (!known) return this.#create(url, poolIds)
    if (known.status !== 'connected') {
      for (const poolId of poolIds)
        if (!known.poolIds.includes(poolId)) known.pendingPoolAuth.add(poolId)
      await this.#startAttempt(known)
    }
    const connection = this.#connectionTo(url)
    if (connection?.status !== 'connected') return
    const unserved = poolIds.filter((poolId) => !connection.poolIds.includes(poolId))
    if (unserved.length) await this.#offer(connection, unserved)
  }

  /**
   * Authenticates more pools on an open connection. If it drops meanwhile, they are retried on
   * reconnect.
   */
  async #offer(connection: RelayConnection, poolIds: string[]): Promise<void> {
    const { pendingPoolAuth } = connection
    for (const poolId of poolIds) pendingPoolAuth.add(poolId)
    try {
      await this.deps.authenticate(connection, poolIds)
    } catch (error) {
      if (connection.status === 'connected')
        for (const poolId of poolIds) pendingPoolAuth.delete(poolId)
      throw error
    } finally {
      this.state.listeners.connectionStatus.emit()
    }
  }

  getConnectionForChat(chatId: string): RelayConnection | undefined {
    const poolId = this.deps.getPoolIdForChat(chatId)
    if (poolId) return connectionForPool(this.state, poolId)
    if (!isVaultChatId(chatId)) return undefined
    // Any relay accepts a knock for any mailbox.
    return this.#all().find(({ status }) => status === 'connected')
  }

  /** Skips the backoff delay of every connection that is waiting to reconnect. */
  networkMayBeBack(): void {
    const connections = this.#all()
    if (!connections.length) {
      if (this.state.poolConfigs.size) this.deps.connectAll().catch(logFailedReturn)
      return
    }
    for (const connection of connections) {
      if (connection.status === 'connected' || connection.attempt) continue
      if (!connection.reconnectTimer) continue
      console.log('[PoolRouter] Network may be back, reconnecting:', connection.url)
      this.#startAttempt(connection).catch(logFailedReturn)
    }
  }

  disconnectAll(): void {
    this.deps.stopPeerDiscovery()
    for (const connection of this.#all()) this.remove(connection)
  }

  halt(): void {
    this.state.halted = true
    this.disconnectAll()
  }

  /** Closes an unresponsive socket and schedules a reconnect. */
  dropLostSocket(connection: RelayConnection): void {
    const { status } = connection
    this.#discardSocket(connection)
    this.#handleLoss(connection, status === 'connected' || status === 'authenticating')
  }

  /** Closes a connection permanently. */
  remove(connection: RelayConnection): void {
    if (!this.state.connections.delete(connection.serverId)) return
    clearTimeout(connection.reconnectTimer)
    connection.reconnectTimer = undefined
    this.#discardSocket(connection)
    this.#handleLoss(connection, true)
    for (const poolId of connection.poolIds)
      this.state.poolServers.remove(poolId, connection.serverId)
    this.deps.clearBacklog(connection)
  }

  /** Removes a pool from a connection, and closes the connection if it has no pools left. */
  releasePool(connection: RelayConnection, poolId: string): void {
    const { serverId, poolIds, refusedPoolIds, pendingPoolAuth } = connection
    const { poolServers } = this.state
    if (![...poolIds, ...refusedPoolIds, ...pendingPoolAuth].includes(poolId)) return
    this.deps.leavePool(connection, poolId)
    connection.poolIds = poolIds.filter((id) => id !== poolId)
    connection.refusedPoolIds = refusedPoolIds.filter((id) => id !== poolId)
    pendingPoolAuth.delete(poolId)
    poolServers.remove(poolId, serverId)
    this.deps.reroute(poolId)
    this.state.listeners.connectionStatus.emit()
    if (connection.poolIds.length || pendingPoolAuth.size) return
    console.log('[PoolRouter] Closing orphaned connection', serverId, connection.url)
    this.remove(connection)
  }

  diagnose(): Pick<PoolRouterDiagnostics, 'connections' | 'pools'> {
    const { poolConfigs, poolServers, poolReadySet } = this.state
    return {
      connections: this.#all().map(({ serverId, url, status, poolIds, subscriptions }) => ({
        serverId,
        url,
        status,
        poolIds: [...poolIds],
        subscriptions: subscriptions.size,
      })),
      pools: [...poolConfigs.values()].map(({ id, slug, name, serverUrl }) => ({
        id,
        slug,
        name,
        serverUrl,
        servers: [...poolServers.of(id)],
        isReady: poolReadySet.has(id),
      })),
    }
  }

  #all(): RelayConnection[] {
    return [...this.state.connections.values()]
  }

  #connectionTo(url: string): RelayConnection | undefined {
    return this.#all().find((connection) => connection.url === url)
  }

  async #create(url: string, poolIds: string[]): Promise<void> {
    if (this.state.halted || this.state.ports().node?.()) return
    const { subscriptionsChanged } = this.state.listeners
    const connection: RelayConnection = {
      serverId: `server-${Date.now()}-${++this.#made}`,
      url,
      ws: undefined,
      status: 'connecting',
      poolIds: [],
      refusedPoolIds: [],
      pendingPoolAuth: new Set(poolIds),
      subscriptions: new ObservableSet(() => subscriptionsChanged.emit()),
      subscribing: new ObservableSet(() => subscriptionsChanged.emit()),
      reconnectAttempts: 0,
      reconnectTimer: undefined,
      attempt: undefined,
      lastError: undefined,
      unackedInARow: 0,
      hasReceived: false,
    }
    this.state.connections.set(connection.serverId, connection)
    console.log('[PoolRouter] New connection', connection.serverId, url)
    await this.#startAttempt(connection)
  }

  /** Starts a connection attempt, or returns the one already in flight. */
  #startAttempt(connection: RelayConnection): Promise<void> {
    if (this.state.halted) return Promise.resolve()
    if (connection.attempt) return connection.attempt
    clearTimeout(connection.reconnectTimer)
    connection.reconnectTimer = undefined
    for (const poolId of connection.poolIds) {
      connection.pendingPoolAuth.add(poolId)
      this.state.poolServers.remove(poolId, connection.serverId)
    }
    connection.poolIds = []
    connection.status = 'connecting'
    this.#discardSocket(connection)

    const attempt = this.#open(connection)
      .catch((error: unknown) => {
        if (this.#isCurrent(connection)) connection.status = 'failed'
        connection.lastError = (error instanceof Error && error.message) || 'Connection failed'
        throw error
      })
      .finally(() => {
        if (connection.attempt === attempt) connection.attempt = undefined
        this.state.listeners.connectionStatus.emit()
      })
    connection.attempt = attempt
    // Automatic retries keep showing the last failure, or a dead relay's status would flicker.
    if (!connection.reconnectAttempts) this.state.listeners.connectionStatus.emit()
    return attempt
  }

  async #open(connection: RelayConnection): Promise<void> {
    const socket = await this.#openSocket(connection)
    connection.status = 'authenticating'
    try {
      await this.#provePools(connection)
    } catch (error) {
      console.error('[PoolRouter] Pool auth failed:', error)
      const isRefusal = error instanceof PoolsRefusedError
      if (!isRefusal && connection.ws === socket) this.dropLostSocket(connection)
      throw error
    }
    if (connection.ws !== socket) throw new Error('Connection lost')

    connection.status = 'connected'
    connection.reconnectAttempts = 0
    connection.lastError = undefined
    this.deps.startPing(connection)
    this.deps.resume(connection)
    this.state.listeners.connection.emit(connection.serverId, true)

    // Pools that were added meanwhile must not hold up those that are already accepted.
    while (connection.ws === socket && connection.pendingPoolAuth.size)
      await this.#offer(connection, [...connection.pendingPoolAuth]).catch(
        logError('[PoolRouter] Pool added during the opening not authenticated:'),
      )
  }

  /** Authenticates pending pools, including any added meanwhile, until one is accepted. */
  async #provePools(connection: RelayConnection): Promise<void> {
    const { pendingPoolAuth } = connection
    while (pendingPoolAuth.size && !connection.poolIds.length) {
      try {
        await this.deps.authenticate(connection, [...pendingPoolAuth])
      } catch (error) {
        const isLast = !pendingPoolAuth.size && !connection.poolIds.length
        if (isLast || !(error instanceof PoolsRefusedError)) throw error
      }
    }
  }

  #openSocket(connection: RelayConnection): Promise<WebSocket> {
    return new Promise((resolve, reject) => {
      const socket = new WebSocket(connection.url)
      connection.ws = socket
      const fail = (error: Error): void => {
        clearTimeout(limit)
        reject(error)
      }
      const limit = setTimeout(() => {
        reject(new Error('Connection timeout'))
        this.dropLostSocket(connection)
      }, this.state.config.connectionTimeout)
      this.#openings.set(connection, fail)

      socket.onopen = () => {
        clearTimeout(limit)
        resolve(socket)
      }
      socket.onerror = () => fail(new Error('WebSocket error'))
      socket.onmessage = ({ data }) => {
        connection.hasReceived = true
        this.deps.receive(connection, String(data))
      }
      socket.onclose = ({ code, reason, wasClean }) => {
        console.log('[PoolRouter] Closed:', connection.url, { code, reason, wasClean })
        const { status } = connection
        this.#discardSocket(connection)
        this.#handleLoss(connection, status === 'connected')
      }
    })
  }

  /** Detaches all handlers and closes the socket, so that its late events are ignored. */
  #discardSocket(connection: RelayConnection): void {
    const socket = connection.ws
    connection.ws = undefined
    this.#openings.get(connection)?.(new Error('Connection closed'))
    this.#openings.delete(connection)
    if (!socket) return
    socket.onopen = socket.onmessage = socket.onclose = null
    // Closing a socket that never opened fires an error event.
    socket.onerror = () => {}
    socket.close()
  }

  #handleLoss(connection: RelayConnection, wasOpen: boolean): void {
    connection.status = wasOpen ? 'disconnected' : 'failed'
    this.deps.stopPing(connection)
    this.deps.forgetAuth(connection)
    this.deps.clearSubscriptions(connection)
    this.deps.releasePeersWaiters(connection)
    this.deps.requeue(connection)
    for (const poolId of connection.poolIds) this.deps.reroute(poolId)
    this.state.listeners.connection.emit(connection.serverId, false)
    const successor = this.#connectionTo(connection.url)
    if (!successor || successor === connection) this.deps.abandonMoves(connection.url)
    this.#scheduleReconnect(connection)
  }

  #scheduleReconnect(connection: RelayConnection): void {
    if (!this.#isCurrent(connection) || connection.status === 'connected') return
    clearTimeout(connection.reconnectTimer)
    const { reconnectDelay, maxReconnectDelay } = this.state.config
    const delay = Math.min(reconnectDelay * 2 ** connection.reconnectAttempts++, maxReconnectDelay)
    connection.reconnectTimer = setTimeout(() => void this.#reconnect(connection), delay)
  }

  async #reconnect(connection: RelayConnection): Promise<void> {
    connection.reconnectTimer = undefined
    try {
      await this.#startAttempt(connection)
      console.log('[PoolRouter] Reconnected:', connection.url)
    } catch (error) {
      const attempts = connection.reconnectAttempts
      console.warn('[PoolRouter] Reconnection failed:', connection.url, attempts, error)
      if (attempts >= FAILOVER_THRESHOLD && (await this.deps.tryPeerFailover(connection))) return
      this.#scheduleReconnect(connection)
    }
  }

  #isCurrent(connection: RelayConnection): boolean {
    return this.state.connections.get(connection.serverId) === connection
  }
}

const logFailedReturn = (error: unknown): void =>
  console.warn('[PoolRouter] Connect after network return failed:', error)
