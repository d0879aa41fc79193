import { resolveWithin } from '@/protocol/time'
import type { CachedPeerRow, PoolConfig } from '@/storage/schema'
import { poolSecret, sendFrame } from './connection-helpers'
import type { RelayConnections } from './connections'
import type { PeerEntry } from './frames'
import { offerPool } from './pool-life'
import { hasLiveConnection } from './routing'
import { getDefaultServerUrl } from './runtime-config'
import type { RelayConnection, RouterState } from './router-state'

export const PEER_CACHE_MAX_AGE = 86_400_000
export const PEER_DISCOVERY_INTERVAL = 300_000

/** Number of failed reconnects after which a peer relay is tried instead. */
export const FAILOVER_THRESHOLD = 3

/** A relay that could serve pools. */
interface Candidate {
  url: string
  poolIds: string[]
  isConnected: boolean
  sameBaseDomain: boolean
}

/** Chooses which relays to connect to, among the configured ones and the peers they advertise. */
export class PeerNetwork {
  /** Peers loaded from the database that have not been used for optimisation yet. */
  #cachedPeers: PeerEntry[] = []
  readonly #failingOver = new WeakSet<RelayConnection>()
  readonly #waiters = new WeakMap<RelayConnection, (() => void)[]>()
  #optimizing: Promise<void> = Promise.resolve()
  #discovery: ReturnType<typeof setInterval> | undefined

  constructor(
    private readonly state: RouterState,
    private readonly connections: RelayConnections,
  ) {
    const { frames, listeners } = state
    frames.on('peers', (connection, { peers }) => void this.#handlePeers(connection, peers))
    listeners.lost.add((connection) => this.#releaseWaiters(connection))
    listeners.reconnectFailed.add((connection) => void this.#considerFailover(connection))
  }

  get isDiscovering(): boolean {
    return this.#discovery !== undefined
  }

  get cachedCount(): number {
    return this.#cachedPeers.length
  }

  /** Connects enough reachable relays to serve all pools. Never rejects. */
  async connectAll(): Promise<void> {
    const pools = this.#provablePools()
    if (!pools.length) return console.log('[PoolRouter] No pools configured')
    const poolIds = pools.map(idOf)
    const urls = new Set(pools.flatMap(({ serverUrl }) => serverUrl || []))
    await this.#loadCachedPeers()

    const tried = new Set<string>()
    const first =
      (await this.#firstToOpen(urls, poolIds, tried)) ??
      (await this.#firstToOpen(await this.#addressesOfPeers(poolIds, urls), poolIds, tried))
    if (!first) {
      console.error('[PoolRouter] No relay can be reached')
      return this.startPeerDiscovery()
    }
    if (!this.#uncovered().length) {
      console.log('[PoolRouter] All pools served by', first.url)
      return this.requestPeers(first.serverId)
    }
    console.log('[PoolRouter]', first.url, 'serves', first.poolIds.length, 'of', pools.length)
    await this.#followPeersOf(first)
    const left = this.#uncovered()
    if (!left.length) return console.log('[PoolRouter] All pools served')
    // Relays that were already tried keep reconnecting on their own.
    const own = new Set(
      left.map(({ serverUrl }) => serverUrl).filter((url) => url && !tried.has(url)),
    )
    await Promise.all(
      Array.from(own, (url) => {
        const group = left.filter(({ serverUrl }) => serverUrl === url)
        return this.#connect(url, group.map(idOf))
      }),
    )
    this.startPeerDiscovery()
  }

  /** Reconnects without waiting for the backoff delays. */
  networkMayBeBack(): void {
    if (this.state.connections.size) this.connections.retryNow()
    else if (this.state.poolConfigs.size) void this.connectAll()
  }

  /** Connects the pools that no connection serves or is about to authenticate. */
  async attachUnservedPools(): Promise<void> {
    const openings: Promise<boolean>[] = []
    for (const { id, serverUrl } of this.#provablePools()) {
      if (hasLiveConnection(this.state, id)) continue
      // A mailbox pool without a URL can use any relay.
      const url = serverUrl || this.#connected()[0]?.url
      if (!url) continue
      const known = this.#connectionTo(url)
      // A connection whose pools were all refused has no reconnect scheduled, so it must be
      // reopened here.
      const opensAnyway = known && (known.attempt || known.reconnectTimer)
      if (opensAnyway) offerPool(known, id)
      else openings.push(this.#connect(url, [id]))
    }
    await Promise.all(openings)
  }

  /** Consolidates onto one relay if one serves all pools. Concurrent calls run in sequence. */
  optimizeConnections(peers: PeerEntry[]): Promise<void> {
    const move = this.#optimizing.then(() => this.#optimize(peers))
    this.#optimizing = move.catch(() => {})
    return move
  }

  requestPeers(serverId: string): void {
    const connection = this.state.connections.get(serverId)
    if (connection) sendFrame(connection, 'peers_request', {})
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

  /** Handles a relay's peer list: caches it, and switches to a better relay if it lists one. */
  async #handlePeers(connection: RelayConnection, entries: PeerEntry[]): Promise<void> {
    const peers = entries.map(withClientEndpoints)
    console.log('[PoolRouter] Peers named by', connection.url, peers.length)
    this.#noteServers(peers)
    const cachedAt = Date.now()
    const reachable = peers.filter(({ endpoints }) => endpoints.length)
    try {
      if (reachable.length)
        await this.state.db.saveCachedPeers(
          reachable.map((peer) => ({ ...peer, poolIds: peer.poolIds ?? [], cachedAt })),
        )
    } catch (error) {
      console.warn('[PoolRouter] Peers not remembered:', error)
    }
    await this.#tryOptimizing(peers)
    this.#releaseWaiters(connection)
  }

  /** Resolves the promises that are waiting for this connection's peer list. */
  #releaseWaiters(connection: RelayConnection): void {
    for (const release of this.#waiters.get(connection) ?? []) release()
    this.#waiters.delete(connection)
  }

  async #considerFailover(connection: RelayConnection): Promise<void> {
    if (connection.reconnectAttempts < FAILOVER_THRESHOLD || this.#failingOver.has(connection))
      return
    this.#failingOver.add(connection)
    await this.tryPeerFailover(connection)
    this.#failingOver.delete(connection)
  }

  /**
   * Tries to replace a failing connection with cached peers. Returns whether they now serve all its
   * pools.
   */
  async tryPeerFailover(failing: RelayConnection): Promise<boolean> {
    const peers = await this.#freshPeers()
    const needed = failing.pendingPoolAuth.size
      ? [...failing.pendingPoolAuth]
      : this.#provablePools().map(idOf)
    const useful = ranked(
      peers.filter((peer) => countServedPools(peer, needed) > 0),
      (one, other) => countServedPools(other, needed) - countServedPools(one, needed),
    )
    if (!useful.length) {
      console.log('[PoolRouter] No peer can take over from', failing.url)
      return false
    }
    for (const { endpoints } of useful) {
      const url = endpoints[0]!
      if (url === failing.url || this.#connectionTo(url)) continue
      console.log('[PoolRouter] Trying peer', url, 'in place of', failing.url)
      if (!(await this.#connect(url, needed))) continue
      if (failing.status === 'connected') return false
      // Drop the failing connection only if all its pools are served elsewhere; otherwise it keeps
      // retrying.
      if (!needed.every((poolId) => this.#isCovered(poolId))) continue
      this.connections.remove(failing)
      return true
    }
    console.log('[PoolRouter] No peer took over all pools of', failing.url)
    return false
  }

  getCurrentBaseDomain(): string {
    // `location` is undefined in Node.
    const page = globalThis.location as Location | undefined
    const isHosted =
      page && !['localhost', '127.0.0.1'].includes(page.hostname) && page.protocol !== 'file:'
    return (isHosted && baseDomainOf(page.href)) || baseDomainOf(getDefaultServerUrl())
  }

  /**
   * Returns the first relay to connect, offering each all pools. Attempts are staggered, so a
   * stalled relay does not block the rest.
   */
  async #firstToOpen(
    urls: Iterable<string>,
    poolIds: string[],
    tried: Set<string>,
  ): Promise<RelayConnection | undefined> {
    const openings: Promise<RelayConnection>[] = []
    const first = () => Promise.any(openings).catch(() => undefined)
    for (const url of urls) {
      tried.add(url)
      openings.push(this.#opened(url, poolIds))
      const connection = await resolveWithin(this.state.config.headStart, first())
      if (connection) return connection
    }
    return first()
  }

  async #opened(url: string, poolIds: string[]): Promise<RelayConnection> {
    await this.#connect(url, poolIds)
    const connection = this.#connectionTo(url)
    if (connection?.status === 'connected') return connection
    throw new Error('Connection failed')
  }

  async #followPeersOf(connection: RelayConnection): Promise<void> {
    const cached = this.#cachedPeers.splice(0)
    this.requestPeers(connection.serverId)
    const followed = cached.length ? this.#tryOptimizing(cached) : this.#nextPeers(connection)
    await resolveWithin(this.state.config.peersTimeout, followed)
  }

  /** Resolves once this connection's peer list has been processed, or the connection is lost. */
  #nextPeers(connection: RelayConnection): Promise<void> {
    return new Promise((resolve) => {
      this.#waiters.set(connection, [...(this.#waiters.get(connection) ?? []), resolve])
    })
  }

  async #tryOptimizing(peers: PeerEntry[]): Promise<void> {
    try {
      await this.optimizeConnections(peers)
    } catch (error) {
      console.warn('[PoolRouter] Connections not optimised:', error)
    }
  }

  async #optimize(peers: PeerEntry[]): Promise<void> {
    const need = this.#provablePools().map(idOf)
    if (need.length <= 1) return
    const [best, ...others] = this.#candidates(peers, need)
    console.log('[PoolRouter] Pools needed:', need.length, 'best relays:', best, others.slice(0, 2))
    if (!best || best.poolIds.length < need.length) return
    if (!best.isConnected) {
      console.log('[PoolRouter] Moving to', best.url)
      if (!(await this.#connect(best.url, best.poolIds))) return
    }
    // A peer may accept fewer pools than it advertises.
    const served = this.#connectionTo(best.url)
    if (served?.status !== 'connected') return
    for (const connection of this.#connected()) {
      if (connection === served) continue
      if (!connection.poolIds.every((poolId) => served.poolIds.includes(poolId))) continue
      console.log('[PoolRouter] Closing redundant connection', connection.url)
      this.connections.remove(connection)
    }
  }

  /** Returns the relays that serve some of the needed pools, best first. */
  #candidates(peers: PeerEntry[], need: string[]): Candidate[] {
    const base = this.getCurrentBaseDomain()
    const candidate = (url: string, poolIds: string[], isConnected: boolean): Candidate => ({
      url,
      poolIds: need.filter((poolId) => poolIds.includes(poolId)),
      isConnected,
      sameBaseDomain: base !== '' && baseDomainOf(url) === base,
    })
    const open = [...this.state.connections.values()].filter(
      ({ status }) => status === 'connected' || status === 'authenticating',
    )
    const named = peers.filter(
      ({ endpoints: [url] }) => url && !open.some((connection) => connection.url === url),
    )
    const candidates = [
      ...open.map(({ url, poolIds }) => candidate(url, poolIds, true)),
      ...named
        .map(({ endpoints, poolIds = [] }) => candidate(endpoints[0]!, poolIds, false))
        .filter(({ poolIds }) => poolIds.length),
    ]
    return ranked(
      candidates,
      (one, other) =>
        other.poolIds.length - one.poolIds.length ||
        Number(other.sameBaseDomain) - Number(one.sameBaseDomain) ||
        Number(other.isConnected) - Number(one.isConnected),
    )
  }

  /** Loads the cached peers and deletes the expired ones. */
  async #loadCachedPeers(): Promise<void> {
    this.#cachedPeers = await this.#freshPeers()
    this.#noteServers(this.#cachedPeers)
    console.log('[PoolRouter] Remembered peers:', this.#cachedPeers.length)
    await this.state.db.clearStalePeers(PEER_CACHE_MAX_AGE).catch(() => {})
  }

  async #addressesOfPeers(poolIds: string[], configured: ReadonlySet<string>): Promise<string[]> {
    const peers = await this.#freshPeers()
    return peers
      .filter((peer) => countServedPools(peer, poolIds) > 0)
      .map(({ endpoints }) => endpoints[0]!)
      .filter((url) => !configured.has(url))
  }

  /** Returns the cached peers that have an endpoint and are at most a day old. */
  async #freshPeers(): Promise<PeerEntry[]> {
    try {
      // The cast is safe: only `handlePeers` writes these rows.
      const rows = (await this.state.db.getCachedPeers()) as (CachedPeerRow & PeerEntry)[]
      const oldest = Date.now() - PEER_CACHE_MAX_AGE
      return rows
        .filter(({ cachedAt, endpoints }) => cachedAt >= oldest && endpoints?.length)
        .map(withClientEndpoints)
    } catch (error) {
      console.warn('[PoolRouter] Remembered peers could not be read:', error)
      return []
    }
  }

  #noteServers(peers: PeerEntry[]): void {
    for (const { serverId, poolIds = [] } of peers)
      for (const poolId of poolIds)
        if (this.state.poolConfigs.has(poolId)) this.state.poolServers.add(poolId, serverId)
  }

  /** Returns whether the connection succeeded. */
  async #connect(url: string, poolIds: string[]): Promise<boolean> {
    try {
      await this.connections.connectToServer(url, poolIds)
      return true
    } catch (error) {
      console.warn('[PoolRouter] Not connected:', url, error)
      return false
    }
  }

  #provablePools() {
    return [...this.state.poolConfigs.values()].filter(poolSecret)
  }

  #uncovered() {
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

/**
 * Rewrites a peer's endpoints for client use: relays connect to each other at "/peer", clients at
 * "/ws".
 */
const withClientEndpoints = (peer: PeerEntry): PeerEntry => ({
  ...peer,
  endpoints: peer.endpoints.map((url) => url.replace(/\/peer$/, '/ws')),
})

const idOf = ({ id }: PoolConfig): string => id

const countServedPools = ({ poolIds = [] }: PeerEntry, needed: string[]): number =>
  needed.filter((poolId) => poolIds.includes(poolId)).length

const ranked = <Item>(items: Item[], order: (one: Item, other: Item) => number): Item[] =>
  [...items].sort(order)

/** Returns the last two labels of the URL's host name. */
function baseDomainOf(url: string): string {
  if (!URL.canParse(url)) return ''
  return new URL(url).hostname.split('.').slice(-2).join('.')
}
