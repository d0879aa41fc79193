import { onScopeDispose } from 'vue'
import type { Point } from './placement'

export const HOLD_MS = 500
const VIBRATION_MS = 50

/**
 * Calls back when a finger rests somewhere. Gives what is to be told of each touch that starts. Ends
 * with the scope that asked: nothing opens for what has gone.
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
      // Otherwise it counts as a tap on what has opened under the finger.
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
