/*
 * Checks the pure parts of link monitoring without a connection or a real clock: statistics become
 * a grade, grades move a bitrate ladder, and relay error codes become a reason for the user.
 * Reports are plain objects, and the time is passed in as a number.
 */
import { expect, test } from 'vitest'
import { freshLadder, ladderCap, stepLadder } from './bitrate-ladder'
import { gradeLink } from './link-quality'
import { classifyRelayError } from './relay-errors'
import type { LinkQuality } from './types'

const heard = (fractionLost: number, roundTripTime = 0) => ({
  type: 'remote-inbound-rtp',
  fractionLost,
  roundTripTime,
})
const pair = (availableOutgoingBitrate: number, state = 'succeeded') => ({
  type: 'candidate-pair',
  state,
  availableOutgoingBitrate,
})

// The cases sit on the limits: a loss of 0.05 already degrades, while a round trip of 0.4 s or a
// bitrate of 40,000 does not. A bitrate of 0 counts as unknown, and a pair that has not succeeded
// is ignored.
test.each([
  ['good', [heard(0.049), pair(40_000)]],
  ['good', [heard(0, 0.4), pair(0)]],
  ['degraded', [heard(0.05)]],
  ['degraded', [heard(0, 0.41)]],
  ['degraded', [pair(39_999)]],
  ['bad', [heard(0), heard(0.12)]],
  ['bad', [pair(23_999)]],
  ['good', [pair(1000, 'in-progress')]],
])('grades a link as %s with %j', (state, reports) => {
  expect(gradeLink(reports).state).toBe(state)
})

/** Plays one sample every two seconds and returns the cap after each. */
function capsAfter(states: readonly LinkQuality[], start = freshLadder) {
  let ladder = start
  return states.map((state, i) => ladderCap((ladder = stepLadder(ladder, state, (i + 1) * 2000))))
}

test('lowers the bitrate at once, and lifts the cap after 15 good seconds', () => {
  // The drop at 2,000 ms bars a climb until 17,000. Five good samples are in by 12,000, but only
  // the eighth, at 18,000, is late enough.
  const caps = capsAfter(['degraded', ...Array<LinkQuality>(8).fill('good')])
  expect(caps).toEqual([...Array<number>(8).fill(24_000), 0])
  expect(capsAfter(['bad', 'bad', 'bad'])).toEqual([16_000, 12_000, 12_000])
})

test('waits twice as long after each step up that did not hold, until the top has held', () => {
  const climbed = { ...freshLadder, ascending: true, topSince: 1 }
  const fallen = stepLadder(climbed, 'degraded', 1000)
  expect(fallen).toMatchObject({ step: 1, failedRecoveries: 1, recoverAfter: 31_000 })
  // Three failures make the wait 15,000 * 2 ** 3 = 120,000 ms, counted from 1,000.
  const atTop = { ...freshLadder, failedRecoveries: 3, topSince: 1000 }
  expect(stepLadder(atTop, 'good', 120_999).failedRecoveries).toBe(3)
  expect(stepLadder(atTop, 'good', 121_000).failedRecoveries).toBe(0)
})

test.each([
  [486, 'turns:example.org', 'relay_busy'],
  [401, 'turn:example.org', 'relay_rejected'],
  [701, 'turn:example.org', undefined],
  [486, 'stun:example.org', undefined],
])('reads error %i of %s as %s', (code, url, trouble) => {
  expect(classifyRelayError(code, url)).toBe(trouble)
})
