/**
 * Whether to enable animations. False if the user prefers reduced motion, or in web views that
 * never report the end of an animation, where Ionic would wait forever.
 */
export function canAnimate(): boolean {
  try {
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return false
    const probe = document.createElement('div').animate({ opacity: [0, 1] }, 1)
    const hasEnd = probe.finished instanceof Promise
    // Cancelling rejects `finished`; avoid an unhandled rejection.
    probe.finished.catch(() => {})
    probe.cancel()
    return hasEnd
  } catch {
    return false
  }
}
