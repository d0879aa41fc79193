/** Fallback timeout, because a hidden page gets no animation frames. */
const LONGEST_WAIT_MS = 100

export interface FrameTask {
  /**
   * Schedules the work for the next animation frame. Repeated calls before then run it only once.
   */
  schedule: () => void
  cancel: () => void
}

export function oncePerFrame(work: () => void): FrameTask {
  let cancel: (() => void) | undefined
  const run = () => {
    cancel?.()
    work()
  }
  return {
    schedule() {
      if (cancel) return
      const timer = setTimeout(run, LONGEST_WAIT_MS)
      // Node has no requestAnimationFrame.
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
