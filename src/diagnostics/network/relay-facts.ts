// The rows of the network view's cards about relays, pools and peers.

import type { ConnectionValue } from '@/client/contract/types'
import { i18n, translate as t } from '@/locales'
import type { PoolRouterDiagnostics } from '@/relay/connections'
import { PEER_DISCOVERY_INTERVAL } from '@/relay/peers'
import type { PoolAuditRow } from '@/relay/pool-audit'
import type { PoolRelayStatus } from '@/views/chat/notices/pool-status'
import { codeFact, type Fact, fact } from '../fact'
import { formatAge } from '../format-age'
import type { StoredPeer } from './use-router-snapshot'
import { shortText, timeText } from './value-texts'

/**
 * Twelve hours. `peerFacts` compares it with the time since a peer was cached.
 */
const STALE_PEER_MS = 12 * 3_600_000

/** The dot for each state word of a relay or a peer. Any other word counts as disconnected. */
const STATUS_OF_WORD = new Map<string, PoolRelayStatus>([
  ['online', 'connected'],
  ['connected', 'connected'],
  ['alive', 'connected'],
  ['connecting', 'connecting'],
  ['authenticating', 'connecting'],
  ['suspect', 'connecting'],
  ['failed', 'failed'],
])

/**
 * A missing word becomes the empty text, which the map does not hold, so it too ends as
 * disconnected.
 */
const statusOf = (word = ''): PoolRelayStatus => STATUS_OF_WORD.get(word) ?? 'disconnected'
/**
 * The count is passed twice: in the object it fills the placeholder of the text, and as the last
 * argument it selects the plural form.
 */
const counted = (key: string, count: number): string => i18n.global.t(key, { count }, count)

/**
 * Joining an empty list gives an empty text, which is turned into undefined so that the row for
 * refusals is hidden. The state is used twice, as the text shown and as the source of the dot.
 */
export const relayFacts = ({
  state,
  pools,
  refused,
  error,
}: ConnectionValue['relays'][number]): Fact[] => [
  { ...fact('network.status', state, 'relay-state'), status: statusOf(state) },
  fact('network.pools', counted('network.pools_authorized', pools.length)),
  codeFact('network.refused', refused?.join(', ') || undefined, 'relay-refused'),
  fact('network.last_error', error && shortText(error, 48), 'relay-error'),
]

/**
 * The label is cut to 16 characters, 13 of the ID and three dots, but the test ID keeps the full
 * server ID, so that servers with the same beginning stay distinct.
 */
export const socketFacts = ({ connections }: PoolRouterDiagnostics): Fact[] =>
  connections.map(({ serverId, subscriptions }) => ({
    label: shortText(serverId, 16),
    value: counted('network.subscriptions_count', subscriptions),
    testId: `conn-${serverId}`,
  }))

/**
 * The server IDs are listed only if there are at least two. With none or one, the row with the
 * count stands alone.
 */
export const coverageFacts = ({
  isReady,
  slug,
  serverUrl,
  servers,
}: PoolRouterDiagnostics['pools'][number]): Fact[] => [
  {
    ...fact('network.status', t(isReady ? 'network.ready' : 'network.not_ready')),
    status: isReady ? 'connected' : 'disconnected',
  },
  codeFact('network.slug', slug),
  codeFact('network.config_server', serverUrl),
  fact('network.known_servers', counted('network.servers_count', servers.length)),
  ...(servers.length > 1 ? servers : []).map((id) =>
    codeFact('network.server_id', shortText(id, 20)),
  ),
]

/**
 * An empty slug is shown as a dash, so the row stays visible.
 */
export const auditFacts = ({ slug, source, site, serverUrl, note, at }: PoolAuditRow): Fact[] => [
  fact('common.time', timeText(at)),
  codeFact('network.slug', slug || '—'),
  codeFact('network.pool_audit_source', source),
  codeFact('network.pool_audit_site', site),
  codeFact('network.config_server', serverUrl),
  fact('network.pool_audit_note', note),
]

/**
 * Memory and storage are counted separately: the router knows its cached peers, while the caller
 * passes the number of stored ones. The interval is kept in milliseconds and shown in seconds.
 */
export function discoveryFacts(router: PoolRouterDiagnostics, storedPeers: number): Fact[] {
  const discovery = router.peerDiscoveryActive
    ? t('network.discovery_active', { seconds: PEER_DISCOVERY_INTERVAL / 1000 })
    : t('network.discovery_inactive')
  return [
    fact('network.discovery', discovery),
    fact('network.in_memory_peers', router.cachedPeerCount),
    fact('network.indexeddb_cache', counted('network.peers_count', storedPeers)),
  ]
}

/**
 * Age overrides the dot but not the word. A peer cached 13 hours ago with the status "online"
 * still reads "online" and "13h ago", but its dot is that of a failed one. A peer without
 * `poolIds` counts as being in 0 pools.
 */
export function peerFacts({ endpoints, status, poolIds = [], cachedAt }: StoredPeer): Fact[] {
  const age = Date.now() - cachedAt
  return [
    codeFact('network.endpoints', endpoints.join(', ')),
    {
      ...fact('network.status', status ?? '—'),
      status: age > STALE_PEER_MS ? 'failed' : statusOf(status),
    },
    fact('network.pools', poolIds.length),
    fact('network.cached', `${formatAge(age)} ago`),
  ]
}
