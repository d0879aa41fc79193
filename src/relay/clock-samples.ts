import { nowMicroseconds } from '@/protocol/time'
import { clockOffsets } from '@/storage/messages/relay-clock'
import { connectionForPool } from './routing'
import type { RelayConnection, RouterState } from './router-state'

/** Measures the relays' clocks from the times in their replies. */
export function sampleRelayClocks(state: RouterState): void {
  state.listeners.reply.add((connection, { t2, t3 }, t1) => {
    if (!t1 || !t2 || !t3) return
    const sample = { t1, t2, t3, t4: nowMicroseconds() }
    clockOffsets.noteRelaySample(sample, connection.url, chatPrefixes(state, connection))
  })
}

/** Returns how the ids begin of the chats whose traffic the connection carries. */
function chatPrefixes(state: RouterState, connection: RelayConnection): string[] {
  const pools = [...state.poolConfigs.values()]
  return pools.flatMap((pool) => {
    const { id, slug, name } = pool
    if (connectionForPool(state, id) !== connection) return []
    // The ids of older chats begin with the pool's name, but another pool's slug comes first.
    const isNamed =
      name !== slug &&
      pools.every((each) => each === pool || ![each.slug, each.name].includes(name))
    return isNamed ? [slug, name] : [slug]
  })
}
