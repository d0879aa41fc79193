import { omitNullish } from '@/protocol/encoding'
import type { PoolConfig } from '@/storage/schema'
import type {
  ConnectionValue,
  DiagnosticsValue,
  GuardValue,
  PoolEntry,
  RelayState,
  RouteValue,
} from '../../contract/types'
import type { DiagnosticsSource, RelayFacts, RouteSource } from '../deps'
import { followWith, parallelBuilds } from './builds'
import { follow, requireChat, sourceOf, type View } from './start'

const DIAGNOSTICS_PERIOD_MS = 1000

export const watchConnection: View<'connection'> = ({ connection }, _, deliver) => {
  const source = sourceOf(connection, 'connection')
  return follow(source, () => deliver(connectionViewOf(source.relays())))
}

export function connectionViewOf(relays: readonly RelayFacts[]): ConnectionValue {
  const seen = relays.map((relay) => ({
    url: relay.url,
    state: relayState(relay),
    pools: [...relay.poolIds],
    ...(relay.refusedPoolIds.length && { refused: [...relay.refusedPoolIds] }),
    ...(relay.lastError && { error: relay.lastError }),
  }))
  const online = seen.some(({ state }) => state === 'online')
  return { online, relays: seen, guard: pageGuard(online) }
}

function relayState({ status, poolIds, refusedPoolIds }: RelayFacts): RelayState {
  // Open, and of no use.
  if (status === 'connected') return !poolIds.length && refusedPoolIds.length ? 'failed' : 'online'
  if (status === 'connecting' || status === 'authenticating') return 'connecting'
  return status === 'failed' ? 'failed' : 'offline'
}

/** A page receives by itself, without anybody who keeps guard for it. */
const pageGuard = (online: boolean): GuardValue =>
  online ? { state: 'direct', reason: 'none' } : { state: 'offline' }

/** Delivers every second, changed or not. */
export const watchDiagnostics: View<'diagnostics'> = ({ diagnostics }, _, deliver) => {
  const tell = () => deliver(diagnosticsOf(diagnostics))
  const timer = setInterval(tell, DIAGNOSTICS_PERIOD_MS)
  tell()
  return () => clearInterval(timer)
}

function diagnosticsOf(source: DiagnosticsSource | undefined): DiagnosticsValue {
  if (!source) return { receive: { queued: 0 }, history: { deferred: 0 } }
  const { blob, lanes } = source.lanes()
  return {
    receive: {
      queued: source.queued(),
      blob: { queued: blob, peak: blob },
      ...(lanes.length && { lanes }),
    },
    history: { deferred: source.deferred() },
  }
}

export const watchPools: View<'pools'> = ({ pools }, _, deliver) => {
  const source = sourceOf(pools, 'pools')
  const builds = parallelBuilds(
    'pools',
    () => source.pools(),
    (rows) => deliver({ pools: rows.map(poolEntry) }),
  )
  return followWith(builds, source)
}

/** A pool without its key, which is asked for by itself. */
const poolEntry = ({
  id,
  slug,
  name,
  serverUrl,
  type,
  icon,
  color,
  origin,
  createdAt,
}: PoolConfig): PoolEntry => ({
  id,
  slug,
  name,
  serverUrl,
  kind: type === 'vault' ? 'vault' : 'regular',
  ...omitNullish({ icon: icon || undefined, color: color || undefined, origin, createdAt }),
})

export const watchRoute: View<'route'> = ({ route }, params, deliver) => {
  const source = sourceOf(route, 'route')
  const chat = requireChat('route', params)
  return follow(source, () => deliver(routeViewOf(source, chat)))
}

export function routeViewOf(source: RouteSource, chat: string): RouteValue {
  const [serving, pending] = [source.serving(chat), source.pending(chat)]
  if (serving.length || pending.length) return { chat, serving, pending }
  return { chat, serving, pending, reason: source.poolOf(chat) ? 'no-server' : 'no-pool' }
}
