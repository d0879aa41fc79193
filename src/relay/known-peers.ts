import { ConcurrencyLimiter } from '@/base/limiter'
import type { CachedPeerRow } from '@/storage/schema'
import type { PeerEntry } from './frames'
import type { RelayConnection, RouterState } from './router-state'

export const PEER_CACHE_MAX_AGE = 86_400_000
/** How many peers are kept from one relay. */
export const MAX_PEERS = 8

/** A relay that was named by another one. */
export interface KnownPeer {
  readonly url: string
  /** The pools that it may be offered. */
  readonly poolIds: string[]
}

type PeerRow = CachedPeerRow & PeerEntry & { poolIds: string[] }

/**
 * The relays that others have named in the last day, as stored in the database. A relay is believed
 * only about the pools that it serves itself: otherwise the maker of one followed link could name her
 * own relay for all pools.
 */
export class KnownPeers {
  /** Two relays may name the same peer at the same time. */
  readonly #changes = new ConcurrencyLimiter(1)

  constructor(private readonly state: RouterState) {}

  async all(): Promise<KnownPeer[]> {
    return (await this.#rows()).map(({ endpoints, poolIds }) => ({ url: endpoints[0]!, poolIds }))
  }

  /** Stores what a relay has named, and returns what of it can be used. */
  remember(by: RelayConnection, entries: PeerEntry[]): Promise<PeerEntry[]> {
    return this.#changes.run(() => this.#remember(by, entries))
  }

  async forgetStale(): Promise<void> {
    await this.state.db.clearStalePeers(PEER_CACHE_MAX_AGE).catch(() => {})
  }

  async #remember(by: RelayConnection, entries: PeerEntry[]): Promise<PeerEntry[]> {
    const isServed = (poolId: string) => by.poolIds.includes(poolId)
    const peers = entries
      .map((peer) => ({
        ...peer,
        endpoints: clientEndpointsOf(peer).slice(0, 1),
        poolIds: (peer.poolIds ?? []).filter(isServed),
      }))
      .filter(({ endpoints, poolIds }) => endpoints.length && poolIds.length)
      .slice(0, MAX_PEERS)
    const stored = await this.#rows()
    const cachedAt = Date.now()
    const rows = peers.map((peer) => {
      const known = stored.find(({ serverId }) => serverId === peer.serverId)
      // Another relay's knowledge of its own pools must not be lost.
      const others = known?.poolIds.filter((id) => !isServed(id)) ?? []
      if (!others.length) return { ...peer, cachedAt }
      const [url] = peer.endpoints
      return known?.endpoints[0] === url
        ? { ...peer, poolIds: [...others, ...peer.poolIds], cachedAt }
        : { ...peer, serverId: url!, cachedAt }
    })
    const written = new Set(rows.map(({ serverId }) => serverId))
    const earlier = stored
      .filter(({ serverId, poolIds }) => !written.has(serverId) && poolIds.every(isServed))
      .toSorted((one, other) => other.cachedAt - one.cachedAt)
    const surplus = earlier.slice(MAX_PEERS - rows.length).map(({ serverId }) => serverId)
    try {
      if (rows.length) await this.state.db.saveCachedPeers(rows)
      if (surplus.length) await this.state.db.cachedPeers.bulkDelete(surplus)
    } catch (error) {
      console.warn('[PoolRouter] Peers not remembered:', error)
    }
    return peers
  }

  async #rows(): Promise<PeerRow[]> {
    try {
      // The cast is safe: only `remember` writes these rows.
      const rows = (await this.state.db.getCachedPeers()) as (CachedPeerRow & PeerEntry)[]
      const oldest = Date.now() - PEER_CACHE_MAX_AGE
      return rows
        .filter(({ cachedAt, endpoints }) => cachedAt >= oldest && endpoints?.length)
        .map((row) => ({ ...row, endpoints: clientEndpointsOf(row), poolIds: row.poolIds ?? [] }))
    } catch (error) {
      console.warn('[PoolRouter] Remembered peers could not be read:', error)
      return []
    }
  }
}

/** Relays connect to each other at "/peer", and clients at "/ws". */
const clientEndpointsOf = ({ endpoints }: PeerEntry): string[] =>
  endpoints
    .map((url) => url.replace(/\/peer$/, '/ws'))
    .filter((url) => /^wss?:/.test(url) && URL.canParse(url))
