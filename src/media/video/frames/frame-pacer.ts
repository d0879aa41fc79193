export interface FramePacer<Frame> {
  push(frame: Frame): void
  stop(): void
  /** Counts since the pacer was made. A skipped frame was replaced before it could be drawn. */
  stats(): { arrived: number; drawn: number; skipped: number }
}

interface PacerDeps<Frame, Handle> {
  /** Calls back once, at the next refresh of the display. */
  schedule: (callback: () => void) => Handle
  cancel: (handle: Handle) => void
  draw: (frame: Frame) => void
}

/** Draws at most one frame for each refresh of the display: the newest. */
export function createFramePacer<Frame, Handle>({
  schedule,
  cancel,
  draw,
}: PacerDeps<Frame, Handle>): FramePacer<Frame> {
  const counts = { arrived: 0, drawn: 0, skipped: 0 }
  let waiting: Frame | undefined
  let refresh: { handle: Handle } | undefined

  function onRefresh(): void {
    refresh = undefined
    const frame = waiting
    if (frame === undefined) return
    waiting = undefined
    counts.drawn++
    draw(frame)
  }

  return {
    push(frame) {
      counts.arrived++
      if (waiting !== undefined) counts.skipped++
      waiting = frame
      refresh ??= { handle: schedule(onRefresh) }
    },
    stop() {
      if (refresh) cancel(refresh.handle)
      refresh = undefined
      waiting = undefined
    },
    stats: () => ({ ...counts }),
  }
}
