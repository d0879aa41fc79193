/*
 * Reduces the states of all relays to one status for a pool, where the first matching rule wins.
 */
import type { ConnectionValue, PoolEntry } from '@/client/contract/types'

export type PoolRelayStatus = 'connected' | 'failed' | 'connecting' | 'disconnected'

/** Returns this device's connection status for a pool, across all relays. */
export function poolRelayStatus(
  { relays }: Pick<ConnectionValue, 'relays'>,
  { id, serverUrl }: Pick<PoolEntry, 'id' | 'serverUrl'>,
): PoolRelayStatus {
  // One online relay that carries the pool outweighs a refusal by another.
  if (relays.some(({ state, pools }) => state === 'online' && pools.includes(id)))
    return 'connected'
  if (relays.some(({ refused }) => refused?.includes(id))) return 'failed'
  const state = relays.find(({ url }) => url === serverUrl)?.state
  // An own server that is online without carrying the pool counts as disconnected.
  return state === 'connecting' || state === 'failed' ? state : 'disconnected'
}
