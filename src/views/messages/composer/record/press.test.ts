/*
 * Plays lists of events through the press state machine and compares the effects it asks for, in
 * order, with an expected string. No timers or DOM are involved: the hold time and the pointer's
 * offsets are plain numbers in the events.
 */
import { expect, test } from 'vitest'
import { beginPress, type PressEvent, type RecordMode, stepPress } from './press'

const held: PressEvent = { type: 'held' }
const started: PressEvent = { type: 'started' }
const taken: PressEvent = { type: 'taken' }
/**
 * One millisecond below `TAP_MS`, so it is a tap unless the pointer has moved.
 */
const tap: PressEvent = { type: 'released', heldMs: 249 }
const release: PressEvent = { type: 'released', heldMs: 2000 }
const move = (x: number, y: number): PressEvent => ({ type: 'moved', x, y })

function play(mode: RecordMode, events: PressEvent[], isStray?: boolean): string {
  let [press, effect] = beginPress(mode, isStray)
  const effects = [effect]
  for (const event of events) {
    ;[press, effect] = stepPress(press, event)
    effects.push(effect)
  }
  // "open" means that the press still waits for an event, as when the button is released while the
  // recording is starting.
  return [...effects.filter(Boolean), press.isOver ? 'over' : 'open'].join(' ')
}

// Offsets lie just past their limits: -11 counts as movement, -81 cancels and -61 locks. Voice
// rows begin with "start" because a voice press starts recording at once, while a note waits for
// `held`. Events listed after the end of a press must add no effect.
test.each<[string, RecordMode, PressEvent[], string]>([
  ['hold and release', 'voice', [started, release], 'start send over'],
  ['hold a note and release', 'note', [held, started, release], 'start send over'],
  ['release before it has started', 'voice', [release], 'start open'],
  ['start after the release', 'voice', [release, started], 'start send over'],
  ['tap', 'voice', [tap], 'start switch-mode over'],
  ['tap a running recording', 'voice', [started, tap], 'start switch-mode over'],
  ['start after a tap', 'voice', [tap, started], 'start switch-mode over'],
  ['tap in note mode', 'note', [tap, held], 'switch-mode over'],
  ['swipe quickly in note mode', 'note', [move(-11, 0), tap, held], 'over'],
  ['swipe quickly in voice mode', 'voice', [started, move(-90, 0), tap], 'start cancel over'],
  ['slide left', 'voice', [started, move(-81, 0), release], 'start cancel over'],
  ['slide left and back', 'voice', [started, move(-81, 0), move(0, 0), release], 'start send over'],
  ['slide up', 'voice', [started, move(0, -61), release], 'start lock over'],
  ['slide up before the start', 'note', [held, move(0, -61), started], 'start lock over'],
  ['lose the pointer', 'voice', [started, taken], 'start keep over'],
  ['lose the pointer before the start', 'note', [held, taken, started], 'start keep over'],
  ['lose the pointer before holding', 'note', [taken, held], 'over'],
])('%s', (_, mode, events, expected) => {
  expect(play(mode, events)).toBe(expected)
})

test('takes a press right after a click on another button only for a hold, never for a tap', () => {
  // A stray voice press does not start on pointer down, so a tap leaves nothing to undo and must
  // not switch the mode either.
  expect(play('voice', [tap, held], true)).toBe('over')
  expect(play('voice', [held, started, release], true)).toBe('start send over')
})
