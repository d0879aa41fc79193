/*
 * Checks `waveformBars` on short, empty and long input.
 */
import { expect, test } from 'vitest'
import { waveformBars } from './waveform-bars'

test('draws short waveforms as they are, and the peaks of long ones', () => {
  expect(waveformBars([1, 2, 3])).toEqual([1, 2, 3])
  expect(waveformBars([])).toHaveLength(50)
  const long = Array.from({ length: 200 }, (_, i) => i)
  const bars = waveformBars(long)
  expect(bars).toHaveLength(66)
  // Bar 1 covers values 3 to 5, since floor(400 / 66) is 6.
  expect([bars[0], bars[1], bars.at(-1)]).toEqual([2, 5, 199])
})
