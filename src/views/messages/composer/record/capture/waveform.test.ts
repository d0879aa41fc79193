/*
 * Checks how levels are reduced to bars and how samples become a level, with inputs whose results
 * can be worked out by hand.
 */
import { expect, test } from 'vitest'
import { downsampleWaveform, levelOf } from './waveform'

test('a waveform keeps the peaks of a long recording, and pads a short one', () => {
  const long = Array.from({ length: 3000 }, (_, index) => (index % 20 === 7 ? index / 20 : 0))
  const peaks = Array.from({ length: 150 }, (_, bar) => bar + 0.35)
  expect(downsampleWaveform(long, 150)).toEqual(peaks)
  expect(downsampleWaveform([7, 300], 4)).toEqual([7, 255, 0, 0])
  // Each bar covers 5/3 levels, so rounding down gives the stretches [1], [2, 3] and [4, 5].
  expect(downsampleWaveform([1, 2, 3, 4, 5], 3)).toEqual([1, 3, 5])
  expect(downsampleWaveform([], 2)).toEqual([0, 0])
})

test('silence has the level 0 and a full square wave 255', () => {
  expect(levelOf(new Uint8Array(128).fill(128))).toBe(0)
  expect(levelOf(Uint8Array.from({ length: 128 }, (_, index) => (index % 2 ? 255 : 0)))).toBe(255)
})
