let last = 0
let setBack = 0

/**
 * Returns a time (ms) for measuring pauses and ages. Unlike `Date.now`, it does not go back when the device's
 * clock is corrected, and unlike `performance.now`, it goes on while the device sleeps.
 */
export function steadyNow(): number {
  const now = Date.now()
  setBack += Math.max(0, last - now)
  last = now
  return now + setBack
}
