/*
 * Checks how a call's state is derived from its recorded facts, and how a member and a device
 * combine into a spot. Each row overrides a few facts of a bare call and names the state expected
 * at a fixed time.
 */
import { expect, test } from 'vitest'
import { callState, didOfSpot, spotOf } from './calls'
import type { CallRecord } from './calls'

const HOUR = 3_600_000
const now = 100 * HOUR

test.each<[string, Partial<CallRecord>, string]>([
  ['an offer of today', { startedAt: now - 23 * HOUR }, 'ongoing'],
  ['an offer of yesterday', { startedAt: now - 25 * HOUR }, 'missed'],
  ['an old offer that was refused', { startedAt: 0, rejectedBy: ['boris'] }, 'declined'],
  ['an end with two people', { durationSec: 0, participants: ['anna', 'boris'] }, 'finished'],
  [
    'an end with two devices of one',
    { durationSec: 5, participants: ['anna'], spots: ['anna#1', 'anna#2'] },
    'finished',
  ],
  [
    'an end that nobody answered',
    { durationSec: 5, participants: ['anna'], spots: ['anna#1'] },
    'missed',
  ],
  ['an end that was refused', { durationSec: 5, rejectedBy: ['boris'] }, 'declined'],
  [
    'one person of a call without its offer',
    { durationSec: 5, initiator: '', participants: ['boris'] },
    'missed',
  ],
])('%s', (_, facts, state) => {
  // Without a duration in the row, the call has not ended. A duration of 0 does count as an end.
  const call: CallRecord = {
    cid: 'c',
    chatId: 'chat',
    initiator: 'anna',
    startedAt: now,
    media: 'audio',
    participants: [],
    ...facts,
  }
  expect(callState(call, now)).toBe(state)
})

test('a spot is a device of a member', () => {
  // Only the first # separates, so a device id may contain one itself.
  expect([spotOf('did:a', 'd#1'), spotOf('did:a')]).toEqual(['did:a#d#1', 'did:a'])
  expect([didOfSpot('did:a#d#1'), didOfSpot('did:a')]).toEqual(['did:a', 'did:a'])
})
