/** Some web views never end an animation; the kit would wait for it. */
export function canAnimate(): boolean {
  try {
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
