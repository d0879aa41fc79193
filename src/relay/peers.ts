import { atMost } from '@/protocol/time'
import type { CachedPeerRow, PoolConfig } from '@/storage/schema'
import { hasLiveConnection, poolSecret, sendFrame } from './carriers'
import type { PeerEntry } from './frames'
import { getDefaultServerUrl } from './runtime-config'
import type { RelayConnection, RouterState } from './state'

export const PEER_CACHE_MAX_AGE = 86_400_000
export const PEER_DISCOVERY_INTERVAL = 300_000

/** What the peer network asks of its siblings. */
export interface PeerCalls {
  connectToServer(url: string, poolIds: string[]): Promise<void>
  /** Closes a connection for good. */
  remove(connection: RelayConnection): void
}

/** A relay that could serve pools. */
interface Candidate {
  url: string
  poolIds: string[]
  isConnected: boolean
  sameBaseDomain: boolean
}

/** Decides which relays to be connected to: the configured ones, and others that they name. */
export class PeerNetwork {
  /** Remembered peers that no optimisation has seen yet. */
  #cachedPeers: PeerEntry[] = []
  readonly #waiters = new WeakMap<RelayConnection, (() => void)[]>()
  #optimizing: Promise<void> = Promise.resolve()
  #discovery: ReturnType<typeof setInterval> | undefined

  constructor(
    private readonly state: RouterState,
    private readonly calls: PeerCalls,
  ) {}

  get isDiscovering(): boolean {
    return this.#discovery !== undefined
  }

  get cachedCount(): number {
    return this.#cachedPeers.length
  }

  /** Connects the relays that serve all pools, as far as they can be reached. Never fails. */
  async connectAll(): Promise<void> {
    const pools = this.#provablePools()
    if (!pools.length) return console.log('[PoolRouter] No pools configured')
    const poolIds = pools.map(idOf)
    const urls = new Set(pools.flatMap(({ serverUrl }) => serverUrl || []))
    await this.#recallPeers()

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
    // Relays that were tried go on by themselves.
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

  /** Connects the pools that no connection serves, or will ask to. */
  async attachUnservedPools(): Promise<void> {
    const openings: Promise<boolean>[] = []
    for (const { id, serverUrl } of this.#provablePools()) {
      if (hasLiveConnection(this.state, id)) continue
      // A mailbox without an address may live on any relay.
      const url = serverUrl || this.#connected()[0]?.url
      if (!url) continue
      const known = this.#connectionTo(url)
      // After a plain refusal nobody opens the connection again.
      const opensAnyway = known && (known.attempt || known.reconnectTimer)
      if (opensAnyway) known.pendingPoolAuth.add(id)
      else openings.push(this.#connect(url, [id]))
    }
    await Promise.all(openings)
  }

  /** Moves to the fewest relays that serve all pools; one such move after the other. */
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

  /** A relay named its peers: they are remembered, and may take over. */
  async takePeers(connection: RelayConnection, entries: PeerEntry[]): Promise<void> {
    const peers = entries.map(asClient)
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
    this.releaseWaiters(connection)
  }

  /** Those who wait for this connection's peers go on. */
  releaseWaiters(connection: RelayConnection): void {
    for (const release of this.#waiters.get(connection) ?? []) release()
    this.#waiters.delete(connection)
  }

  /** Whether remembered peers took over all pools of a connection that cannot be opened. */
  async tryPeerFailover(failing: RelayConnection): Promise<boolean> {
    const peers = await this.#freshPeers()
    const needed = failing.pendingPoolAuth.size
      ? [...failing.pendingPoolAuth]
      : this.#provablePools().map(idOf)
    const useful = ranked(
      peers.filter((peer) => countOf(peer, needed) > 0),
      (one, other) => countOf(other, needed) - countOf(one, needed),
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
      // It goes only when others serve all its pools; otherwise it keeps trying for the rest.
      if (!needed.every((poolId) => this.#isCovered(poolId))) continue
      this.calls.remove(failing)
      return true
    }
    console.log('[PoolRouter] No peer took over all pools of', failing.url)
    return false
  }

  getCurrentBaseDomain(): string {
    // Node has no location.
    const page = globalThis.location as Location | undefined
    const isHosted =
      page && !['localhost', '127.0.0.1'].includes(page.hostname) && page.protocol !== 'file:'
    return (isHosted && baseDomainOf(page.href)) || baseDomainOf(getDefaultServerUrl())
  }

  /** The first of these relays that opens; each is offered all pools. Silent ones hold up no other. */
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
      const connection = await atMost(this.state.config.headStart, first())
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
    await atMost(this.state.config.peersTimeout, followed)
  }

  /** Waits until this connection's peers were looked at, or it is lost. */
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
    // What a peer claims to serve and what it accepted may differ.
    const served = this.#connectionTo(best.url)
    if (served?.status !== 'connected') return
    for (const connection of this.#connected()) {
      if (connection === served) continue
      if (!connection.poolIds.every((poolId) => served.poolIds.includes(poolId))) continue
      console.log('[PoolRouter] Closing redundant connection', connection.url)
      this.calls.remove(connection)
    }
  }

  /** Relays that serve some of the pools, the best first. */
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

  /** Loads the remembered peers, and drops those that are too old. */
  async #recallPeers(): Promise<void> {
    this.#cachedPeers = await this.#freshPeers()
    this.#noteServers(this.#cachedPeers)
    console.log('[PoolRouter] Remembered peers:', this.#cachedPeers.length)
    await this.state.db.clearStalePeers(PEER_CACHE_MAX_AGE).catch(() => {})
  }

  async #addressesOfPeers(poolIds: string[], configured: ReadonlySet<string>): Promise<string[]> {
    const peers = await this.#freshPeers()
    return peers
      .filter((peer) => countOf(peer, poolIds) > 0)
      .map(({ endpoints }) => endpoints[0]!)
      .filter((url) => !configured.has(url))
  }

  /** Remembered peers with an address, none older than a day. */
  async #freshPeers(): Promise<PeerEntry[]> {
    try {
      // `takePeers` alone writes these rows.
      const rows = (await this.state.db.getCachedPeers()) as (CachedPeerRow & PeerEntry)[]
      const oldest = Date.now() - PEER_CACHE_MAX_AGE
      return rows
        .filter(({ cachedAt, endpoints }) => cachedAt >= oldest && endpoints?.length)
        .map(asClient)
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

  /** Answers whether the relay could be connected. */
  async #connect(url: string, poolIds: string[]): Promise<boolean> {
    try {
      await this.calls.connectToServer(url, poolIds)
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

/** Relays call each other at "/peer", clients call them at "/ws". */
const asClient = (peer: PeerEntry): PeerEntry => ({
  ...peer,
  endpoints: peer.endpoints.map((url) => url.replace(/\/peer$/, '/ws')),
})

const idOf = ({ id }: PoolConfig): string => id

const countOf = ({ poolIds = [] }: PeerEntry, needed: string[]): number =>
  needed.filter((poolId) => poolIds.includes(poolId)).length

const ranked = <Item>(items: Item[], order: (one: Item, other: Item) => number): Item[] =>
  [...items].sort(order)

/** The last two labels of an address's host. */
function baseDomainOf(url: string): string {
  if (!URL.canParse(url)) return ''
  return new URL(url).hostname.split('.').slice(-2).join('.')
}
