/*
 * Renders the ringtones and call tones offline to measure their peaks, and decodes generated files
 * to check the limit on length. No sound is played.
 */
import { expect, it } from 'vitest'
import { INCOMING_RINGTONES } from '@/calls/sound/incoming-melodies'
import * as tones from '@/calls/sound/outgoing-melodies'
import { decodeSound } from '@/calls/sound/decode-sound'
import { PREVIEW_CYCLES, renderOffline } from '@/calls/sound/synthesizer'
import { encodeWav } from '@/calls/sound/wav'

/**
 * Apart from the list, each export of that module is taken for a single melody, so a new export of
 * another kind would break the cases below.
 */
const { OUTGOING_RINGTONES, ...singles } = tones
const melodies = [...INCOMING_RINGTONES, ...OUTGOING_RINGTONES, ...Object.values(singles)]

it.each(melodies.map((melody) => [melody.id, melody] as const))(
  'renders "%s" loud enough and without clipping',
  async (_, melody) => {
    const { channels } = (await renderOffline(melody, PREVIEW_CYCLES))!
    let peak = 0
    for (const channel of channels)
      for (const sample of channel) peak = Math.max(peak, Math.abs(sample))
    // Samples reach from -1 to 1, and a peak of 1 or more would be clipped.
    expect(peak).toBeLessThan(1)
    expect(peak).toBeGreaterThan(0.03)
  },
)

it('decodes only the start of a long file, and rejects what is no sound', async () => {
  const seconds = (length: number) => {
    const sampleRate = 8000
    const channels = [Float32Array.from({ length: length * sampleRate }, (_, i) => Math.sin(i / 5))]
    return new Blob([encodeWav({ channels, sampleRate })], { type: 'audio/wav' })
  }
  expect((await decodeSound(seconds(10), 45)).duration).toBeCloseTo(10, 1)
  // 900 seconds are cut to the limit of 45, while the 10 seconds above stay whole.
  expect((await decodeSound(seconds(900), 45)).duration).toBe(45)
  await expect(decodeSound(new Blob(['no sound']), 45)).rejects.toThrow()
})
