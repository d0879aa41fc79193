import { shallowRef } from 'vue'
import { clockOffsets, relayTimeNow } from '@/storage/messages/relay-clock'

export const MUTE_CLOCK_MS = 30_000

// The end of a mute is shared with other devices and members, whose own clocks may differ.
const now = shallowRef(relayTimeNow())
let isRunning = false

/** Starts the clock that makes `isMutedNow` update reactively when a mute expires. */
export function startMuteClock(): void {
  if (isRunning) return
  isRunning = true
  const tick = () => void (now.value = relayTimeNow())
  setInterval(tick, MUTE_CLOCK_MS)
  clockOffsets.onCorrected(tick)
}

/** Whether a mute that ends at `mutedUntil` (in milliseconds) is still in effect. */
export const isMutedNow = (mutedUntil: number | null | undefined): boolean =>
  (mutedUntil ?? 0) > now.value
