/*
 * Checks which state a call is shown in by laying each case's facts over one unanswered call that
 * starts at time 0, so the given `now` is also the call's age in milliseconds.
 */
import { expect, test } from 'vitest'
import type { CallRecord } from '@/protocol/events/calls'
import { shownCallState } from './shown-call-state'

const MINUTE = 60_000

test.each<[string, Partial<CallRecord>, number, string]>([
  ['rings', {}, 0, 'ongoing'],
  ['rang for a minute', {}, MINUTE, 'missed'],
  ['was declined, but not ended', { rejectedBy: ['boris'] }, MINUTE, 'declined'],
  ['was answered', { participants: ['anna', 'boris'] }, MINUTE, 'ongoing'],
  ['others have ended', { participants: ['anna', 'boris'], durationSec: 9 }, MINUTE, 'finished'],
  ['began before the loaded messages', { initiator: '' }, MINUTE, 'ongoing'],
])('knows the state of a call that %s', (_, news, now, state) => {
  const call: CallRecord = {
    cid: 'c',
    chatId: 'tea',
    initiator: 'anna',
    startedAt: 0,
    media: 'audio',
    participants: ['anna'],
    ...news,
  }
  expect(shownCallState(call, now)).toBe(state)
  // Hearing somebody in the call outranks all else, even a logged length or decline.
  expect(shownCallState(call, now, true)).toBe('ongoing')
})
