/*
 * Checks the protocol's clock, its date limits, chunk ids and mute times. `nowMicroseconds`
 * remembers its last result across tests, so the clock tests move a fake clock relative to the
 * real time.
 */
import { afterEach, expect, test, vi } from 'vitest'
import {
  buildChunkId,
  computeChunkId,
  isMuteActive,
  microsToDate,
  MUTE_FOREVER,
  muteUntilFromPreset,
  nowMicroseconds,
  parseChunkId,
} from './time'

afterEach(() => void vi.useRealTimers())

test('nowMicroseconds increases on every call, even if the clock goes back', () => {
  // Starting 10 s ahead puts the clock past any earlier result. The fake clock then stands still,
  // so the second call can only add 1 µs.
  vi.useFakeTimers({ now: Date.now() + 10_000 })
  const first = nowMicroseconds()
  expect(first).toBe(Date.now() * 1000)
  expect(nowMicroseconds()).toBe(first + 1)

  vi.setSystemTime(Date.now() - 5_000)
  expect(nowMicroseconds()).toBe(first + 2)

  // 5 s back and 6 s forward end 1 s after the first time, so the clock leads again.
  vi.setSystemTime(Date.now() + 6_000)
  expect(nowMicroseconds()).toBe(Date.now() * 1000)
})

test('nowMicroseconds follows a clock that was days fast and has been set right', () => {
  vi.useFakeTimers({ now: Date.now() + 2 * 86_400_000 })
  nowMicroseconds()
  vi.useRealTimers()
  // Two days exceed the one-day limit, so the result drops back to the real time instead of
  // continuing from the fast one.
  expect(nowMicroseconds() / 1000).toBeLessThanOrEqual(Date.now())
})

test('microsToDate returns a valid date for out-of-range timestamps', () => {
  expect(microsToDate(1_500_000)).toEqual(new Date(1_500))
  for (const hostile of [1e300, -1e300, Infinity])
    expect(microsToDate(hostile).getTime()).not.toBeNaN()
})

test('chunk ids round-trip when the chat id contains colons', () => {
  const id = buildChunkId('kiv:a:b:x', 'media', '2024-02-29', 3)
  expect(parseChunkId(id)).toEqual({
    chatId: 'kiv:a:b:x',
    streamType: 'media',
    date: '2024-02-29',
    seq: 3,
  })
  // One millisecond before midnight UTC still belongs to 29 February, whatever the local time
  // zone.
  expect(computeChunkId('kiv:a:x', 'calls', new Date('2024-02-29T23:59:59.999Z'))).toBe(
    'kiv:a:x:calls:2024-02-29:0',
  )
})

test.each([
  'media:2024-02-29:0',
  ':media:2024-02-29:0',
  'kiv:a:x:media:2024-2-29:0',
  'kiv:a:x:toString:2024-02-29:0',
  'kiv:a:x:media:2024-02-29:last',
  '',
])('parseChunkId rejects "%s"', (text) => {
  expect(parseChunkId(text)).toBeNull()
})

test('computes mute end times from presets and detects an active mute', () => {
  const now = 1_000
  expect(muteUntilFromPreset('off', now)).toBe(0)
  expect(muteUntilFromPreset('month', now)).toBe(now + 30 * 86_400_000)
  expect(muteUntilFromPreset('forever', now)).toBe(MUTE_FOREVER)
  // A mute that ends exactly now is already over.
  expect([0, undefined, now, now + 1].map((until) => isMuteActive(until, now))).toEqual([
    false,
    false,
    false,
    true,
  ])
})
