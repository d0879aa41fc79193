/*
 * Runs `nextParticipation` through a table of records and seats at a fixed time, and compares both
 * the action and the record to store.
 */
import { expect, test } from 'vitest'
import type { ParticipationRecord } from '@/storage/schema'
import { nextParticipation, type OwnSeat } from './participation'

const DAY = 86_400_000
const NOW = 100 * DAY

const left = (leftAt: number, joinedAt?: number): OwnSeat => ({
  leftByOwnLeave: true,
  leftAt,
  joinedAt,
})
/**
 * `leftAt` lies 5 ms before `since`, which keeps the two apart. In the "returns" case the user
 * joins at `leftAt` + 1, still before `since`, so it passes only if the return is measured against
 * `leftAt`.
 */
const leaving = (days: number): ParticipationRecord => ({
  state: 'leaving',
  since: NOW - days * DAY,
  leftAt: NOW - days * DAY - 5,
})

// The 7 and 30 day rows sit exactly on their limits, which are inclusive.
test.each<
  [string, ParticipationRecord | undefined, OwnSeat | undefined, string, ParticipationRecord | null]
>([
  ['stays', undefined, undefined, 'none', { state: 'member' }],
  ['leaves', undefined, left(5), 'mark', { state: 'leaving', since: NOW, leftAt: 5 }],
  ['came back before', undefined, left(5, 6), 'none', { state: 'member' }],
  [
    'left before the return that is noted',
    { state: 'member', since: 7 },
    left(7),
    'none',
    { state: 'member', since: 7 },
  ],
  [
    'returns',
    leaving(1),
    left(leaving(1).leftAt!, leaving(1).leftAt! + 1),
    'clear',
    { state: 'member', since: leaving(1).leftAt! + 1 },
  ],
  ['may still return', leaving(6), left(1), 'none', leaving(6)],
  ['is gone for a week', leaving(7), left(1), 'retire', { ...leaving(7), state: 'departed' }],
  ['is gone for a month', { ...leaving(30), state: 'departed' }, left(1), 'purge', null],
])('computes the next participation step for a member who %s', (_, record, seat, action, next) => {
  expect(nextParticipation(record, seat, NOW)).toEqual({ action, record: next })
})
