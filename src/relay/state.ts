import type { Dexie, Table } from 'dexie'
import { shallowRef } from 'vue'
import type { TransportEnvelope } from '@/protocol/types'
import type { CachedPeerRow, ChatRow, PoolConfig, TableRows } from '@/storage/schema'
import type { AckPayload, ServerFrames } from './frames'
import { Listeners } from './listeners'
import type { RelayPorts } from './ports'

/** Times in milliseconds. */
export interface PoolRouterConfig {
  /** Wait before the first reconnection; doubles with each further one. */
  reconnectDelay: number
  maxReconnectDelay: number
  /** Limit for a socket to open. */
  connectionTimeout: number
  /** Limit for one round of pool proofs. */
  poolAuthTimeout: number
  pingInterval: number
  /** Silence allowed while a pool's chats are being subscribed. */
  subscribeTimeout: number
  /** Wait for an acknowledgement, before the one resend and after it. */
  ackTimeout: number
  /** How long the start waits for a relay to open before it tries the next one as well. */
  headStart: number
  /** How long the start waits for a relay to name its peers, and for one of them to take over. */
  peersTimeout: number
}

export const DEFAULT_CONFIG: Readonly<PoolRouterConfig> = {
  reconnectDelay: 300,
  maxReconnectDelay: 30_000,
  connectionTimeout: 10_000,
  poolAuthTimeout: 5000,
  pingInterval: 30_000,
  subscribeTimeout: 10_000,
  ackTimeout: 1500,
  headStart: 2000,
  peersTimeout: 5000,
}

type RelayTable<Name extends keyof TableRows> = Table<TableRows[Name][0], TableRows[Name][1]>

/** The part of the local database that the relay connections use. */
export interface RelayDatabase extends Pick<Dexie, 'transaction'> {
  readonly pools: RelayTable<'pools'>
  readonly poolSettings: RelayTable<'poolSettings'>
  readonly forgottenPools: RelayTable<'forgottenPools'>
  readonly poolAudit: RelayTable<'poolAudit'>
  savePool(pool: PoolConfig): Promise<unknown>
  /** Replaces the row of `oldId`; its settings move along. */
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

/** What the client knows of one relay address. */
export interface RelayConnection {
  readonly serverId: string
  readonly url: string
  ws: WebSocket | undefined
  status: ConnectionStatus
  /** Pools accepted here, in that order. */
  poolIds: string[]
  refusedPoolIds: string[]
  /** Pools that wait to be proved here. */
  readonly pendingPoolAuth: Set<string>
  readonly subscriptions: ObservableSet<string>
  /** Chats whose "subscribe" is not answered yet. */
  readonly subscribing: ObservableSet<string>
  /** Reconnections planned since the last successful opening. */
  reconnectAttempts: number
  reconnectTimer: Timer | undefined
  /** The opening under way. */
  attempt: Promise<void> | undefined
  lastError: string | undefined
  /** Sends in a row that got no acknowledgement. */
  unackedInARow: number
  /** Whether anything arrived since the last look. */
  heard: boolean
}

/** The relay answered, and takes none of the pools: asking again soon would change nothing. */
export class PoolsRefusedError extends Error {
  override readonly name = 'PoolsRefusedError'
}

/** "acked" and "unacked" are final: the envelope is no longer tracked. */
export type EnvelopeSendState = 'queued' | 'sent' | 'acked' | 'unacked'

export interface RelayKnockRefusal {
  code: string
  frameId?: string
  mailbox?: string
}

export interface EvictionReport {
  lost: { chat: string; id: string; ts: number }[]
  /** By chat, the time (µs) from which envelopes were dropped without a record of their own. */
  folded: Record<string, number>
}

export type PoolAuthFailure = 'unknown-pool' | 'rejected' | 'subscription-refused' | 'auth-failed'

/** What a router's parts share. Each member has one owner who changes it. */
export interface RouterState {
  readonly config: PoolRouterConfig
  readonly db: RelayDatabase
  ports(): RelayPorts
  /** Once true, no connection is made or opened again. */
  halted: boolean
  /** By server id. */
  readonly connections: ObservableMap<string, RelayConnection>
  /** By pool id, in the order in which they came. */
  readonly poolConfigs: Map<string, PoolConfig>
  readonly poolServers: PoolServers
  readonly poolReadySet: Set<string>
  /** Chats whose traffic is wanted, connected or not. */
  readonly desiredSubscriptions: Set<string>
  readonly listeners: ReturnType<typeof createListeners>
}

export const createState = (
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
  poolServers: new PoolServers(),
  poolReadySet: new Set(),
  desiredSubscriptions: new Set(),
  listeners: createListeners(),
})

const createListeners = () => ({
  /** Server id; true once it is open and its pools are proved, false after each loss. */
  connection: new Listeners<[serverId: string, connected: boolean]>('Connection'),
  poolAuthFailed: new Listeners<[poolId: string, reason: PoolAuthFailure]>('Pool authentication'),
  poolsChanged: new Listeners<[]>('Pools'),
  poolReady: new Listeners<[poolId: string, chatIds: string[]]>('Pool-ready'),
  subscriptionsChanged: new Listeners<[]>('Subscriptions'),
  envelope: new Listeners<[envelope: TransportEnvelope, serverId: string]>('Envelope'),
  serverEvent: new Listeners<[event: ServerFrames['event'], serverId: string]>('Server-event'),
  evicted: new Listeners<[chatIds: string[], report: EvictionReport]>('Eviction'),
  relayTailDrained: new Listeners<[]>('Relay-tail'),
  envelopeState: new Listeners<[id: string, chatId: string, state: EnvelopeSendState]>(
    'Envelope-state',
  ),
  /** For every "ack". */
  ack: new Listeners<[id: AckPayload['eventId'], chatId: string, serverId: string]>('Ack'),
  knockRefused: new Listeners<[refusal: RelayKnockRefusal]>('Knock refusal'),
})

/** A map whose version rises with each change, for screens that follow it. */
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

/** A set that tells of each change to its members. */
export class ObservableSet<Member> extends Set<Member> {
  readonly version = shallowRef(0)

  constructor(private readonly changed: () => void) {
    super()
  }

  override add(member: Member): this {
    if (this.has(member)) return this
    super.add(member)
    this.#tell()
    return this
  }

  override delete(member: Member): boolean {
    const held = super.delete(member)
    if (held) this.#tell()
    return held
  }

  override clear(): void {
    if (!this.size) return
    super.clear()
    this.#tell()
  }

  #tell(): void {
    this.version.value++
    this.changed()
  }
}

/**
 * The servers that serve a pool or are said to, in the order in which they were learned. Only ids of
 * present connections route traffic.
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
