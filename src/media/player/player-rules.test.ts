/*
 * Checks three player rules without an engine: where a next or previous press leads, which
 * position is shown while the shell catches up with a seek, and what a call does to the music. The
 * first two are plain function calls, while the bridge carries state between steps, so its cases
 * play a call from start to end.
 */
import { expect, test } from 'vitest'
import { shownShellPosition } from '../shell/shown-shell-position'
import { CallPlayerBridge } from './call-player-bridge'
import { chapterOrQueueStep } from './chapter-or-queue-step'

const seekTo = (ms: number) => ({ kind: 'seek', ms })
/**
 * Out of order and with two unusable entries; the cases expect the same steps as for 0, 30000 and
 * 60000.
 */
const CHAPTERS = [60_000, 0, 30_000, NaN, -1]

// Going back depends on how far into a chapter the position is: 34000 returns to that chapter's
// start at 30000, but 32000 goes on to the one before, at 0.
test.each([
  ['next', 10_000, CHAPTERS, seekTo(30_000)],
  ['next', 60_000, CHAPTERS, undefined],
  ['previous', 34_000, CHAPTERS, seekTo(30_000)],
  ['previous', 32_000, CHAPTERS, seekTo(0)],
  ['previous', 70_000, CHAPTERS, seekTo(60_000)],
  ['previous', 2000, CHAPTERS, seekTo(0)],
  ['previous', 2000, [5000], undefined],
  ['next', 0, [], undefined],
] as const)('"%s" at %d ms goes to the right chapter', (direction, position, chapters, step) => {
  expect(chapterOrQueueStep(direction, position, false, chapters)).toEqual(step)
  expect(chapterOrQueueStep(direction, position, true, chapters)).toEqual({ kind: 'queue' })
})

test('shows the target of a seek until the shell comes close, or for 40 reports', () => {
  const pending = { targetMs: 60_000, waited: 0 }
  expect(shownShellPosition(pending, 58_500)).toEqual({ showMs: 58_500 })
  let shown = shownShellPosition(pending, 10_000)
  let reports = 1
  for (; shown.pending; reports++) {
    expect(shown.showMs).toBe(60_000)
    shown = shownShellPosition(shown.pending, 10_000)
  }
  // The first report is counted before the loop, so the target stays up for 39 reports and the
  // 40th gives way.
  expect([reports, shown.showMs]).toEqual([40, 10_000])
})

test.each([
  ['pauses and resumes', 'pause', true, false, ['pause', 'resume']],
  ['lowers the volume and raises it again', 'duck', true, false, ['duck', 'unduck']],
  ['leaves music alone that the user resumed in the call', 'pause', true, true, ['pause']],
  ['starts nothing that was silent', 'pause', false, false, []],
  ['leaves music alone that the user started in the call', 'pause', false, true, []],
] as const)('a call %s', (_, mode, wasPlaying, resumesInCall, expected) => {
  const done: string[] = []
  let isPlaying: boolean = wasPlaying
  let userStarts = 1
  const act = (name: string, plays: boolean) => {
    done.push(name)
    isPlaying = plays
  }
  const bridge = new CallPlayerBridge({
    isPlaying: () => isPlaying,
    userStarts: () => userStarts,
    pause: () => act('pause', false),
    resume: () => act('resume', true),
    canDuck: () => true,
    duck: (isDucked) => act(isDucked ? 'duck' : 'unduck', isPlaying),
  })
  bridge.step(true, mode)
  // Repeating a step within the call must not pause or lower the volume twice.
  bridge.step(true, mode)
  if (resumesInCall) {
    isPlaying = true
    userStarts++
    bridge.step(true, mode)
    // The next track follows by itself.
    bridge.step(true, mode)
  }
  bridge.step(false, mode)
  expect(done).toEqual(expected)
})
