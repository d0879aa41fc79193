/*
 * Checks how round trips with a relay turn into a clock offset, and how that offset dates outgoing
 * events without letting their order keys run backwards. The samples are made by hand, so the
 * expected offsets can be worked out on paper. The last two tests use the module's shared
 * `clockOffsets` and have to reset it, or their samples would leak into later tests.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { nowMicroseconds } from '@/protocol/time'
import {
  ClockOffsetKeeper,
  ClockOffsets,
  clockOffsets,
  ClockSampler,
  orderKeyNow,
  RelayClocks,
  relayTimeNow,
} from './relay-clock'

/**
 * Both legs take equally long, so the measured offset comes out as `ahead` and the measured delay
 * as `delay`, in microseconds.
 */
const exchange = (delay: number, ahead = 0) => ({
  t1: 1000 + ahead,
  t2: 1000 + delay / 2,
  t3: 1000 + delay / 2,
  t4: 1000 + ahead + delay,
})

test("measures a negative offset when our clock is behind the relay's", () => {
  const sampler = new ClockSampler()
  expect(sampler.measured()).toBe(false)
  // The relay's own 100 µs come off the 300 µs round trip, which leaves 200. The offset is -(5000
  // + 4800) / 2 = -4900.
  expect(sampler.accept({ t1: 1000, t2: 6000, t3: 6100, t4: 1300 }, 'relay')).toBe(true)
  expect(sampler.best()).toEqual({ offset: -4900, delay: 200, source: 'relay' })
})

test.each([
  ['accepts a sample with a 2 s delay', exchange(2_000_000), true],
  ['rejects a sample with a longer delay', exchange(2_000_001), false],
  [
    'rejects a sample where the relay replied before receiving',
    { t1: 0, t2: 50, t3: 40, t4: 100 },
    false,
  ],
  [
    'rejects a sample where the relay took longer than the round trip',
    { t1: 0, t2: 0, t3: 200, t4: 100 },
    false,
  ],
  ['rejects a sample with a NaN timestamp', { t1: 0, t2: Number.NaN, t3: 0, t4: 100 }, false],
])('accepting or dropping a clock sample: %s', (_, sample, kept) => {
  expect(new ClockSampler().accept(sample, 'relay')).toBe(kept)
})

test('uses the fastest of the last eight samples', () => {
  const clock = new ClockOffsets()
  clock.noteRelaySample(exchange(10, 500))
  for (let n = 0; n < 7; n++) clock.noteRelaySample(exchange(100 - n * 2, n))
  expect([clock.offset(), clock.delay()]).toEqual([500, 10])
  // The ninth sample pushes out the first, which had the 10 µs delay. Of the rest, n = 6 is
  // fastest: 100 - 12 = 88, with offset 6.
  clock.noteRelaySample(exchange(200, 9))
  expect([clock.offset(), clock.delay()]).toEqual([6, 88])
})

test('keeps our order keys increasing when the measured offset changes', () => {
  const keeper = new ClockOffsetKeeper()
  expect(keeper.offsetFor(100, 10)).toBe(10)
  // 101 - 50 = 51 would fall behind the last key of 90, so the old offset stays.
  expect(keeper.offsetFor(101, 50)).toBe(10)
  expect(keeper.offsetFor(200, 50)).toBe(50)
  expect(keeper.offsetFor(201, undefined)).toBeUndefined()
})

test('a fast clock dates only those events ahead that were made before the first sample', () => {
  const keeper = new ClockOffsetKeeper()
  expect(keeper.offsetFor(100, undefined)).toBeUndefined()
  // The key 41 is behind 100 too, but the event before was dated without an offset, so this one
  // jump back is accepted.
  expect(keeper.offsetFor(101, 60)).toBe(60)
  expect(keeper.offsetFor(102, 70)).toBe(60)
})

test('the first sample does not move an event before one that was made a moment earlier', () => {
  const clock = new ClockOffsets()
  expect(clock.offsetFor(10_000)).toBeUndefined()
  clock.noteRelaySample(exchange(10_000, 3500))
  // An offset of 3500 µs is within the 2 s tolerance, so it may not pull the key back to 6501.
  expect(clock.offsetFor(10_001)).toBeUndefined()
  expect(clock.offsetFor(20_000)).toBe(3500)
})

test('takes the time of the account from the relay that agrees best with this device', () => {
  const clocks = new RelayClocks()
  expect(clocks.leastOffset()).toBeUndefined()
  clocks.noteRelaySample(exchange(10, 5000), 'a', ['dev'])
  clocks.noteRelaySample(exchange(10, -9000), 'b', ['other'])
  expect(clocks.leastOffset()).toBe(5000)
})

test('reports a correction when it is first known, and then only its larger changes', () => {
  const clocks = new RelayClocks()
  const offsets: unknown[] = []
  clocks.onCorrected(() => offsets.push(clocks.leastOffset()))
  for (const offset of [5, 4, 60_000_000])
    clocks.noteRelaySample(exchange(10, offset), 'relay', ['dev'])
  expect(offsets).toEqual([5, 60_000_000])
})

test('orderKeyNow before the first sample does not affect the offset of later events', () => {
  orderKeyNow('dev:tea')
  clockOffsets.noteRelaySample(exchange(10, 60_000_000), 'relay', ['dev'])
  expect(clockOffsets.offsetFor(Date.now() * 1000, 'dev:tea')).toBe(60_000_000)
  clockOffsets.reset()
})

test("knows the relays' time also after the fast clock of the device was set right", () => {
  onTestFinished(() => {
    vi.useRealTimers()
    clockOffsets.reset()
  })
  const relayMs = Date.now()
  const hear = () => {
    const [t1, t2] = [nowMicroseconds(), relayMs * 1000]
    clockOffsets.noteRelaySample({ t1, t2, t3: t2, t4: t1 }, 'relay', ['dev'])
    return Math.abs(relayTimeNow() - relayMs)
  }
  vi.useFakeTimers({ now: relayMs + 2 * 3_600_000 })
  expect(hear()).toBeLessThan(10)
  // The two-hour offset still applies here, so the result holds only because `nowMicroseconds`
  // does not follow the clock back.
  vi.setSystemTime(relayMs)
  expect(Math.abs(relayTimeNow() - relayMs)).toBeLessThan(10)
  expect(hear()).toBeLessThan(10)
})
