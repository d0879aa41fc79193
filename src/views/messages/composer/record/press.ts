export type RecordMode = 'voice' | 'note'

/** A release sooner than this is a tap. A video note starts only after it. */
export const TAP_MS = 250
const MOVED_PX = 10
const LOCK_Y = -60
export const CANCEL_X = -80

/** One press on the record button, from the pointer going down until it is settled. */
export interface Press {
  mode: RecordMode
  recording: 'none' | 'starting' | 'running'
  /** "taken" means that the system took the pointer away, as for a scroll or an incoming call. */
  pointer: 'down' | 'released' | 'taken'
  /** The pointer's offset from where it went down, in pixels. */
  x: number
  y: number
  hasMoved: boolean
  /** Whether this may be a double click that began on another button. Then only holding counts. */
  isStray: boolean
  /** Whether the press has nothing left to decide. */
  isOver: boolean
}

export type PressEvent =
  | { type: 'held' | 'started' | 'taken' }
  | { type: 'moved'; x: number; y: number }
  | { type: 'released'; heldMs: number }

/**
 * What has to be done with the recording. "keep" is for one that lost its pointer: nobody decided to
 * send it or to throw it away.
 */
export type PressEffect = 'start' | 'lock' | 'send' | 'cancel' | 'keep' | 'switch-mode'

type Step = [press: Press, effect?: PressEffect | undefined]

export function beginPress(mode: RecordMode, isStray = false): Step {
  const press: Press = {
    mode,
    recording: 'none',
    pointer: 'down',
    x: 0,
    y: 0,
    hasMoved: false,
    isStray,
    isOver: false,
  }
  return mode === 'voice' && !isStray ? start(press) : [press]
}

/** Returns the press after an event, and what to do now. Events after its end change nothing. */
export function stepPress(press: Press, event: PressEvent): Step {
  if (press.isOver) return [press]
  switch (event.type) {
    case 'held':
      return press.recording === 'none' ? start(press) : [press]
    case 'started':
      return settle({ ...press, recording: 'running' })
    case 'moved': {
      const { x, y } = event
      const hasMoved = press.hasMoved || Math.abs(x) > MOVED_PX || Math.abs(y) > MOVED_PX
      return settle({ ...press, x, y, hasMoved })
    }
    case 'taken':
      return settle({ ...press, pointer: 'taken' })
    case 'released':
      if (event.heldMs < TAP_MS && !press.hasMoved)
        return press.isStray ? end(press) : end(press, 'switch-mode')
      return settle({ ...press, pointer: 'released' })
  }
}

const start = (press: Press): Step => [{ ...press, recording: 'starting' }, 'start']
const end = (press: Press, effect?: PressEffect): Step => [{ ...press, isOver: true }, effect]

/** Decides what becomes of the recording. While it is still starting, that has to wait. */
function settle(press: Press): Step {
  const { recording, pointer, x, y } = press
  if (recording === 'none' && pointer !== 'down') return end(press)
  if (recording !== 'running') return [press]
  if (pointer === 'taken') return end(press, 'keep')
  if (y < LOCK_Y) return end(press, 'lock')
  if (pointer === 'down') return [press]
  return end(press, x < CANCEL_X ? 'cancel' : 'send')
}
