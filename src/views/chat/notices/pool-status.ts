import type { ConnectionValue, PoolEntry } from '@/client/contract/types'

export type PoolRelayStatus = 'connected' | 'failed' | 'connecting' | 'disconnected'

/** How this device stands with the relays of a pool. */
export function poolRelayStatus(
  { relays }: Pick<ConnectionValue, 'relays'>,
  { id, serverUrl }: Pick<PoolEntry, 'id' | 'serverUrl'>,
): PoolRelayStatus {
  if (relays.some(({ state, pools }) => state === 'online' && pools.includes(id)))
    return 'connected'
  if (relays.some(({ refused }) => refused?.includes(id))) return 'failed'
  const state = relays.find(({ url }) => url === serverUrl)?.state
  return state === 'connecting' || state === 'failed' ? state : 'disconnected'
}
