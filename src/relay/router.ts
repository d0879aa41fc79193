import type { TransportEnvelope } from '@/protocol/types'
import { db as pageDatabase } from '@/storage/database'
import type { PoolConfig } from '@/storage/schema'
import { sampleRelayClocks } from './clock-samples'
import { RelayConnections, type PoolRouterDiagnostics } from './connections'
import type { PeerEntry, ServerFrames } from './frames'
import { Liveness } from './liveness'
import { PeerNetwork } from './peers'
import { PoolAuth } from './pool-auth'
import { PoolMoves } from './pool-moves'
import { PoolRegistry } from './pool-registry'
import { relayPorts, type RelayPorts } from './ports'
import { RelayPresence } from './presence'
import { RelayReceiver } from './receiving'
import { RelayRequests, type KnockPrice, type KnockVerdict } from './requests'
import {
  createRouterState,
  type ObservableMap,
  type PoolRouterConfig,
  type PoolServers,
  type RelayConnection,
  type RelayDatabase,
  type RouterState,
} from './router-state'
import { connectionForChat, connectionForPool, connectionsInUse, poolIdForChat } from './routing'
import { EnvelopeSender } from './sending'
import { SubscriptionRepair } from './subscription-repair'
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
  readonly #receiver: RelayReceiver
  readonly #auth: PoolAuth
  readonly #connections: RelayConnections
  readonly #liveness: Liveness
  readonly #sender: EnvelopeSender
  readonly #subscriptions: Subscriptions
  readonly #repair: SubscriptionRepair
  readonly #pools: PoolRegistry
  readonly #peers: PeerNetwork
  readonly #requests: RelayRequests

  /**
   * Each component knows only those created before it, and learns of the rest through the events of
   * the shared state. They also react to an event in this order: when a connection is lost, its
   * envelopes are queued again before its pools go to another relay.
   */
  constructor(
    config: Partial<PoolRouterConfig> = {},
    { db, ports }: PoolRouterDeps = { db: pageDatabase },
  ) {
    const state = createRouterState(config, db, () => ports ?? relayPorts.get())
    this.#state = state
    this.#receiver = new RelayReceiver(state)
    this.#auth = new PoolAuth(state)
    this.#connections = new RelayConnections(state, this.#auth, this.#receiver)
    this.#liveness = new Liveness(state, this.#connections, new RelayPresence(state))
    sampleRelayClocks(state)
    this.#sender = new EnvelopeSender(state, this.#connections)
    this.#subscriptions = new Subscriptions(state, this.#connections, this.#sender)
    this.#repair = new SubscriptionRepair(state, this.#auth, this.#subscriptions)
    const moves = new PoolMoves(state, this.#connections, this.#subscriptions)
    this.#pools = new PoolRegistry(state, moves, this.#sender)
    this.#peers = new PeerNetwork(state, this.#connections)
    this.#requests = new RelayRequests(state, this.#sender)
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
  /** Follows a mailbox that another device of the account has moved at the given time (µs). */
  followMailbox = (poolId: string, serverUrl: string, movedAt: number): Promise<void> =>
    this.#pools.followMailbox(poolId, serverUrl, movedAt)
  /** Applies the pools that other tabs add, edit and remove. Returns an unsubscribe function. */
  followOtherTabs = (): (() => void) => this.#pools.followOtherTabs()
  getPools = (): PoolConfig[] => this.#pools.getPools()
  /** Returns all pools except mailbox pools. */
  getUserPools = (): PoolConfig[] => this.#pools.getUserPools()
  getPool = (poolId: string): PoolConfig | undefined => this.#pools.getPool(poolId)
  getPoolBySlug = (slug: string): PoolConfig | undefined => this.#pools.getPoolBySlug(slug)
  getPoolForChat = (chatId: string): PoolConfig | undefined => this.#pools.getPoolForChat(chatId)
  getPoolIdForChat = (chatId: string): string | undefined => poolIdForChat(this.#state, chatId)
  forgetChatRoute = (chatId: string): void => void this.#state.routes.delete(chatId)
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
  /** Reconnects without waiting for the backoff delays, and checks the open connections. */
  networkMayBeBack = (): void => {
    this.#liveness.checkAll()
    this.#peers.networkMayBeBack()
  }
  /** Counts all connections as silent until something arrives on them. */
  networkIsGone = (): void => this.#liveness.doubtAll()
  disconnectAll = (): void => {
    this.#peers.stopPeerDiscovery()
    this.#connections.removeAll()
  }
  /** Disconnects permanently: the router never connects again. */
  halt = (): void => {
    this.#state.halted = true
    this.disconnectAll()
  }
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
  getConnectionsInUse = (): RelayConnection[] => connectionsInUse(this.#state)
  getConnectionForPool = (poolId: string): RelayConnection | undefined =>
    connectionForPool(this.#state, poolId)
  getConnectionForChat = (chatId: string): RelayConnection | undefined =>
    connectionForChat(this.#state, chatId)
  onConnection = (listener: (serverId: string, connected: boolean) => void) =>
    this.#state.listeners.connection.add(listener)
  onConnectionStatus = (listener: () => void) =>
    this.#state.listeners.connectionStatus.add(listener)
  onPoolAuthFailed = (listener: Listener<'poolAuthFailed'>) =>
    this.#state.listeners.poolAuthFailed.add(listener)
  setPingInterval = (ms: number): void => this.#liveness.setPingInterval(ms)
  /** Sends a ping with the current presence on every open connection. */
  refreshPresence = (): void => this.#liveness.pingAll()
  getDiagnostics = (): PoolRouterDiagnostics => ({
    ...this.#connections.diagnose(),
    peerDiscoveryActive: this.#peers.isDiscovering,
    cachedPeerCount: this.#peers.cachedCount,
    rejectedSubscriptions: this.#repair.rejectedSubscriptions(),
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
  /** Takes a tracked envelope out of the queue. Returns false if none is waiting there. */
  withdrawEnvelope = (envelopeId: string): boolean => this.#sender.withdraw(envelopeId)
  sendTransportEnvelope = (envelope: TransportEnvelope): void =>
    this.#sender.sendTransportEnvelope(envelope)
  /**
   * Sends the envelope only if its pool is ready right now; never queues it. Returns whether it was
   * sent.
   */
  sendTransportEnvelopeEphemeral = (envelope: TransportEnvelope): boolean =>
    this.#sender.sendTransportEnvelopeEphemeral(envelope)
  /** Lets an envelope that was dropped be received if it is sent again. */
  forgetEnvelope = (envelope: TransportEnvelope): void =>
    this.#state.recentEnvelopes.forget(envelope)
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
  /**
   * Returns the bytes that the relays still have queued for this client. With a chat, only the relays
   * that serve it count.
   */
  relayBacklog = (chatId?: string): number => this.#receiver.relayBacklog(chatId)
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
