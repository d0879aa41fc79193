import { logError } from '@/base/errors'
import type { PoolAuth } from './pool-auth'
import { offerAllAgain, offerPool, releasePool, unroutePools, withdrawOffer } from './pool-life'
import type { RelayReceiver } from './receiving'
import {
  ObservableSet,
  PoolsRefusedError,
  type ConnectionStatus,
  type RelayConnection,
  type RouterState,
} from './router-state'

export interface PoolRouterDiagnostics {
  /** Whether a local node talks to the relays in place of this page. */
  isInNode: boolean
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

/**
 * Each pause between two reconnects is longer than the last by this factor. That makes it about a
 * quarter of the outage so far, so a short outage is over soon after the relay is back.
 */
const PAUSE_GROWTH = 1.25
/** A socket that is still opening after this long has probably lost its network. */
const SLOW_OPENING_MS = 1000

/** A socket that is being opened. */
interface Opening {
  fail(error: Error): void
  /** Tries again with a new socket, if the present one takes long. */
  restartIfSlow(): void
}

/** Keeps one WebSocket per relay URL and reconnects it whenever it is lost. */
export class RelayConnections {
  #made = 0
  readonly #openings = new WeakMap<RelayConnection, Opening>()

  constructor(
    private readonly state: RouterState,
    private readonly auth: PoolAuth,
    private readonly receiver: RelayReceiver,
  ) {}

  /**
   * Connects to `url` if necessary, and resolves once authentication of the pools has finished
   * there.
   */
  async connectToServer(url: string, poolIds: string[]): Promise<void> {
    const known = this.#connectionTo(url)
    if (!known) return this.#create(url, poolIds)
    if (known.status !== 'connected') {
      for (const poolId of poolIds) offerPool(known, poolId)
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
    for (const poolId of poolIds) offerPool(connection, poolId)
    try {
      await this.auth.authenticatePools(connection.serverId, poolIds)
    } catch (error) {
      if (connection.status === 'connected')
        for (const poolId of poolIds) withdrawOffer(connection, poolId)
      throw error
    } finally {
      this.state.listeners.connectionStatus.emit()
    }
  }

  /**
   * Reconnects at once whatever is waiting to. If that fails, the pauses grow from the beginning.
   */
  retryNow(): void {
    for (const connection of this.#all()) {
      if (connection.status === 'connected') continue
      connection.reconnectAttempts = 0
      this.#openings.get(connection)?.restartIfSlow()
      if (connection.attempt || !connection.reconnectTimer) continue
      console.log('[PoolRouter] Network may be back, reconnecting:', connection.url)
      this.#startAttempt(connection).catch((error: unknown) =>
        console.warn('[PoolRouter] Connect after network return failed:', error),
      )
    }
  }

  removeAll(): void {
    for (const connection of this.#all()) this.remove(connection)
  }

  /** Closes an unresponsive socket and schedules a reconnect. */
  dropLostSocket(connection: RelayConnection): void {
    const { status } = connection
    this.#discardSocket(connection)
    this.#handleLoss(connection, status === 'connected' || status === 'authenticating')
  }

  /** Marks an open connection as possibly dead, or as heard again. */
  setSilent(connection: RelayConnection, isSilent: boolean): void {
    if (connection.isSilent === isSilent) return
    connection.isSilent = isSilent
    if (isSilent) this.state.listeners.silent.emit(connection)
    this.state.listeners.connectionStatus.emit()
  }

  /** Closes a connection permanently. */
  remove(connection: RelayConnection): void {
    if (!this.state.connections.delete(connection.serverId)) return
    clearTimeout(connection.reconnectTimer)
    connection.reconnectTimer = undefined
    this.#discardSocket(connection)
    this.#handleLoss(connection, true)
    unroutePools(this.state, connection)
    this.receiver.forget(connection)
  }

  /** Removes a pool from a connection, and closes the connection if it has no pools left. */
  releasePool(connection: RelayConnection, poolId: string): void {
    const { poolIds, refusedPoolIds, pendingPoolAuth } = connection
    if (![...poolIds, ...refusedPoolIds, ...pendingPoolAuth].includes(poolId)) return
    releasePool(this.state, connection, poolId)
    this.state.listeners.connectionStatus.emit()
    if (connection.poolIds.length || pendingPoolAuth.size) return
    console.log('[PoolRouter] Closing orphaned connection', connection.serverId, connection.url)
    this.remove(connection)
  }

  diagnose(): Pick<PoolRouterDiagnostics, 'isInNode' | 'connections' | 'pools'> {
    const { poolConfigs, poolServers, poolReadySet } = this.state
    return {
      isInNode: this.state.ports().node?.() ?? false,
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
      refusals: new Map(),
      reconnectAttempts: 0,
      reconnectTimer: undefined,
      attempt: undefined,
      lastError: undefined,
      unackedInARow: 0,
      hasReceived: false,
      isSilent: false,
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
    offerAllAgain(this.state, connection)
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
    this.state.listeners.opened.emit(connection)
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
        await this.auth.authenticatePools(connection.serverId, [...pendingPoolAuth])
      } catch (error) {
        const isLast = !pendingPoolAuth.size && !connection.poolIds.length
        if (isLast || !(error instanceof PoolsRefusedError)) throw error
      }
    }
  }

  #openSocket(connection: RelayConnection): Promise<WebSocket> {
    return new Promise((resolve, reject) => {
      let limit: ReturnType<typeof setTimeout>
      let start: number
      const fail = (error: Error): void => {
        clearTimeout(limit)
        reject(error)
      }
      const open = (): void => {
        const socket = this.#createSocket(connection)
        start = performance.now()
        limit = setTimeout(() => {
          reject(new Error('Connection timeout'))
          this.dropLostSocket(connection)
        }, this.state.config.connectionTimeout)
        socket.onopen = () => {
          clearTimeout(limit)
          this.#openings.delete(connection)
          resolve(socket)
        }
        socket.onerror = () => fail(new Error('WebSocket error'))
      }
      const restartIfSlow = (): void => {
        if (performance.now() - start < SLOW_OPENING_MS) return
        clearTimeout(limit)
        closeSilently(connection.ws)
        open()
      }
      open()
      this.#openings.set(connection, { fail, restartIfSlow })
    })
  }

  #createSocket(connection: RelayConnection): WebSocket {
    const socket = new WebSocket(connection.url)
    connection.ws = socket
    socket.onmessage = ({ data }) => {
      connection.hasReceived = true
      if (connection.isSilent) this.setSilent(connection, false)
      this.receiver.receive(connection, String(data))
    }
    socket.onclose = ({ code, reason, wasClean }) => {
      console.log('[PoolRouter] Closed:', connection.url, { code, reason, wasClean })
      const { status } = connection
      this.#discardSocket(connection)
      this.#handleLoss(connection, status === 'connected')
    }
    return socket
  }

  #discardSocket(connection: RelayConnection): void {
    const socket = connection.ws
    connection.ws = undefined
    this.#openings.get(connection)?.fail(new Error('Connection closed'))
    this.#openings.delete(connection)
    closeSilently(socket)
  }

  #handleLoss(connection: RelayConnection, wasOpen: boolean): void {
    connection.status = wasOpen ? 'disconnected' : 'failed'
    connection.isSilent = false
    this.auth.forget(connection)
    this.state.listeners.lost.emit(connection)
    this.state.listeners.connection.emit(connection.serverId, false)
    this.#scheduleReconnect(connection)
  }

  #scheduleReconnect(connection: RelayConnection): void {
    if (!this.#isCurrent(connection) || connection.status === 'connected') return
    // A failed attempt is usually also a closed socket, and must not count twice.
    if (connection.reconnectTimer) return
    const { reconnectDelay, maxReconnectDelay } = this.state.config
    const pause = reconnectDelay * PAUSE_GROWTH ** connection.reconnectAttempts++
    const delay = Math.min(pause, maxReconnectDelay)
    connection.reconnectTimer = setTimeout(() => void this.#reconnect(connection), delay)
  }

  async #reconnect(connection: RelayConnection): Promise<void> {
    connection.reconnectTimer = undefined
    try {
      await this.#startAttempt(connection)
      console.log('[PoolRouter] Reconnected:', connection.url)
    } catch (error) {
      const { url, reconnectAttempts } = connection
      console.warn('[PoolRouter] Reconnection failed:', url, reconnectAttempts, error)
      this.state.listeners.reconnectFailed.emit(connection)
      this.#scheduleReconnect(connection)
    }
  }

  #isCurrent(connection: RelayConnection): boolean {
    return this.state.connections.get(connection.serverId) === connection
  }
}

/** Detaches all handlers and closes the socket, so that its late events are ignored. */
function closeSilently(socket: WebSocket | undefined): void {
  if (!socket) return
  socket.onopen = socket.onmessage = socket.onclose = null
  // Closing a socket that never opened fires an error event.
  socket.onerror = () => {}
  socket.close()
}
