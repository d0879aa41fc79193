/*
 * Checks the guards that limit how often peers ask and answer one another. Time is passed in as a
 * number or read from a replaceable clock, so no test waits. Most cases call one guard several
 * times in a row, and each call can change what the next returns, so the order of the calls
 * matters.
 */
import { describe, expect, it } from 'vitest'
import type { ChunkRequest } from '../wire/frames'
import {
  AskGuard,
  chunkStatePrint,
  CoolTeller,
  MAX_COOL_DOWN_MS,
  RefusalMemory,
  requestPrint,
  ServeGuard,
} from './guards'

const MINUTE = 60_000

describe('RefusalMemory', () => {
  const mark = { events: 5, latest: 100 }
  const grown = { events: 6, latest: 100 }

  it('remembers a refusal only until our history changes', () => {
    const refusals = new RefusalMemory()
    refusals.noteCool('tea', 1000, mark, 0)
    // The pause ends at 0 + 1000, so 600 ms are left at 400. The copied mark shows that marks are
    // compared by value.
    expect(refusals.coolingOff('tea', { ...mark }, 400)).toBe(600)
    expect(refusals.coolingOff('tea', grown, 400)).toBe(0)
    // The original mark no longer helps: the lookup with the grown one has already dropped the
    // refusal.
    expect(refusals.coolingOff('tea', mark, 400)).toBe(0)

    refusals.noteNothing('tea', mark)
    expect(refusals.nothingToFetch('tea', { ...mark })).toBe(true)
    refusals.forgetNothing('tea')
    expect(refusals.nothingToFetch('tea', mark)).toBe(false)
    refusals.noteNothing('tea', mark)
    expect(refusals.nothingToFetch('tea', grown)).toBe(false)
    expect(refusals.nothingToFetch('tea', mark)).toBe(false)
  })

  it('caps the cool-down that a peer can ask for', () => {
    const refusals = new RefusalMemory()
    refusals.noteCool('tea', 365 * 24 * 60 * MINUTE, mark, 0)
    expect(refusals.coolingOff('tea', mark, 0)).toBe(MAX_COOL_DOWN_MS)
  })
})

it('serves a repeated request twice, then enforces increasing delays', () => {
  let now = 0
  const guard = new ServeGuard(() => now)
  const holds = () => guard.holdFor('boris', 'print')
  expect([holds(), holds()]).toEqual([0, 0])
  now = 4000
  // The third serving is due 10 s after the first two, at 10,000, so 6000 ms remain at 4000.
  expect(holds()).toBe(6000)
  for (const pause of [10_000, MINUTE, 5 * MINUTE, 20 * MINUTE, 20 * MINUTE]) {
    // Asking while on hold must not lengthen the pause, or the next call would not return 0.
    now += holds()
    expect(holds()).toBe(0)
    expect(holds()).toBeGreaterThanOrEqual(pause)
  }
  expect(guard.holdFor('vera', 'print')).toBe(0)
  expect(guard.holdFor('boris', 'another')).toBe(0)
})

it('suppresses a repeated request for the same states and a repeated cool-down notice', () => {
  const asks = new AskGuard()
  // Only the latest print is kept per peer, so "one" counts as new again after "two".
  expect(['one', 'one', 'two', 'one'].map((print) => asks.alreadyAsked('boris', print))).toEqual([
    false,
    true,
    false,
    false,
  ])
  asks.forget('boris')
  expect(asks.alreadyAsked('boris', 'one')).toBe(false)
  const teller = new CoolTeller()
  // The unsent notices at 500 and 999 do not restart the period that began at 0.
  const told = [0, 500, 999, 1000].map((now) => teller.shouldTell('boris', 1000, now))
  expect(told).toEqual([true, false, false, true])
})

it('computes fingerprints that ignore order and request ids but differ by what is requested', () => {
  const day = { '2024-05-01:0': { h: 'h', n: 1 }, '2024-05-02:0': { h: 'i', n: 2 } }
  const turned = { '2024-05-02:0': { h: 'i', n: 2 }, '2024-05-01:0': { h: 'h', n: 1 } }
  expect(chunkStatePrint({ messages: day, media: {} })).toBe(chunkStatePrint({ messages: turned }))

  const request: ChunkRequest = { T: 'CRQ', S: 'did:a', D: '', rid: '1', need: ['a', 'b'], mt: 't' }
  const print = (changes: Partial<ChunkRequest> = {}) =>
    requestPrint({ messages: day }, 5, { ...request, ...changes })
  const ask = { st: 'messages', d: '2024-05-01', hrs: ['01', '02'] } as const
  // A day counts the same in `need` as in `conf`.
  expect(print({ rid: '2', mt: 'u', need: ['b'], conf: ['a'] })).toBe(print())
  const wishes = [
    print(),
    print({ since: 5 }),
    print({ keyId: 'new' }),
    print({ dd: [{ ...ask, hrs: [...ask.hrs] }] }),
    print({ dd: [{ ...ask, hrs: [...ask.hrs], want: 'ids' }] }),
    print({ dd: [{ ...ask, hrs: [...ask.hrs], after: 7 }] }),
  ]
  expect(new Set(wishes).size).toBe(wishes.length)
})
