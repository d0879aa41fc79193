import type { TransportEnvelope } from '@/protocol/types'
import { db as pageDatabase } from '@/storage/database'
import type { PoolConfig } from '@/storage/schema'
import { RelayConnections, type PoolRouterDiagnostics } from './connections'
import { connectionForPool } from './carriers'
import { KNOCK_REFUSAL_CODES, type PeerEntry, type ServerFrames } from './frames'
import { PeerNetwork } from './peers'
import { RelayPings } from './pings'
import { PoolAuth } from './pool-auth'
import { PoolRegistry } from './pool-registry'
import { relayPorts, type RelayPorts } from './ports'
import { RelayQuestions, type KnockPrice, type KnockVerdict } from './questions'
import { RelayReceiver } from './receiving'
import { EnvelopeSender } from './sending'
import {
  createState,
  type ObservableMap,
  type PoolRouterConfig,
  type PoolServers,
  type RelayConnection,
  type RelayDatabase,
  type RouterState,
} from './state'
import { Subscriptions } from './subscriptions'

export interface RouterSurroundings {
  db: RelayDatabase
  ports?: RelayPorts
}

/** The client's relays: finds them, proves its pools there, and carries envelopes both ways. */
export class PoolRouter {
  readonly #state: RouterState
  readonly #pools: PoolRegistry
  readonly #connections: RelayConnections
  readonly #auth: PoolAuth
  readonly #pings: RelayPings
  readonly #sender: EnvelopeSender
  readonly #questions: RelayQuestions
  readonly #subscriptions: Subscriptions
  readonly #receiver: RelayReceiver
  readonly #peers: PeerNetwork

  // The parts call one another in all directions; here alone they meet.
  constructor(
    config: Partial<PoolRouterConfig> = {},
    { db, ports }: RouterSurroundings = { db: pageDatabase },
  ) {
    const state = createState(config, db, () => ports ?? relayPorts())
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
      endReadiness: (poolId) => this.#subscriptions.endReadiness(poolId),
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
      loseSubscriptions: (connection) => this.#subscriptions.lose(connection),
      leavePool: (connection, poolId) => this.#subscriptions.leavePool(connection, poolId),
      reroute: (poolId) => this.#subscriptions.reroute(poolId),
      requeue: (connection) => this.#sender.requeue(connection),
      abandonMoves: (url) => this.#pools.abandonMoves(url),
      releasePeersWaiters: (connection) => this.#peers.releaseWaiters(connection),
      forgetTail: (connection) => this.#receiver.forget(connection),
      tryPeerFailover: (connection) => this.#peers.tryPeerFailover(connection),
      connectAll: () => this.#peers.connectAll(),
      stopPeerDiscovery: () => this.#peers.stopPeerDiscovery(),
    })
    this.#auth = new PoolAuth(state, {
      getPoolIdForChat,
      subscribePool: (connection, poolId) => this.#subscriptions.subscribePool(connection, poolId),
      subscribeChat: (connection, chatId) => this.#subscriptions.subscribeChat(connection, chatId),
      takeRefused: (connection, chatId) => this.#subscriptions.takeUnsubscribed(connection, chatId),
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
    this.#questions = new RelayQuestions(state, {
      getConnectionForChat,
      sendTransportEnvelope: (envelope) => this.#sender.sendTransportEnvelope(envelope),
    })
    this.#pings = new RelayPings(state, { dropLostSocket })
    this.#peers = new PeerNetwork(state, {
      connectToServer,
      remove: (connection) => this.#connections.remove(connection),
    })
    this.#receiver = new RelayReceiver(state, {
      pool_challenge: (connection, frame) => this.#auth.takeChallenge(connection, frame),
      pool_authorized: (connection, frame) => this.#auth.takeResults(connection, frame),
      subscribed: (connection, { chatId }) =>
        this.#subscriptions.takeSubscribed(connection, chatId),
      unsubscribed: (connection, { chatId }) =>
        this.#subscriptions.takeUnsubscribed(connection, chatId),
      ack: (connection, ack) => {
        this.#receiver.noteTail(connection, ack.q)
        this.#pings.takeAnswer(connection, ack, this.#sender.sentAt(ack.eventId))
        this.#sender.takeAck(connection, ack)
      },
      pong: (connection, pong) => {
        this.#receiver.noteTail(connection, pong.q)
        this.#pings.takeAnswer(connection, pong, pong.t1)
      },
      presence_update: (_, update) => this.#pings.takeUpdate(update),
      peers: (connection, { peers }) => this.#peers.takePeers(connection, peers),
      ice_servers: (connection, answer) => this.#questions.takeIceServers(connection, answer),
      knock_terms: (_, price) => this.#questions.takeKnockPrice(price),
      error: (connection, error) => {
        console.warn('[PoolRouter] Relay error:', connection.serverId, error)
        if (KNOCK_REFUSAL_CODES.has(error.code)) this.#questions.takeKnockRefusal(error)
        if (error.code === 'pool_auth_required') void this.#auth.takeRefusal(connection, error)
      },
    })
  }

  // ── Pools ──

  get isInitialized(): boolean {
    return this.#pools.isInitialized
  }
  /** Loads the pools; once, however often it is called. */
  initialize = (): Promise<void> => this.#pools.initialize()
  /** Stores a pool. Callers connect it. */
  addPool = (pool: PoolConfig): Promise<void> => this.#pools.addPool(pool)
  /** Takes up a pool whose row its owner writes. */
  registerPool = (pool: PoolConfig): void => this.#pools.registerPool(pool)
  /** `previousId` is given when a new key or slug changed the id. */
  updatePool = (pool: PoolConfig, previousId?: string): Promise<void> =>
    this.#pools.updatePool(pool, previousId)
  removePool = (poolId: string): Promise<void> => this.#pools.removePool(poolId)
  getPools = (): PoolConfig[] => this.#pools.getPools()
  /** All but mailbox pools. */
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
  /** Answers the pools that are served on that connection afterwards. */
  authenticatePools = (serverId: string, poolIds: string[]): Promise<string[]> =>
    this.#auth.authenticatePools(serverId, poolIds)
  connectAll = (): Promise<void> => this.#peers.connectAll()
  /** Connects the pools that no relay serves. */
  attachUnservedPools = (): Promise<void> => this.#peers.attachUnservedPools()
  /** Reconnects at once what waits to reconnect. */
  networkMayBeBack = (): void => this.#connections.networkMayBeBack()
  disconnectAll = (): void => this.#connections.disconnectAll()
  /** Disconnects for good. */
  halt = (): void => this.#connections.halt()
  getConnection = (serverId: string): RelayConnection | undefined =>
    this.#state.connections.get(serverId)
  getConnectionByUrl = (url: string): RelayConnection | undefined =>
    this.getConnections().find((connection) => connection.url === url)
  /** By server id. The version rises when one comes or goes. */
  get connections(): ReadonlyMap<string, RelayConnection> &
    Pick<ObservableMap<never, never>, 'version'> {
    return this.#state.connections
  }
  /** Which servers serve a pool, or are said to. The version rises with each change. */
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
  onPoolAuthFailed = (listener: Listener<'poolAuthFailed'>) =>
    this.#state.listeners.poolAuthFailed.add(listener)
  setPingInterval = (ms: number): void => this.#pings.setPingInterval(ms)
  /** Sends a ping, and presence with it, on every open connection. */
  refreshPresence = (): void => this.#pings.refreshPresence()
  getDiagnostics = (): PoolRouterDiagnostics => ({
    ...this.#connections.diagnose(),
    peerDiscoveryActive: this.#peers.isDiscovering,
    cachedPeerCount: this.#peers.cachedCount,
    rejectedSubscriptions: this.#auth.rejectedSubscriptions(),
  })

  // ── Peers ──

  /** Moves to the fewest relays that serve all pools. */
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
  /** Sends now or never; answers which. */
  sendTransportEnvelopeEphemeral = (envelope: TransportEnvelope): boolean =>
    this.#sender.sendTransportEnvelopeEphemeral(envelope)
  /** Bytes that the chat's socket still has to write; null without an open connection. */
  bufferedAmountForChat = (chatId: string): number | null =>
    this.#sender.bufferedAmountForChat(chatId)
  whenChatRoutable = (chatId: string, signal?: AbortSignal): Promise<void> =>
    this.#sender.whenChatRoutable(chatId, signal)
  onEnvelopeState = (listener: Listener<'envelopeState'>) =>
    this.#state.listeners.envelopeState.add(listener)
  onAck = (listener: Listener<'ack'>) => this.#state.listeners.ack.add(listener)

  // ── Questions to a relay ──

  askKnockPrice = (chatId: string, withinMs?: number): Promise<KnockPrice> =>
    this.#questions.askKnockPrice(chatId, withinMs)
  /** Never fails: silence gives "unknown". */
  sendKnockAwaitingVerdict = (
    envelope: TransportEnvelope,
    withinMs?: number,
  ): Promise<KnockVerdict> => this.#questions.sendKnockAwaitingVerdict(envelope, withinMs)
  requestIceServers = (chatId: string, withinMs?: number): Promise<ServerFrames['ice_servers']> =>
    this.#questions.requestIceServers(chatId, withinMs)
  onKnockRefused = (listener: Listener<'knockRefused'>) =>
    this.#state.listeners.knockRefused.add(listener)

  // ── Subscriptions and receiving ──

  /** Wants a chat's traffic, now and whenever its pool comes up. */
  subscribe = (chatId: string): void => this.#subscriptions.subscribe(chatId)
  unsubscribe = (chatId: string): void => this.#subscriptions.unsubscribe(chatId)
  isSubscribed = (chatId: string): boolean => this.#subscriptions.isSubscribed(chatId)
  /** Addresses of the relays that deliver the chat. */
  servingForChat = (chatId: string): string[] => this.#subscriptions.servingForChat(chatId)
  /** Addresses of the relays that were asked for the chat. */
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
  /** Told when relays have nothing more queued for this client, and nothing arrives. */
  onRelayTailDrained = (listener: () => void) =>
    this.#state.listeners.relayTailDrained.add(listener)
  /** Bytes that relays still hold for this client. */
  relayBacklog = (): number => this.#receiver.relayBacklog()
  relayReceiving = (): boolean => this.#receiver.relayReceiving()
  wakeWhenQuiet = (): void => this.#receiver.wakeWhenQuiet()
}

type Listener<Name extends keyof RouterState['listeners']> = Parameters<
  RouterState['listeners'][Name]['add']
>[0]

let pageRouter: PoolRouter | undefined

/** The page's own router; the first caller's configuration counts. */
export const getPoolRouter = (config?: Partial<PoolRouterConfig>): PoolRouter =>
  (pageRouter ??= new PoolRouter(config))

export function resetPoolRouter(): void {
  pageRouter?.disconnectAll()
  pageRouter = undefined
}
