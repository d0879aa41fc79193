/** Some web views never end an animation; the kit would wait for it. And some people want none. */
export function canAnimate(): boolean {
  try {
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return false
    const probe = document.createElement('div').animate({ opacity: [0, 1] }, 1)
    const hasEnd = probe.finished instanceof Promise
    // A cancelled animation ends in a failure that nobody waits for.
    probe.finished.catch(() => {})
    probe.cancel()
    return hasEnd
  } catch {
    return false
  }
}
