import { onScopeDispose } from 'vue'
import type { Point } from './placement'

export const HOLD_MS = 500
const VIBRATION_MS = 50

/**
 * Detects long presses. Returns a `touchstart` handler that calls `onHold` when a single finger
 * stays still. A pending press is cancelled when the calling effect scope ends.
 */
export function useLongPress(
  onHold: (at: Point, target: EventTarget) => void,
): (start: TouchEvent) => void {
  let touch: AbortController | undefined
  onScopeDispose(() => touch?.abort())

  return ({ touches: [finger, second] }) => {
    touch?.abort()
    if (!finger || second) return
    const current = (touch = new AbortController())
    const { signal } = current
    const at = { x: finger.clientX, y: finger.clientY }
    let isHeld = false

    const timer = setTimeout(() => {
      isHeld = true
      navigator.vibrate?.(VIBRATION_MS)
      onHold(at, finger.target)
    }, HOLD_MS)
    signal.addEventListener('abort', () => clearTimeout(timer))

    const end = (event: Event): void => {
      // Otherwise lifting the finger would click whatever has opened under it.
      if (isHeld && event.type === 'touchend') event.preventDefault()
      current.abort()
    }
    const moved = (): void => {
      if (!isHeld) current.abort()
    }
    window.addEventListener('touchmove', moved, { signal, passive: true })
    window.addEventListener('touchend', end, { signal, passive: false })
    window.addEventListener('touchcancel', end, { signal })
  }
}
