/** A hidden page draws no pictures, so nothing may wait for the next one alone. */
const LONGEST_WAIT_MS = 100

export interface FrameWork {
  /** Has the work done before the next picture is drawn: once, however often this is called. */
  ask: () => void
  cancel: () => void
}

export function onceInFrame(work: () => void): FrameWork {
  let cancel: (() => void) | undefined
  const run = () => {
    cancel?.()
    work()
  }
  return {
    ask() {
      if (cancel) return
      const timer = setTimeout(run, LONGEST_WAIT_MS)
      // There are no pictures in Node.
      const frame = globalThis.requestAnimationFrame?.(run)
      cancel = () => {
        cancel = undefined
        clearTimeout(timer)
        if (frame !== undefined) cancelAnimationFrame(frame)
      }
    },
    cancel: () => cancel?.(),
  }
}
