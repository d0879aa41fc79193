/*
 * Checks how two chunk states are compared and how the differences are cut into requests. The
 * helpers build states and hour listings from plain counts, and `plan` runs the real comparison
 * before planning, so most cases cover both steps. The counts only work with an answer limit from
 * 2900 to 3499 events.
 */
import { describe, expect, it, vi } from 'vitest'
import type { AnnounceDrillDown, ChunkState } from './frames'
import {
  compareStates,
  countChunks,
  missingHistoryIn,
  planSyncRequests,
  type PlanningFacts,
  sinceWithHorizon,
} from './planning'

/**
 * The hash is derived from the count, so days with equal counts are the same and days with unequal
 * counts conflict.
 */
const daysOf = (counts: Record<string, number>) =>
  Object.fromEntries(Object.entries(counts).map(([day, n]) => [`${day}:0`, { h: `h${n}`, n }]))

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
 * With both latest times and the cutoff at 0, neither a since request nor a horizon plays a part
 * unless a case sets them.
 */
const plan = (local: ChunkState, peerState: ChunkState, facts: Partial<PlanningFacts> = {}) =>
  planSyncRequests({
    peerState,
    comparison: compareStates(local, peerState),
    localLatest: 0,
    peerLatest: 0,
    cutoff: 0,
    ...facts,
  })

it('tells what each side lacks, and what both hold differently', () => {
  const local: ChunkState = { messages: daysOf({ '2024-05-01': 1, '2024-05-02': 2 }) }
  const peer: ChunkState = { messages: daysOf({ '2024-05-02': 3, '2024-05-03': 1 }), media: {} }
  expect(compareStates(local, peer)).toEqual({
    needFromPeer: ['messages:2024-05-03:0'],
    conflicts: ['messages:2024-05-02:0'],
    haveExtra: ['messages:2024-05-01:0'],
  })
  expect(countChunks(local)).toBe(2)
})

describe('planning', () => {
  it('asks for as many days as one answer can carry', () => {
    // 2000 + 1500 exceeds the limit, so the first day goes alone; 1500 + 500 fits into one
    // request.
    const peer = { messages: daysOf({ '2024-05-01': 2000, '2024-05-02': 1500, '2024-05-03': 500 }) }
    const keys = ['2024-05-01', '2024-05-02', '2024-05-03'].map((day) => `messages:${day}:0`)
    expect(plan({}, peer)).toEqual([{ need: keys.slice(0, 1) }, { need: keys.slice(1) }])
  })

  it.each(['missing', 'different'])('asks by hours for a large day that is %s', (how) => {
    const local = how === 'missing' ? {} : { messages: daysOf({ '2024-05-01': 1 }) }
    const peer = { messages: daysOf({ '2024-05-01': 9000 }) }
    // Hours are sorted first: 09 and 10 make 2900 and fit together. Hour 11 is too large and is
    // asked for by ids, which closes the batch, so 12 starts a new one.
    const peerDrillDown = [hours('2024-05-01', { '10': 2500, '09': 400, '11': 4000, '12': 600 })]
    const day = { st: 'messages', d: '2024-05-01' }
    expect(plan(local, peer, { peerDrillDown })).toEqual([
      { need: [], dd: [{ ...day, hrs: ['09', '10'] }] },
      { need: [], dd: [{ ...day, hrs: ['11'], want: 'ids' }] },
      { need: [], dd: [{ ...day, hrs: ['12'] }] },
    ])
    // Without an hour listing the large day is asked for whole, as a need or as a conflict.
    const whole = plan(local, peer)
    const key = 'messages:2024-05-01:0'
    expect(whole).toEqual([how === 'missing' ? { need: [key] } : { need: [], conflicts: [key] }])
  })

  it('asks only for newer events when all days are the same', () => {
    const state = { messages: daysOf({ '2024-05-01': 1 }) }
    expect(plan(state, state, { localLatest: 5, peerLatest: 6 })).toEqual([{ need: [], since: 5 }])
    // Nothing is asked for when there is no local event to start from.
    expect(plan(state, state, { localLatest: 0, peerLatest: 6 })).toEqual([])
    expect(plan(state, state, { localLatest: 6, peerLatest: 6 })).toEqual([])
  })

  it('asks for nothing before the horizon', () => {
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

  it('names the earliest day of messages that is missing', () => {
    // The membership day is the earliest of all, but only message days count.
    const need = ['membership:2024-04-01:0', 'messages:2024-05-02:0', 'messages:2024-05-01:0']
    expect(missingHistoryIn([{ need: [] }, { need }])).toBe('2024-05-01')
    expect(missingHistoryIn([{ need: need.slice(0, 1) }])).toBeNull()
  })
})
