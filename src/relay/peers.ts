import { resolveWithin } from '@/protocol/time'
import type { PoolConfig } from '@/storage/schema'
import { poolSecret, sendFrame } from './connection-helpers'
import type { RelayConnections } from './connections'
import type { PeerEntry } from './frames'
import { KnownPeers, type KnownPeer } from './known-peers'
import { relaysOf } from './mailbox-relays'
import { offerPool } from './pool-life'
import { hasLiveConnection } from './routing'
import { getDefaultServerUrl } from './runtime-config'
import type { RelayConnection, RouterState } from './router-state'

export const PEER_DISCOVERY_INTERVAL = 300_000

/** Number of failed reconnects after which a peer relay is tried instead. */
export const FAILOVER_THRESHOLD = 3

/** Number of failed reconnects, over two minutes or more, after which a relay may be gone for good. */
const LONG_OUTAGE_ATTEMPTS = 20

/** A relay that could serve pools. */
interface Candidate extends KnownPeer {
  isConnected: boolean
  sameBaseDomain: boolean
}

/**
 * Chooses which relays to connect to, and offers each only the pools that it is the address of. A
 * peer gets a pool only if a relay that serves the pool has named it.
 */
export class PeerNetwork {
  readonly #known: KnownPeers
  #knownCount = 0
  /** Relays that were asked for their peers. Other peer lists are ignored. */
  readonly #asked = new WeakSet<RelayConnection>()
  readonly #failingOver = new WeakSet<RelayConnection>()
  #optimizing: Promise<void> = Promise.resolve()
  #discovery: ReturnType<typeof setInterval> | undefined

  constructor(
    private readonly state: RouterState,
    private readonly connections: RelayConnections,
  ) {
    this.#known = new KnownPeers(state)
    const { frames, listeners } = state
    frames.on('peers', (connection, { peers }) => void this.#handlePeers(connection, peers))
    listeners.reconnectFailed.add((connection) => void this.#handleFailure(connection))
  }

  get isDiscovering(): boolean {
    return this.#discovery !== undefined
  }

  /** The number of known peers at the last start. */
  get cachedCount(): number {
    return this.#knownCount
  }

  /**
   * Connects all pools to their relays, or to known peers if none can be reached. Does not wait long
   * for the others once one relay is connected. Never rejects.
   */
  async connectAll(): Promise<void> {
    const pools = this.#provablePools()
    if (!pools.length) return console.log('[PoolRouter] No pools configured')
    await this.#known.forgetStale()
    this.#knownCount = (await this.#known.all()).length

    const openings = Array.from(this.#poolIdsByRelay(pools), ([url, poolIds]) =>
      this.#opened(url, poolIds),
    )
    if (await Promise.any(openings).catch(() => undefined))
      await resolveWithin(this.state.config.headStart, Promise.allSettled(openings))
    else await this.#connectPeersOf(pools.map(idOf))

    this.requestPeersFromAll()
    if (openings.length > 1 || this.#uncovered().length) this.startPeerDiscovery()
    console.log('[PoolRouter] Pools without a relay:', this.#uncovered().length, 'of', pools.length)
  }

  /** Reconnects without waiting for the backoff delays. */
  networkMayBeBack(): void {
    if (this.state.connections.size) this.connections.retryNow()
    else if (this.state.poolConfigs.size) void this.connectAll()
  }

  /** Connects the pools that no connection serves or is about to authenticate. */
  async attachUnservedPools(): Promise<void> {
    const unserved = this.#provablePools().filter(({ id }) => !hasLiveConnection(this.state, id))
    const openings: Promise<boolean>[] = []
    for (const [url, poolIds] of this.#poolIdsByRelay(unserved)) {
      const known = this.#connectionTo(url)
      // A connection whose pools were all refused has no reconnect scheduled, so it must be
      // reopened here.
      const opensAnyway = known && (known.attempt || known.reconnectTimer)
      if (opensAnyway) for (const poolId of poolIds) offerPool(known, poolId)
      else openings.push(this.#connect(url, poolIds))
    }
    await Promise.all(openings)
  }

  /** Consolidates onto one relay if one serves all pools. Concurrent calls run in sequence. */
  optimizeConnections(peers: PeerEntry[]): Promise<void> {
    const known = peers.map(({ endpoints, poolIds = [] }) => ({ url: endpoints[0] ?? '', poolIds }))
    return this.#optimizeInTurn(known)
  }

  requestPeers(serverId: string): void {
    const connection = this.state.connections.get(serverId)
    if (!connection) return
    this.#asked.add(connection)
    sendFrame(connection, 'peers_request', {})
  }

  requestPeersFromAll(): void {
    for (const { serverId } of this.#connected()) this.requestPeers(serverId)
  }

  startPeerDiscovery(): void {
    if (this.#discovery || this.state.halted) return
    console.log(
      `[PoolRouter] Starting peer discovery (interval: ${PEER_DISCOVERY_INTERVAL / 1000}s)`,
    )
    this.#discovery = setInterval(() => {
      const asked = this.#connected().length
      if (!asked) return
      this.requestPeersFromAll()
      console.log('[PoolRouter] Asked for peers:', asked)
    }, PEER_DISCOVERY_INTERVAL)
  }

  stopPeerDiscovery(): void {
    if (!this.#discovery) return
    clearInterval(this.#discovery)
    this.#discovery = undefined
    console.log('[PoolRouter] Peer discovery stopped')
  }

  /**
   * Tries to replace a failing connection with known peers. Returns whether they now serve all its
   * pools.
   */
  async tryPeerFailover(failing: RelayConnection): Promise<boolean> {
    const needed = [...failing.pendingPoolAuth]
    if (!needed.length) return false
    console.log('[PoolRouter] Looking for peers in place of', failing.url)
    // A failing connection whose pools are only partly served elsewhere keeps retrying.
    if (!(await this.#connectPeersOf(needed)) || failing.status === 'connected') return false
    if (this.#isMeetingPlace(failing)) return false
    this.connections.remove(failing)
    return true
  }

  getCurrentBaseDomain(): string {
    // `location` is undefined in Node.
    const page = globalThis.location as Location | undefined
    const isHosted =
      page && !['localhost', '127.0.0.1'].includes(page.hostname) && page.protocol !== 'file:'
    return (isHosted && baseDomainOf(page.href)) || baseDomainOf(getDefaultServerUrl())
  }

  /** Handles a relay's peer list: stores it, and switches to a better relay if one is known. */
  async #handlePeers(connection: RelayConnection, entries: PeerEntry[]): Promise<void> {
    if (!this.#asked.delete(connection)) return
    const peers = await this.#known.remember(connection, entries)
    console.log('[PoolRouter] Peers named by', connection.url, peers.length)
    for (const { serverId, poolIds = [] } of peers)
      for (const poolId of poolIds) this.state.poolServers.add(poolId, serverId)
    try {
      await this.#optimizeInTurn(await this.#known.all())
    } catch (error) {
      console.warn('[PoolRouter] Connections not optimised:', error)
    }
  }

  async #handleFailure(connection: RelayConnection): Promise<void> {
    if (this.#endIfNeedless(connection)) return
    if (connection.reconnectAttempts >= LONG_OUTAGE_ATTEMPTS)
      this.#offerMailboxesElsewhere(connection)
    if (connection.reconnectAttempts < FAILOVER_THRESHOLD || this.#failingOver.has(connection))
      return
    this.#failingOver.add(connection)
    await this.tryPeerFailover(connection)
    this.#failingOver.delete(connection)
  }

  /**
   * Offers the mailboxes of a relay that may be gone for good to the relays of the other pools. Another
   * device of the account may have moved there, and could not tell us.
   */
  #offerMailboxesElsewhere(lost: RelayConnection): void {
    const pools = this.#provablePools()
    const homeless = pools.filter(
      ({ id, type }) => type === 'vault' && lost.pendingPoolAuth.has(id) && !this.#isCovered(id),
    )
    if (!homeless.length) return
    for (const { url } of this.#connected())
      if (pools.some(({ serverUrl }) => serverUrl === url))
        void this.#connect(url, homeless.map(idOf))
  }

  /** Stops trying to reach a peer once its pools are served by other relays. */
  #endIfNeedless(connection: RelayConnection): boolean {
    const isConfigured = this.#provablePools().some((pool) =>
      this.#relaysOf(pool).includes(connection.url),
    )
    const wanted = [...connection.pendingPoolAuth]
    const isNeedless = wanted.length > 0 && wanted.every((poolId) => this.#isCovered(poolId))
    if (isConfigured || !isNeedless || connection.status === 'connected') return false
    console.log('[PoolRouter] Peer no longer needed:', connection.url)
    this.connections.remove(connection)
    return true
  }

  /**
   * Connects other relays that may serve these pools, one after another, until all are served.
   * Returns whether they are.
   */
  async #connectPeersOf(poolIds: string[]): Promise<boolean> {
    const left = () => poolIds.filter((poolId) => !this.#isCovered(poolId))
    // The pool's own relay was given up if a peer took over from it, and may be back.
    const own = this.#poolIdsByRelay(this.#provablePools())
    const peers = [
      ...Array.from(own, ([url, served]) => ({ url, poolIds: served })),
      ...(await this.#known.all()),
    ]
    const served = (peer: KnownPeer) => {
      const offered = this.#withMailboxes(peer.poolIds)
      return left().filter((id) => offered.includes(id))
    }
    for (const peer of ranked(peers, (one, other) => served(other).length - served(one).length)) {
      const offered = served(peer)
      const present = this.#connectionTo(peer.url)
      if (!offered.length || (present && present.status !== 'connected')) continue
      console.log('[PoolRouter] Trying peer', peer.url)
      await resolveWithin(this.state.config.headStart, this.#connect(peer.url, offered))
    }
    return !left().length
  }

  /**
   * Adds the mailboxes that use the relay of one of these pools. Relays do not name them, but any peer
   * of that relay can take over their traffic too.
   */
  #withMailboxes(poolIds: string[]): string[] {
    const pools = this.#provablePools()
    const relays = pools
      .filter(({ id }) => poolIds.includes(id))
      .map((pool) => this.#relaysOf(pool)[0])
    const mailboxes = pools.filter(
      (pool) => pool.type === 'vault' && relays.includes(this.#relaysOf(pool)[0]),
    )
    return [...poolIds, ...mailboxes.map(idOf)]
  }

  #optimizeInTurn(peers: KnownPeer[]): Promise<void> {
    const move = this.#optimizing.then(() => this.#optimize(peers))
    this.#optimizing = move.catch(() => {})
    return move
  }

  async #optimize(peers: KnownPeer[]): Promise<void> {
    const need = this.#provablePools().map(idOf)
    if (need.length <= 1) return
    const [best, ...others] = this.#candidates(peers, need)
    console.log('[PoolRouter] Pools needed:', need.length, 'best relays:', best, others.slice(0, 2))
    if (!best || best.poolIds.length < need.length) return
    if (!(await this.#connect(best.url, need))) return
    // A peer may accept fewer pools than it advertises.
    const served = this.#connectionTo(best.url)
    if (served?.status !== 'connected') return
    for (const connection of this.#connected()) {
      if (connection === served) continue
      if (!connection.poolIds.every((poolId) => served.poolIds.includes(poolId))) continue
      if (this.#isMeetingPlace(connection)) continue
      console.log('[PoolRouter] Closing redundant connection', connection.url)
      this.connections.remove(connection)
    }
  }

  /** Returns the relays that serve some of the needed pools, best first. */
  #candidates(peers: KnownPeer[], need: string[]): Candidate[] {
    const base = this.getCurrentBaseDomain()
    const connected = this.#connected()
    const urls = new Set([...connected, ...peers].map(({ url }) => url))
    const candidates = Array.from(urls, (url) => {
      const named = [...connected, ...peers].filter((relay) => relay.url === url)
      return {
        url,
        poolIds: need.filter((id) => named.some(({ poolIds }) => poolIds.includes(id))),
        isConnected: connected.some((relay) => relay.url === url),
        sameBaseDomain: base !== '' && baseDomainOf(url) === base,
      }
    })
    return ranked(
      candidates.filter(({ poolIds }) => poolIds.length),
      (one, other) =>
        other.poolIds.length - one.poolIds.length ||
        Number(other.sameBaseDomain) - Number(one.sameBaseDomain) ||
        Number(other.isConnected) - Number(one.isConnected),
    )
  }

  /** Resolves with the connection once it serves some of the pools; otherwise rejects. */
  async #opened(url: string, poolIds: string[]): Promise<RelayConnection> {
    await this.#connect(url, poolIds)
    const connection = this.#connectionTo(url)
    if (connection?.status === 'connected') return connection
    throw new Error('Connection failed')
  }

  /** Returns whether the connection succeeded. */
  async #connect(url: string, poolIds: string[]): Promise<boolean> {
    try {
      await this.connections.connectToServer(url, poolIds)
      return true
    } catch (error) {
      console.warn('[PoolRouter] Not connected:', url, error)
      const connection = this.#connectionTo(url)
      if (connection) this.#endIfNeedless(connection)
      return false
    }
  }

  #poolIdsByRelay(pools: PoolConfig[]): Map<string, string[]> {
    const groups = new Map<string, string[]>()
    for (const pool of pools) {
      for (const url of this.#relaysOf(pool)) groups.set(url, [...(groups.get(url) ?? []), pool.id])
    }
    return groups
  }

  /** A mailbox pool without an address of its own uses the relay of the first pool. */
  #relaysOf(pool: PoolConfig): string[] {
    const pools = this.#provablePools()
    if (pool.serverUrl) return relaysOf(pool, pools)
    return pools.flatMap(({ serverUrl }) => serverUrl || []).slice(0, 1)
  }

  /** Whether other devices of the account may be at this relay only, as their mailbox has moved. */
  #isMeetingPlace({ url }: RelayConnection): boolean {
    const places = this.#provablePools().map((pool) => this.#relaysOf(pool))
    return places.some((urls) => urls.length > 1 && urls.includes(url))
  }

  #provablePools(): PoolConfig[] {
    return [...this.state.poolConfigs.values()].filter(poolSecret)
  }

  #uncovered(): PoolConfig[] {
    return this.#provablePools().filter(({ id }) => !this.#isCovered(id))
  }

  #isCovered(poolId: string): boolean {
    return this.#connected().some(({ poolIds }) => poolIds.includes(poolId))
  }

  #connected(): RelayConnection[] {
    return [...this.state.connections.values()].filter(({ status }) => status === 'connected')
  }

  #connectionTo(url: string): RelayConnection | undefined {
    return [...this.state.connections.values()].find((connection) => connection.url === url)
  }
}

const idOf = ({ id }: PoolConfig): string => id

const ranked = <Item>(items: Item[], order: (one: Item, other: Item) => number): Item[] =>
  [...items].sort(order)

/** Returns the last two labels of the URL's host name. */
function baseDomainOf(url: string): string {
  if (!URL.canParse(url)) return ''
  return new URL(url).hostname.split('.').slice(-2).join('.')
}
