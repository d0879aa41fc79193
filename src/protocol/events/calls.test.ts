/*
 * Checks how call events fold into one call record, and how a finished record is classified. Each
 * step wraps one of the apply functions, which take the record so far and return either a skip or
 * a new record. The fold helper hands the record from step to step and keeps the old one on a
 * skip. Classification is tested on hand-built records against a fixed time, so no result depends
 * on the real clock.
 */
import { describe, expect, test } from 'vitest'
import {
  applyEnd,
  applyEnter,
  applyExit,
  applyOffer,
  applyReject,
  callState,
  didOfSpot,
  spotOf,
} from './calls'
import type { CallRecord, CallRecordStep } from './calls'

const HOUR = 3_600_000
/**
 * Later than the 24-hour limit for calls without an end, so that a call with `startedAt: 0` counts
 * as old.
 */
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
    'an end without any talk between the devices of one',
    { durationSec: 0, participants: ['anna'], spots: ['anna#1', 'anna#2'] },
    'missed',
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
])('callState classifies %s', (_, facts, state) => {
  // There is no default `durationSec`, so only the rows that set one, even to 0, describe a call
  // that has ended.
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

test("a spot id combines a member's DID with an optional device id", () => {
  // The device id contains a `#` itself. Only the first one separates the parts, so `did:a#d#1`
  // still gives `did:a`.
  expect([spotOf('did:a', 'd#1'), spotOf('did:a')]).toEqual(['did:a#d#1', 'did:a'])
  expect([didOfSpot('did:a#d#1'), didOfSpot('did:a')]).toEqual(['did:a', 'did:a'])
})

describe('reducing call events to a call record', () => {
  type Step = (record?: CallRecord) => CallRecordStep
  const at = (ts: number) => ({ cid: 'c', chatId: 'chat', ts })
  const offer: Step = (record) =>
    applyOffer(record, { ...at(10), initiator: 'anna', media: 'video' })
  const enter = (did: string, device: string): Step => {
    return (record) => applyEnter(record, { ...at(20), did, device })
  }
  const exit = (did: string, device: string): Step => {
    return (record) => applyExit(record, { ...at(30), did, device })
  }
  const reject: Step = (record) => applyReject(record, { ...at(15), did: 'clara' })
  // The length depends on the time: `end(40)` lasts 30 seconds and `end(50)` lasts 40. The start
  // of 11 differs from the offer's 10, which shows which of the two is kept.
  const end = (ts: number, ...participants: string[]): Step => {
    return (record) =>
      applyEnd(record, { ...at(ts), startedAt: 11, durationSec: ts - 10, participants })
  }

  const fold = (steps: readonly Step[]): CallRecord | undefined =>
    steps.reduce<CallRecord | undefined>((record, step) => {
      const result = step(record)
      return result.kind === 'write' ? result.record : record
    }, undefined)

  // Yields every permutation: each item in turn goes first, followed by all orders of the rest.
  // The seven steps below give 5040.
  function* orders<Item>(items: readonly Item[]): Iterable<Item[]> {
    // An empty list has one order, the empty one. Without it the recursion would yield nothing at
    // all.
    if (!items.length) yield []
    for (const [index, item] of items.entries())
      for (const rest of orders(items.toSpliced(index, 1))) yield [item, ...rest]
  }

  test('gives the same record in any order and ignores duplicates', () => {
    const steps = [
      offer,
      enter('anna', '1'),
      enter('boris', '1'),
      exit('boris', '1'),
      reject,
      end(40, 'anna', 'boris'),
      end(50, 'anna', 'dora'),
    ]
    // The end at 40 sets the length because it is the earlier one, while the end at 50 only adds
    // dora. Clara refused without entering, so she is no participant.
    const expected = {
      cid: 'c',
      chatId: 'chat',
      initiator: 'anna',
      media: 'video',
      startedAt: 10,
      participants: new Set(['anna', 'boris', 'dora']),
      spots: new Set(['anna#1', 'boris#1']),
      leftSpots: new Set(['boris#1']),
      leftDeliberately: new Set(['boris']),
      rejectedBy: new Set(['clara']),
      durationSec: 30,
      endedTs: 40,
    }
    for (const order of orders(steps)) {
      const record = fold([...order, ...order])
      const facts = Object.entries(record ?? {})
      // Array order depends on arrival order, so compare arrays as sets.
      const unordered = facts.map(([name, fact]) => [
        name,
        Array.isArray(fact) ? new Set(fact) : fact,
      ])
      expect(Object.fromEntries(unordered)).toEqual(expected)
      // A repeated event must be skipped, not written again with equal content, which the
      // comparison above could not tell apart.
      expect(order[0]!(record).kind).toBe('skip')
    }
  })

  test('counts a member as left only when all their devices have left', () => {
    const boris = [enter('boris', '1'), exit('boris', '1')]
    expect(fold(boris)?.leftDeliberately).toEqual(['boris'])
    // A second device that is still present withdraws the earlier verdict, and the field is then
    // absent rather than an empty list.
    const elsewhere = [...boris, enter('boris', '2')]
    expect(fold(elsewhere)).not.toHaveProperty('leftDeliberately')
    expect(fold([...elsewhere, exit('boris', '2')])?.leftDeliberately).toEqual(['boris'])
  })
})
