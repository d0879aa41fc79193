/*
 * Turns the state of the network layer into the views for connection, diagnostics, pools and
 * route. Connection, pools and route are rebuilt when their source reports a change, while
 * diagnostics are polled by a timer. The conversion functions hold the rules: they reduce detailed
 * relay and routing facts to a few states that a consumer can show.
 */
import { omitNullish } from '@/base/values'
import type { PoolConfig } from '@/storage/schema'
import type {
  ConnectionValue,
  DiagnosticsValue,
  GuardValue,
  PoolEntry,
  RelayState,
  RouteValue,
} from '../../contract/types'
import type { DiagnosticsSource, RelayConnectionInfo, RouteSource } from '../deps'
import { rebuildOnChange, createParallelViewBuilder } from './view-builder'
import { deliverOnChange, requireChat, requireSource, type ViewWatcher } from './view-watcher'

const DIAGNOSTICS_PERIOD_MS = 1000

export const watchConnection: ViewWatcher<'connection'> = ({ connection }, _, deliver) => {
  const source = requireSource(connection, 'connection')
  return deliverOnChange(source, () => deliver(connectionViewOf(source.relays())))
}

export function connectionViewOf(relays: readonly RelayConnectionInfo[]): ConnectionValue {
  // The pool ids are copied, so a delivered value does not share its arrays with the source.
  // Refused pools and the last error appear only if there are any.
  const seen = relays.map((relay) => ({
    url: relay.url,
    state: relayState(relay),
    pools: [...relay.poolIds],
    ...(relay.refusedPoolIds.length && { refused: [...relay.refusedPoolIds] }),
    ...(relay.lastError && { error: relay.lastError }),
  }))
  // One relay that is online is enough for the whole connection to count as online.
  const online = seen.some(({ state }) => state === 'online')
  return { online, relays: seen, guard: pageGuard(online) }
}

function relayState(relay: RelayConnectionInfo): RelayState {
  const { status, isSilent, poolIds, refusedPoolIds } = relay
  // Must come first: a relay that is connected but silent shows as 'connecting', not as 'online'.
  if (isSilent) return 'connecting'
  // A connection is useless if the relay refused all of its pools.
  if (status === 'connected') return !poolIds.length && refusedPoolIds.length ? 'failed' : 'online'
  // Authentication still counts as connecting.
  if (status === 'connecting' || status === 'authenticating') return 'connecting'
  return status === 'failed' ? 'failed' : 'offline'
}

/** A page always receives directly; it has no keeper watching on its behalf. */
const pageGuard = (online: boolean): GuardValue =>
  online ? { state: 'direct', reason: 'none' } : { state: 'offline' }

/** Delivers a value every second, even if nothing changed. */
export const watchDiagnostics: ViewWatcher<'diagnostics'> = ({ diagnostics }, _, deliver) => {
  const deliverCurrent = () => deliver(diagnosticsOf(diagnostics))
  const timer = setInterval(deliverCurrent, DIAGNOSTICS_PERIOD_MS)
  // The interval fires only after its first second, so the first value is delivered by hand.
  deliverCurrent()
  return () => clearInterval(timer)
}

function diagnosticsOf(source: DiagnosticsSource | undefined): DiagnosticsValue {
  // Diagnostics work without a source: the consumer gets zeros instead of an error.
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

export const watchPools: ViewWatcher<'pools'> = ({ pools }, _, deliver) => {
  const source = requireSource(pools, 'pools')
  // The pools are read by the builder, while the conversion to entries happens on delivery, so the
  // key never reaches the consumer.
  const builds = createParallelViewBuilder(
    'pools',
    () => source.pools(),
    (rows) => deliver({ pools: rows.map(poolEntry) }),
  )
  return rebuildOnChange(builds, source)
}

/**
 * Converts a pool to its view entry. The key is omitted; it is fetched with the "pool.key" command.
 */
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

export const watchRoute: ViewWatcher<'route'> = ({ route }, params, deliver) => {
  const source = requireSource(route, 'route')
  const chat = requireChat('route', params)
  return deliverOnChange(source, () => deliver(routeViewOf(source, chat)))
}

export function routeViewOf(source: RouteSource, chat: string): RouteValue {
  // Both lists are read once, so the checks and the delivered value rest on the same state.
  const [serving, pending] = [source.serving(chat), source.pending(chat)]
  if (serving.length || pending.length)
    return { chat, serving, pending, ...(source.clocksDiffer(chat) && { clocksDiffer: true }) }
  // While the pools are unknown, an empty route has no reason yet. Giving one would report
  // 'no-pool' for a chat whose pool may simply not be known so far.
  if (!source.knowsPools()) return { chat, serving, pending }
  // Reached only with both lists empty. If the chat has a pool, it lacks a server; otherwise it
  // lacks the pool itself.
  return { chat, serving, pending, reason: source.poolOf(chat) ? 'no-server' : 'no-pool' }
}
