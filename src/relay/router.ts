import type { TransportEnvelope } from '@/protocol/types'
import { db as pageDatabase } from '@/storage/database'
import type { PoolConfig } from '@/storage/schema'
import { RelayConnections, type PoolRouterDiagnostics } from './connections'
import { connectionForPool } from './connection-helpers'
import { KNOCK_REFUSAL_CODES, type PeerEntry, type ServerFrames } from './frames'
import { PeerNetwork } from './peers'
import { RelayPings } from './pings'
import { PoolAuth } from './pool-auth'
import { PoolRegistry } from './pool-registry'
import { relayPorts, type RelayPorts } from './ports'
import { RelayRequests, type KnockPrice, type KnockVerdict } from './requests'
import { RelayReceiver } from './receiving'
import { EnvelopeSender } from './sending'
import {
  createRouterState,
  type ObservableMap,
  type PoolRouterConfig,
  type PoolServers,
  type RelayConnection,
  type RelayDatabase,
  type RouterState,
} from './router-state'
import { Subscriptions } from './subscriptions'

export interface PoolRouterDeps {
  db: RelayDatabase
  ports?: RelayPorts
}

/**
 * The client's entry point to the relays: connects to them, authenticates its pools, and sends and
 * receives envelopes.
 */
export class PoolRouter {
  readonly #state: RouterState
  readonly #pools: PoolRegistry
  readonly #connections: RelayConnections
  readonly #auth: PoolAuth
  readonly #pings: RelayPings
  readonly #sender: EnvelopeSender
  readonly #requests: RelayRequests
  readonly #subscriptions: Subscriptions
  readonly #receiver: RelayReceiver
  readonly #peers: PeerNetwork

  // The components depend on each other in cycles, so they are wired together here with callbacks.
  constructor(
    config: Partial<PoolRouterConfig> = {},
    { db, ports }: PoolRouterDeps = { db: pageDatabase },
  ) {
    const state = createRouterState(config, db, () => ports ?? relayPorts.get())
    this.#state = state
    const getPoolIdForChat = (chatId: string) => this.#pools.getPoolIdForChat(chatId)
    const getConnectionForChat = (chatId: string) => this.#connections.getConnectionForChat(chatId)
    const connectToServer = (url: string, poolIds: string[]) =>
      this.#connections.connectToServer(url, poolIds)
    const dropLostSocket = (connection: RelayConnection) =>
      this.#connections.dropLostSocket(connection)

    this.#pools = new PoolRegistry(state, {
      connectToServer,
      releasePool: (connection, poolId) => this.#connections.releasePool(connection, poolId),
      markNotReady: (poolId) => this.#subscriptions.markNotReady(poolId),
      forgetAllRefusals: () => this.#auth.forgetAllRefusals(),
      restoreSubscriptions: (connection) => this.#subscriptions.restore(connection),
      moveEnvelopes: (oldPoolId, newPoolId) => this.#sender.moveEnvelopes(oldPoolId, newPoolId),
    })
    this.#connections = new RelayConnections(state, {
      getPoolIdForChat,
      authenticate: (connection, poolIds) =>
        this.#auth.authenticatePools(connection.serverId, poolIds),
      forgetAuth: (connection) => this.#auth.forget(connection),
      receive: (connection, text) => this.#receiver.receive(connection, text),
      startPing: (connection) => this.#pings.start(connection),
      stopPing: (connection) => this.#pings.stop(connection),
      resume: (connection) => this.#subscriptions.resume(connection),
      clearSubscriptions: (connection) => this.#subscriptions.clear(connection),
      leavePool: (connection, poolId) => this.#subscriptions.leavePool(connection, poolId),
      reroute: (poolId) => this.#subscriptions.reroute(poolId),
      requeue: (connection) => this.#sender.requeue(connection),
      abandonMoves: (url) => this.#pools.abandonMoves(url),
      releasePeersWaiters: (connection) => this.#peers.releaseWaiters(connection),
      clearBacklog: (connection) => this.#receiver.forget(connection),
      tryPeerFailover: (connection) => this.#peers.tryPeerFailover(connection),
      connectAll: () => this.#peers.connectAll(),
      stopPeerDiscovery: () => this.#peers.stopPeerDiscovery(),
    })
    this.#auth = new PoolAuth(state, {
      getPoolIdForChat,
      subscribePool: (connection, poolId) => this.#subscriptions.subscribePool(connection, poolId),
      subscribeChat: (connection, chatId) => this.#subscriptions.subscribeChat(connection, chatId),
      handleSubscriptionRefused: (connection, chatId) =>
        this.#subscriptions.handleUnsubscribed(connection, chatId),
      reroute: (poolId) => this.#subscriptions.reroute(poolId),
      rejectWaiters: (poolId, reason) => this.#sender.rejectWaiters(poolId, reason),
    })
    this.#subscriptions = new Subscriptions(state, {
      getPoolIdForChat,
      getConnectionForChat,
      isRejected: (connection, chatId) => this.#auth.isRejected(connection, chatId),
      clearRefusal: (connection, chatId) => this.#auth.clearRefusal(connection, chatId),
      flush: (poolId) => this.#sender.flush(poolId),
      completeMove: (poolId, connection) => this.#pools.completeMove(poolId, connection),
      dropLostSocket,
    })
    this.#sender = new EnvelopeSender(state, {
      getPoolIdForChat,
      getConnectionForChat,
      dropLostSocket,
      noteSent: (envelope) => this.#receiver.noteSent(envelope),
    })
    this.#requests = new RelayRequests(state, {
      getConnectionForChat,
      sendTransportEnvelope: (envelope) => this.#sender.sendTransportEnvelope(envelope),
    })
    this.#pings = new RelayPings(state, { dropLostSocket })
    this.#peers = new PeerNetwork(state, {
      connectToServer,
      remove: (connection) => this.#connections.remove(connection),
    })
    this.#receiver = new RelayReceiver(state, {
      pool_challenge: (connection, frame) => this.#auth.handleChallenge(connection, frame),
      pool_authorized: (connection, frame) => this.#auth.handleResults(connection, frame),
      subscribed: (connection, { chatId }) =>
        this.#subscriptions.handleSubscribed(connection, chatId),
      unsubscribed: (connection, { chatId }) =>
        this.#subscriptions.handleUnsubscribed(connection, chatId),
      ack: (connection, ack) => {
        this.#receiver.recordBacklog(connection, ack.q)
        this.#pings.handleReply(connection, ack, this.#sender.sentAt(ack.eventId))
        this.#sender.handleAck(connection, ack)
      },
      pong: (connection, pong) => {
        this.#receiver.recordBacklog(connection, pong.q)
        this.#pings.handleReply(connection, pong, pong.t1)
      },
      presence_update: (_, update) => this.#pings.handlePresenceUpdate(update),
      peers: (connection, { peers }) => this.#peers.handlePeers(connection, peers),
      ice_servers: (connection, answer) => this.#requests.handleIceServers(connection, answer),
      knock_terms: (_, price) => this.#requests.handleKnockPrice(price),
      error: (connection, error) => {
        console.warn('[PoolRouter] Relay error:', connection.serverId, error)
        if (KNOCK_REFUSAL_CODES.has(error.code)) this.#requests.handleKnockRefusal(error)
        if (error.code === 'pool_auth_required') void this.#auth.handleRefusal(connection, error)
      },
    })
  }

  // ── Pools ──

  get isInitialized(): boolean {
    return this.#pools.isInitialized
  }
  /** Loads the stored pools on the first call. */
  initialize = (): Promise<void> => this.#pools.initialize()
  /** Stores a new pool without connecting it. */
  addPool = (pool: PoolConfig): Promise<void> => this.#pools.addPool(pool)
  /** Registers a pool in memory only. The caller is responsible for storing it. */
  registerPool = (pool: PoolConfig): void => this.#pools.registerPool(pool)
  /** Stores a changed pool. Pass `previousId` if a new key or slug has changed its id. */
  updatePool = (pool: PoolConfig, previousId?: string): Promise<void> =>
    this.#pools.updatePool(pool, previousId)
  removePool = (poolId: string): Promise<void> => this.#pools.removePool(poolId)
  /** Applies the pools that other tabs add, edit and remove. Returns an unsubscribe function. */
  followOtherTabs = (): (() => void) => this.#pools.followOtherTabs()
  getPools = (): PoolConfig[] => this.#pools.getPools()
  /** Returns all pools except mailbox pools. */
  getUserPools = (): PoolConfig[] => this.#pools.getUserPools()
  getPool = (poolId: string): PoolConfig | undefined => this.#pools.getPool(poolId)
  getPoolBySlug = (slug: string): PoolConfig | undefined => this.#pools.getPoolBySlug(slug)
  getPoolForChat = (chatId: string): PoolConfig | undefined => this.#pools.getPoolForChat(chatId)
  getPoolIdForChat = (chatId: string): string | undefined => this.#pools.getPoolIdForChat(chatId)
  forgetChatRoute = (chatId: string): void => this.#pools.forgetChatRoute(chatId)
  onPoolsChanged = (listener: () => void) => this.#state.listeners.poolsChanged.add(listener)

  // ── Connections ──

  connectToServer = (url: string, poolIds: string[]): Promise<void> =>
    this.#connections.connectToServer(url, poolIds)
  /** Authenticates the pools and returns the ids of all pools that the connection then serves. */
  authenticatePools = (serverId: string, poolIds: string[]): Promise<string[]> =>
    this.#auth.authenticatePools(serverId, poolIds)
  connectAll = (): Promise<void> => this.#peers.connectAll()
  /** Connects the pools that no relay serves. */
  attachUnservedPools = (): Promise<void> => this.#peers.attachUnservedPools()
  /** Skips the backoff delay of every connection that is waiting to reconnect. */
  networkMayBeBack = (): void => this.#connections.networkMayBeBack()
  disconnectAll = (): void => this.#connections.disconnectAll()
  /** Disconnects permanently: the router never connects again. */
  halt = (): void => this.#connections.halt()
  getConnection = (serverId: string): RelayConnection | undefined =>
    this.#state.connections.get(serverId)
  getConnectionByUrl = (url: string): RelayConnection | undefined =>
    this.getConnections().find((connection) => connection.url === url)
  /** Connections by server id. `version` increases when one is added or removed. */
  get connections(): ReadonlyMap<string, RelayConnection> &
    Pick<ObservableMap<never, never>, 'version'> {
    return this.#state.connections
  }
  /** The relays that serve or advertise each pool. `version` increases on every change. */
  get poolServers(): Pick<PoolServers, 'of' | 'version'> {
    return this.#state.poolServers
  }
  getConnections = (): RelayConnection[] => [...this.#state.connections.values()]
  getConnectionForPool = (poolId: string): RelayConnection | undefined =>
    connectionForPool(this.#state, poolId)
  getConnectionForChat = (chatId: string): RelayConnection | undefined =>
    this.#connections.getConnectionForChat(chatId)
  onConnection = (listener: (serverId: string, connected: boolean) => void) =>
    this.#state.listeners.connection.add(listener)
  onConnectionStatus = (listener: () => void) =>
    this.#state.listeners.connectionStatus.add(listener)
  onPoolAuthFailed = (listener: Listener<'poolAuthFailed'>) =>
    this.#state.listeners.poolAuthFailed.add(listener)
  setPingInterval = (ms: number): void => this.#pings.setPingInterval(ms)
  /** Sends a ping with the current presence on every open connection. */
  refreshPresence = (): void => this.#pings.refreshPresence()
  getDiagnostics = (): PoolRouterDiagnostics => ({
    ...this.#connections.diagnose(),
    peerDiscoveryActive: this.#peers.isDiscovering,
    cachedPeerCount: this.#peers.cachedCount,
    rejectedSubscriptions: this.#auth.rejectedSubscriptions(),
  })

  // ── Peers ──

  /** Consolidates onto one relay if one serves all pools. */
  optimizeConnections = (peers: PeerEntry[]): Promise<void> =>
    this.#peers.optimizeConnections(peers)
  requestPeers = (serverId: string): void => this.#peers.requestPeers(serverId)
  requestPeersFromAll = (): void => this.#peers.requestPeersFromAll()
  startPeerDiscovery = (): void => this.#peers.startPeerDiscovery()
  stopPeerDiscovery = (): void => this.#peers.stopPeerDiscovery()
  tryPeerFailover = (connection: RelayConnection): Promise<boolean> =>
    this.#peers.tryPeerFailover(connection)
  getCurrentBaseDomain = (): string => this.#peers.getCurrentBaseDomain()

  // ── Sending ──

  /** Resolves when the relay has acknowledged the envelope. */
  sendTransportEnvelopeTracked = (envelope: TransportEnvelope): Promise<void> =>
    this.#sender.sendTransportEnvelopeTracked(envelope)
  sendTransportEnvelope = (envelope: TransportEnvelope): void =>
    this.#sender.sendTransportEnvelope(envelope)
  /**
   * Sends the envelope only if its pool is ready right now; never queues it. Returns whether it was
   * sent.
   */
  sendTransportEnvelopeEphemeral = (envelope: TransportEnvelope): boolean =>
    this.#sender.sendTransportEnvelopeEphemeral(envelope)
  /** Returns the bytes buffered on the chat's socket, or null if it has no open connection. */
  bufferedAmountForChat = (chatId: string): number | null =>
    this.#sender.bufferedAmountForChat(chatId)
  whenChatRoutable = (chatId: string, signal?: AbortSignal): Promise<void> =>
    this.#sender.whenChatRoutable(chatId, signal)
  onEnvelopeState = (listener: Listener<'envelopeState'>) =>
    this.#state.listeners.envelopeState.add(listener)
  onAck = (listener: Listener<'ack'>) => this.#state.listeners.ack.add(listener)

  // ── Requests to a relay ──

  askKnockPrice = (chatId: string, withinMs?: number): Promise<KnockPrice> =>
    this.#requests.askKnockPrice(chatId, withinMs)
  /**
   * Sends a knock and returns the relay's verdict. Resolves with "unknown" on timeout instead of
   * rejecting.
   */
  sendKnockAwaitingVerdict = (
    envelope: TransportEnvelope,
    withinMs?: number,
  ): Promise<KnockVerdict> => this.#requests.sendKnockAwaitingVerdict(envelope, withinMs)
  requestIceServers = (chatId: string, withinMs?: number): Promise<ServerFrames['ice_servers']> =>
    this.#requests.requestIceServers(chatId, withinMs)
  onKnockRefused = (listener: Listener<'knockRefused'>) =>
    this.#state.listeners.knockRefused.add(listener)

  // ── Subscriptions and receiving ──

  /** Subscribes to a chat now if possible, and again whenever its pool reconnects. */
  subscribe = (chatId: string): void => this.#subscriptions.subscribe(chatId)
  unsubscribe = (chatId: string): void => this.#subscriptions.unsubscribe(chatId)
  isSubscribed = (chatId: string): boolean => this.#subscriptions.isSubscribed(chatId)
  /** Returns the URLs of the relays that have confirmed the chat's subscription. */
  servingForChat = (chatId: string): string[] => this.#subscriptions.servingForChat(chatId)
  /** Returns the URLs of the relays that have yet to confirm the chat's subscription. */
  pendingForChat = (chatId: string): string[] => this.#subscriptions.pendingForChat(chatId)
  onSubscriptionsChanged = (listener: () => void) =>
    this.#state.listeners.subscriptionsChanged.add(listener)
  getReadyPoolIds = (): string[] => [...this.#state.poolReadySet]
  readyPoolChats = (): { poolId: string; chatIds: string[] }[] =>
    this.#subscriptions.readyPoolChats()
  onPoolReady = (listener: Listener<'poolReady'>) => this.#state.listeners.poolReady.add(listener)
  onV3Envelope = (listener: Listener<'envelope'>) => this.#state.listeners.envelope.add(listener)
  onServerEvent = (listener: Listener<'serverEvent'>) =>
    this.#state.listeners.serverEvent.add(listener)
  onEvicted = (listener: Listener<'evicted'>) => this.#state.listeners.evicted.add(listener)
  /**
   * Fires when the relays have nothing more queued for this client and envelopes have stopped
   * arriving.
   */
  onRelayTailDrained = (listener: () => void) =>
    this.#state.listeners.relayTailDrained.add(listener)
  /** Returns the total bytes that the relays still have queued for this client. */
  relayBacklog = (): number => this.#receiver.relayBacklog()
  relayReceiving = (): boolean => this.#receiver.relayReceiving()
  wakeWhenQuiet = (): void => this.#receiver.wakeWhenQuiet()
}

type Listener<Name extends keyof RouterState['listeners']> = Parameters<
  RouterState['listeners'][Name]['add']
>[0]

let pageRouter: PoolRouter | undefined

/** Returns the page's shared router. Only the first call's `config` is used. */
export const getPoolRouter = (config?: Partial<PoolRouterConfig>): PoolRouter =>
  (pageRouter ??= new PoolRouter(config))

export function resetPoolRouter(): void {
  pageRouter?.disconnectAll()
  pageRouter = undefined
}
