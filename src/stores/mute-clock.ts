import { shallowRef } from 'vue'

export const MUTE_CLOCK_MS = 30_000

const now = shallowRef(Date.now())
let isRunning = false

/** From now on, screens notice a mute that runs out. */
export function startMuteClock(): void {
  if (isRunning) return
  isRunning = true
  setInterval(() => void (now.value = Date.now()), MUTE_CLOCK_MS)
}

/** `mutedUntil` is milliseconds. */
export const isMutedNow = (mutedUntil: number | null | undefined): boolean =>
  (mutedUntil ?? 0) > now.value
