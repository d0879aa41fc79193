import { shallowRef } from 'vue'

export const MUTE_CLOCK_MS = 30_000

const now = shallowRef(Date.now())
let isRunning = false

/** Starts the clock that makes `isMutedNow` update reactively when a mute expires. */
export function startMuteClock(): void {
  if (isRunning) return
  isRunning = true
  setInterval(() => void (now.value = Date.now()), MUTE_CLOCK_MS)
}

/** Whether a mute that ends at `mutedUntil` (in milliseconds) is still in effect. */
export const isMutedNow = (mutedUntil: number | null | undefined): boolean =>
  (mutedUntil ?? 0) > now.value
