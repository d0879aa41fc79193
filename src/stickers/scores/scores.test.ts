/*
 * Checks the ranking of decayed scores and the batched writing of uses against a fixed time, so
 * that ages and sums are exact.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { StickerHit } from '@/collections/personal/shared-stickers'
import { StickerHitWriter } from './hit-writer'
import { HALF_LIFE_MS, topHits } from './scores'

const NOW = 1_800_000_000_000

const hit = (file: string, score: number, ageMs = 0, more: Partial<StickerHit> = {}) => ({
  device: 'phone',
  file,
  pack: 'cats',
  score,
  updatedAtMs: NOW - ageMs,
  ...more,
})

afterEach(() => vi.useRealTimers())

it('ranks stickers by their halving scores, summed over the devices', () => {
  const hits = [
    hit('old', 4, 2 * HALF_LIFE_MS),
    hit('shared', 3, 1000, { pack: 'moved' }),
    hit('shared', 1, 0, { device: 'laptop' }),
    hit('earlier', 2, 10),
    hit('later', 2, 5),
    hit('faded', 1, 30 * HALF_LIFE_MS),
    hit('', 9),
  ]
  // "old" falls from 4 to 1 in two half-lives. "faded" is worth 2^-30, below `MIN_SCORE`, and the
  // entry without a file is skipped.
  const ranked = topHits(hits, NOW)
  expect(ranked.map(({ file }) => file)).toEqual(['shared', 'later', 'earlier', 'old'])
  // The laptop's use is the later one, so its pack replaces "moved".
  expect(ranked[0]).toMatchObject({ pack: 'cats', lastMs: NOW })
  expect(ranked[0]?.score).toBeCloseTo(4)
  expect(ranked[3]?.score).toBeCloseTo(1)

  // One file more than the default limit of 12.
  const many = Array.from({ length: 13 }, (_, index) => hit(`file-${index}`, 1, index))
  expect(topHits(many, NOW)).toHaveLength(12)
  expect(topHits(many, NOW, 0)).toEqual([])
})

it('writes the uses of a minute as one record, once the device has an id', () => {
  vi.useFakeTimers({ now: NOW })
  let device = ''
  const writeStickerHit = vi.fn()
  const stickerHits = () => [
    hit('cat', 4, HALF_LIFE_MS - 60_000),
    hit('cat', 9, 0, { device: 'tv' }),
  ]
  const writer = new StickerHitWriter(() => ({
    deviceId: () => device,
    stickerHits,
    writeStickerHit,
  }))

  writer.note('cats', 'cat')
  vi.advanceTimersByTime(60_000)
  // The flush found no device id, so it kept the use and set no new timer.
  expect(writeStickerHit).not.toHaveBeenCalled()
  expect(writer.pendingWeight('cat')).toBe(1)

  device = 'phone'
  // Turns the clock back, so that the next flush falls at `NOW` plus one minute.
  vi.setSystemTime(NOW)
  for (let use = 0; use < 4; use++) writer.note('cats', 'cat')
  writer.note('cats', '')
  vi.advanceTimersByTime(60_000)
  expect(writeStickerHit).toHaveBeenCalledOnce()
  const [, file, pack, score, time] = writeStickerHit.mock.calls[0] ?? []
  expect([file, pack, time]).toEqual(['cat', 'cats', (NOW + 60_000) * 1000])
  // The halved 4, plus one use kept from before and four new ones. The record of "tv" does not
  // count.
  expect(score).toBeCloseTo(2 + 5)

  // With nothing pending, no further write follows.
  vi.advanceTimersByTime(120_000)
  expect(writeStickerHit).toHaveBeenCalledOnce()
})
