import { nowMicroseconds } from '@/protocol/time'
import { clockOffsets } from '@/storage/messages/relay-clock'
import type { RouterState } from './router-state'

/** Measures the relays' clocks from the times in their replies. */
export function sampleRelayClocks({ listeners }: RouterState): void {
  listeners.reply.add((_, { t2, t3 }, t1) => {
    if (t1 && t2 && t3) clockOffsets.noteRelaySample({ t1, t2, t3, t4: nowMicroseconds() })
  })
}
