import type { Dexie, Table } from 'dexie'
import { shallowRef } from 'vue'
import { KeyedListeners, Listeners } from '@/base/listeners'
import type { TransportEnvelope } from '@/protocol/types'
import type { CachedPeerRow, ChatRow, PoolConfig, TableRows } from '@/storage/schema'
import type { AckPayload, RelayTail, ServerFrame, ServerFrames } from './frames'
import type { RelayPorts } from './ports'
import { RecentEnvelopes } from './recent-envelopes'

/** The router's timing settings, all in milliseconds. */
export interface PoolRouterConfig {
  /** Delay before the first reconnect. Doubles with each further attempt. */
  reconnectDelay: number
  maxReconnectDelay: number
  /** Timeout for opening a socket. */
  connectionTimeout: number
  /** Timeout for one round of pool authentication. */
  poolAuthTimeout: number
  pingInterval: number
  /** How long a ping may go unanswered before the connection counts as silent. */
  answerTimeout: number
  /** Longest allowed gap between replies while subscribing to a pool's chats. */
  subscribeTimeout: number
  /** Timeout for an ack. Applies to the first send and again to the single resend. */
  ackTimeout: number
  /** How long to wait for one relay before trying the next, or before going on without it. */
  headStart: number
}

/** How often a connection is pinged while the app is in the foreground. */
export const FOREGROUND_PING_MS = 30_000

const DEFAULT_CONFIG: Readonly<PoolRouterConfig> = {
  reconnectDelay: 300,
  maxReconnectDelay: 30_000,
  connectionTimeout: 10_000,
  poolAuthTimeout: 5000,
  pingInterval: FOREGROUND_PING_MS,
  answerTimeout: 5000,
  subscribeTimeout: 10_000,
  ackTimeout: 1500,
  headStart: 2000,
}

type RelayTable<Name extends keyof TableRows> = Table<TableRows[Name][0], TableRows[Name][1]>

/** The part of the local database that the relay connections use. */
export interface RelayDatabase extends Pick<Dexie, 'transaction'> {
  readonly pools: RelayTable<'pools'>
  readonly poolSettings: RelayTable<'poolSettings'>
  readonly forgottenPools: RelayTable<'forgottenPools'>
  readonly poolAudit: RelayTable<'poolAudit'>
  readonly cachedPeers: RelayTable<'cachedPeers'>
  savePool(pool: PoolConfig): Promise<unknown>
  /** Replaces the pool stored under `oldId`, and moves its settings to the new id. */
  rekeyPool(oldId: string, pool: PoolConfig): Promise<unknown>
  deletePool(id: string): Promise<unknown>
  getAllPools(): Promise<PoolConfig[]>
  getRelayChats(): Promise<Pick<ChatRow, 'id'>[]>
  saveCachedPeers(peers: CachedPeerRow[]): Promise<unknown>
  getCachedPeers(): Promise<CachedPeerRow[]>
  clearStalePeers(maxAgeMs: number): Promise<unknown>
}

export type ConnectionStatus =
  | 'connecting'
  | 'authenticating'
  | 'connected'
  | 'disconnected'
  | 'failed'

type Timer = ReturnType<typeof setTimeout>

/** The state of the connection to one relay URL. */
export interface RelayConnection {
  readonly serverId: string
  readonly url: string
  ws: WebSocket | undefined
  status: ConnectionStatus
  /** Pools that this relay has accepted, in order of acceptance. */
  poolIds: string[]
  refusedPoolIds: string[]
  /** Pools waiting to be authenticated on this connection. */
  readonly pendingPoolAuth: Set<string>
  readonly subscriptions: ObservableSet<string>
  /** Chats whose "subscribe" request has no reply yet. */
  readonly subscribing: ObservableSet<string>
  /** Refused subscriptions by chat id. The chat id "" stands for a whole pool. */
  readonly refusals: Map<string, SubscriptionRefusal>
  /** Number of reconnects scheduled since the last successful connect. */
  reconnectAttempts: number
  reconnectTimer: Timer | undefined
  /** The connection attempt in flight. */
  attempt: Promise<void> | undefined
  lastError: string | undefined
  /** Number of consecutive envelopes that went unacknowledged. */
  unackedInARow: number
  /** Whether any message has arrived since the last liveness check. */
  hasReceived: boolean
  /** Whether the socket is open, but the last ping was not answered. */
  isSilent: boolean
}

/** A relay's refusal to subscribe us to a chat or to a whole pool. */
export interface SubscriptionRefusal {
  phase: 'repairing' | 'resubscribed' | 'rejected'
  readonly poolId: string
  reason?: PoolAuthFailure
}

/** The relay replied but accepted none of the pools, so retrying soon would not help. */
export class PoolsRefusedError extends Error {
  override readonly name = 'PoolsRefusedError'
}

/** Delivery state of an outgoing envelope. After "acked" or "unacked" it is no longer tracked. */
export type EnvelopeSendState = 'queued' | 'sent' | 'acked' | 'unacked'

export interface RelayKnockRefusal {
  code: string
  frameId?: string
  mailbox?: string
}

export interface EvictionReport {
  lost: { chat: string; id: string; ts: number }[]
  /** By chat id, the time (µs) from which envelopes were evicted without being listed in `lost`. */
  folded: Record<string, number>
}

export type PoolAuthFailure = 'unknown-pool' | 'rejected' | 'subscription-refused' | 'auth-failed'

/**
 * State shared by the router's components. They read it, change it and react to its events, so none
 * needs to know those above it. `pool-life.ts` describes how they work together.
 */
export interface RouterState {
  readonly config: PoolRouterConfig
  readonly db: RelayDatabase
  ports(): RelayPorts
  /** Once true, no connection is ever opened again. */
  halted: boolean
  /** Connections by server id. */
  readonly connections: ObservableMap<string, RelayConnection>
  /** Pools by id, in the order they were added. */
  readonly poolConfigs: Map<string, PoolConfig>
  /** Cache of pool ids by chat id. */
  readonly routes: Map<string, string>
  readonly poolServers: PoolServers
  readonly poolReadySet: Set<string>
  /** Chats we want to be subscribed to, whether or not their pool is connected. */
  readonly desiredSubscriptions: Set<string>
  readonly recentEnvelopes: RecentEnvelopes
  readonly frames: FrameListeners
  readonly listeners: ReturnType<typeof createListeners>
}

export const createRouterState = (
  config: Partial<PoolRouterConfig>,
  db: RelayDatabase,
  ports: () => RelayPorts,
): RouterState => ({
  config: { ...DEFAULT_CONFIG, ...config },
  db,
  ports,
  halted: false,
  connections: new ObservableMap(),
  poolConfigs: new Map(),
  routes: new Map(),
  poolServers: new PoolServers(),
  poolReadySet: new Set(),
  desiredSubscriptions: new Set(),
  recentEnvelopes: new RecentEnvelopes(),
  frames: new FrameListeners(),
  listeners: createListeners(),
})

const routerListeners = <Args extends unknown[]>(name: string) =>
  new Listeners<Args>(`[PoolRouter] ${name} listener failed:`)

const createListeners = () => ({
  /** Emits true once a connection is open and authenticated, and false each time it is lost. */
  connection: routerListeners<[serverId: string, connected: boolean]>('Connection'),
  /**
   * Emitted when a connection attempt starts or ends, a relay's accepted pools change, or a relay
   * falls silent or is heard again.
   */
  connectionStatus: routerListeners<[]>('Connection status'),
  poolAuthFailed: routerListeners<[poolId: string, reason: PoolAuthFailure]>('Pool authentication'),
  poolsChanged: routerListeners<[]>('Pools'),
  poolReady: routerListeners<[poolId: string, chatIds: string[]]>('Pool-ready'),
  subscriptionsChanged: routerListeners<[]>('Subscriptions'),
  envelope: routerListeners<[envelope: TransportEnvelope, serverId: string]>('Envelope'),
  serverEvent: routerListeners<[event: ServerFrames['event'], serverId: string]>('Server-event'),
  evicted: routerListeners<[chatIds: string[], report: EvictionReport]>('Eviction'),
  relayTailDrained: routerListeners<[]>('Relay-tail'),
  envelopeState:
    routerListeners<[id: string, chatId: string, state: EnvelopeSendState]>('Envelope-state'),
  /** Emitted for every "ack" frame, including those for untracked envelopes. */
  ack: routerListeners<[id: AckPayload['eventId'], chatId: string, serverId: string]>('Ack'),
  knockRefused: routerListeners<[refusal: RelayKnockRefusal]>('Knock refusal'),

  // Between the router's components:

  /** Emitted when a connection is open and its first pools are authorised. */
  opened: routerListeners<[connection: RelayConnection]>('Opening'),
  /** Emitted when a connection's socket is gone, before anybody outside the router is told. */
  lost: routerListeners<[connection: RelayConnection]>('Loss'),
  /** Emitted when an open connection may be dead. */
  silent: routerListeners<[connection: RelayConnection]>('Silence'),
  reconnectFailed: routerListeners<[connection: RelayConnection]>('Failed reconnect'),
  /**
   * Emitted for the fields that acks and pongs share. `t1` is when the request was sent, if it is
   * known.
   */
  reply:
    routerListeners<[connection: RelayConnection, tail: RelayTail, t1: number | undefined]>(
      'Reply',
    ),
  poolAuthorised: routerListeners<[connection: RelayConnection, poolId: string]>('Accepted pool'),
  /** Emitted when a pool's chats are subscribed on a connection, before the pool counts as ready. */
  poolSubscribed: routerListeners<[connection: RelayConnection, poolId: string]>('Subscribed pool'),
  /** Emitted when a relay that stays connected no longer serves a pool. */
  poolLost: routerListeners<[poolId: string]>('Lost pool'),
})

/** The components' handlers for the frames that relays send. */
export class FrameListeners {
  readonly #byType = new KeyedListeners<[connection: RelayConnection, payload: never]>(
    '[PoolRouter] Frame failed:',
  )

  on<Type extends keyof ServerFrames>(
    type: Type,
    handle: (connection: RelayConnection, payload: ServerFrames[Type]) => void,
  ): void {
    this.#byType.add(type, handle)
  }

  emit(connection: RelayConnection, { type, payload }: ServerFrame): void {
    // The cast is safe: `on` pairs each frame type with its payload type.
    this.#byType.emit(type, connection, payload as never)
  }
}

/** A Map with a reactive `version` that increases on every change, so that the UI can watch it. */
export class ObservableMap<Key, Value> extends Map<Key, Value> {
  readonly version = shallowRef(0)

  override set(key: Key, value: Value): this {
    super.set(key, value)
    this.version.value++
    return this
  }

  override delete(key: Key): boolean {
    const held = super.delete(key)
    if (held) this.version.value++
    return held
  }

  override clear(): void {
    if (!this.size) return
    super.clear()
    this.version.value++
  }
}

/** A Set that increases its reactive `version` and calls a callback on every change. */
export class ObservableSet<Member> extends Set<Member> {
  readonly version = shallowRef(0)

  constructor(private readonly changed: () => void) {
    super()
  }

  override add(member: Member): this {
    if (this.has(member)) return this
    super.add(member)
    this.#emitChange()
    return this
  }

  override delete(member: Member): boolean {
    const held = super.delete(member)
    if (held) this.#emitChange()
    return held
  }

  override clear(): void {
    if (!this.size) return
    super.clear()
    this.#emitChange()
  }

  #emitChange(): void {
    this.version.value++
    this.changed()
  }
}

/**
 * The ids of the relays that serve or advertise each pool, in order of discovery. Only those with a
 * current connection are used for routing.
 */
export class PoolServers {
  readonly version = shallowRef(0)
  readonly #servers = new Map<string, Set<string>>()

  of(poolId: string): ReadonlySet<string> {
    return this.#servers.get(poolId) ?? NONE
  }

  add(poolId: string, serverId: string): void {
    const servers = this.#servers.get(poolId) ?? new Set()
    if (servers.has(serverId)) return
    this.#servers.set(poolId, servers.add(serverId))
    this.version.value++
  }

  remove(poolId: string, serverId: string): void {
    if (this.#servers.get(poolId)?.delete(serverId)) this.version.value++
  }

  forget(poolId: string): void {
    if (this.#servers.delete(poolId)) this.version.value++
  }
}

const NONE: ReadonlySet<string> = new Set()
