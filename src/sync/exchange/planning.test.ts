/*
 * Checks how the differences between two chunk states become an ordered list of requests. The
 * helpers build states from plain event counts, and most cases run them through the real
 * `compareStates` before `planSyncRequests`, so comparison and planning are tested together. The
 * expected arrays also fix the order of the plans, because membership has to come before messages.
 * The counts are chosen around the response limit, which must lie from 2900 to 3499 for these
 * cases to hold.
 */
import { describe, expect, it, vi } from 'vitest'
import type { AnnounceDrillDown, ChunkState } from '../wire/frames'
import {
  compareStates,
  countChunks,
  earliestMissingDay,
  planSyncRequests,
  type PlanningInput,
  sinceWithHorizon,
} from './planning'

/**
 * The digest is derived from the count, so days with equal counts match and days with different
 * counts conflict.
 */
const daysOf = (counts: Record<string, number>) =>
  Object.fromEntries(Object.entries(counts).map(([day, n]) => [`${day}:0`, { h: `h${n}`, n }]))

/**
 * All hours share one digest, so only their counts can make them differ. The planner reads the
 * hours but not the totals `n` and `t`, which can stay 0.
 */
const hours = (d: string, counts: Record<string, number>): AnnounceDrillDown => ({
  st: 'messages',
  d,
  m: 'hours',
  n: 0,
  t: 0,
  data: {
    hrs: Object.fromEntries(Object.entries(counts).map(([hour, n]) => [hour, { n, h: '' }])),
  },
})

/**
 * By default there is no horizon, and both latest times are 0, which rules out a `since` request.
 * `facts` is spread last, so a case can override any of this.
 */
const plan = (local: ChunkState, peerState: ChunkState, facts: Partial<PlanningInput> = {}) =>
  planSyncRequests({
    localDays: [],
    peerState,
    comparison: compareStates(local, peerState),
    localLatest: 0,
    peerLatest: 0,
    cutoff: 0,
    ...facts,
  })

it('finds the days that each side lacks and those that conflict', () => {
  const local: ChunkState = { messages: daysOf({ '2024-05-01': 1, '2024-05-02': 2 }) }
  const peer: ChunkState = { messages: daysOf({ '2024-05-02': 3, '2024-05-03': 1 }), media: {} }
  expect(compareStates(local, peer)).toEqual({
    needFromPeer: ['messages:2024-05-03:0'],
    conflicts: ['messages:2024-05-02:0'],
    haveExtra: ['messages:2024-05-01:0'],
  })
  // Counts days, not events: the two days here hold three events.
  expect(countChunks(local)).toBe(2)
})

describe('planSyncRequests', () => {
  it('batches days so that each request fits in one response', () => {
    // 2000 + 1500 exceeds the limit, so the first day goes alone, while 1500 + 500 fits in one
    // request.
    const peer = { messages: daysOf({ '2024-05-01': 2000, '2024-05-02': 1500, '2024-05-03': 500 }) }
    const keys = ['2024-05-01', '2024-05-02', '2024-05-03'].map((day) => `messages:${day}:0`)
    expect(plan({}, peer)).toEqual([{ need: keys.slice(0, 1) }, { need: keys.slice(1) }])
  })

  it.each(['missing', 'different'])('requests a large day by hours when it is %s', (how) => {
    const local = how === 'missing' ? {} : { messages: daysOf({ '2024-05-01': 1 }) }
    const peer = { messages: daysOf({ '2024-05-01': 9000 }) }
    // The hours are out of order because the plan must sort them. 400 + 2500 fit together, 4000 is
    // too large for one response and is listed by ids, and that closes the batch, so 600 starts a
    // new one.
    const peerDrillDown = [hours('2024-05-01', { '10': 2500, '09': 400, '11': 4000, '12': 600 })]
    const day = { st: 'messages', d: '2024-05-01' }
    expect(plan(local, peer, { peerDrillDown })).toEqual([
      { need: [], dd: [{ ...day, hrs: ['09', '10'] }] },
      { need: [], dd: [{ ...day, hrs: ['11'], want: 'ids' }] },
      { need: [], dd: [{ ...day, hrs: ['12'] }] },
    ])
    // Without the peer's hour digests the day cannot be split, so the ids of all its hours are
    // requested.
    expect(plan(local, peer)).toEqual([
      { need: [], dd: [{ ...day, hrs: expect.any(Array), want: 'ids' }] },
    ])
  })

  it('lists the ids of those hours of a large day of which we have a part', () => {
    const date = '2024-05-01'
    const peerDrillDown = [hours(date, { '09': 400, '10': 2500, '11': 600 })]
    // Hour 09 matches and is skipped. Hour 10 lacks one event of 2500, so ids avoid a repeat of
    // the other 2499. We have nothing of hour 11, so it is requested whole.
    const own = { '09': { n: 400, h: '' }, '10': { n: 2499, h: '' } }
    const localDays = [{ streamType: 'messages' as const, date, hours: own }]
    const [local, peer] = [2899, 3500].map((n) => ({ messages: daysOf({ [date]: n }) }))
    expect(plan(local!, peer!, { peerDrillDown, localDays })).toEqual([
      { need: [], dd: [{ st: 'messages', d: date, hrs: ['10'], want: 'ids' }] },
      { need: [], dd: [{ st: 'messages', d: date, hrs: ['11'] }] },
    ])
  })

  it('requests small conflicting days whole, and the ids of the others', () => {
    const [local, peer] = [1, 2].map((n) => ({
      messages: daysOf({ '2024-05-01': n, '2024-05-02': n, '2024-05-03': 1000 * n }),
    }))
    // 2000 events would fit in one response, but a differing day with more than 10 is listed by
    // ids.
    const listing = { st: 'messages', d: '2024-05-03', hrs: expect.any(Array), want: 'ids' }
    expect(plan(local!, peer!)).toEqual([
      { need: [], conflicts: ['messages:2024-05-01:0', 'messages:2024-05-02:0'] },
      { need: [], dd: [listing] },
    ])
  })

  it('requests the members first, and whole if we have few of their events', () => {
    const date = '2024-05-01'
    const peer = { membership: daysOf({ [date]: 30 }), messages: daysOf({ [date]: 40 }) }
    // For membership our own count decides, not the peer's 30: with 2 events the day is requested
    // whole, with 29 by ids.
    const planWith = (n: number) => {
      const localDays = [{ streamType: 'membership' as const, date, hours: { '09': { n, h: '' } } }]
      return plan({ membership: daysOf({ [date]: n }) }, peer, { localDays })
    }
    const messages = { need: [`messages:${date}:0`] }
    expect(planWith(2)).toEqual([{ need: [], conflicts: [`membership:${date}:0`] }, messages])
    const listing = { st: 'membership', d: date, hrs: expect.any(Array), want: 'ids' }
    expect(planWith(29)).toEqual([{ need: [], dd: [listing] }, messages])
  })

  it('requests only newer events when all day digests match', () => {
    const state = { messages: daysOf({ '2024-05-01': 1 }) }
    expect(plan(state, state, { localLatest: 5, peerLatest: 6 })).toEqual([{ need: [], since: 5 }])
    // With no event of our own there is no time to start from, so nothing is requested.
    expect(plan(state, state, { localLatest: 0, peerLatest: 6 })).toEqual([])
    expect(plan(state, state, { localLatest: 6, peerLatest: 6 })).toEqual([])
  })

  it('requests nothing before the retention horizon', () => {
    vi.spyOn(console, 'log').mockReturnValue()
    const peer = { messages: daysOf({ '2024-05-01': 1, '2024-05-02': 1 }) }
    // Months count from 0, so this is noon on 2 May. The horizon works by whole days, which keeps
    // 2 May and drops 1 May.
    const cutoff = Date.UTC(2024, 4, 2, 12)
    expect(plan({}, peer, { cutoff })).toEqual([{ need: ['messages:2024-05-02:0'] }])
    expect([sinceWithHorizon(5, 0), sinceWithHorizon(5, 9), sinceWithHorizon(9, 5)]).toEqual([
      5, 9, 9,
    ])
  })

  it('finds the earliest missing day of messages', () => {
    // The membership day is the earliest but must be ignored, and the message days are unsorted.
    const need = ['membership:2024-04-01:0', 'messages:2024-05-02:0', 'messages:2024-05-01:0']
    expect(earliestMissingDay([{ need: [] }, { need }])).toBe('2024-05-01')
    expect(earliestMissingDay([{ need: need.slice(0, 1) }])).toBeNull()
  })
})
