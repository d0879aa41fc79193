/*
 * Checks the encoder by reading its bytes back, for channels of unequal length and for none.
 */
import { expect, test } from 'vitest'
import { encodeWav } from './wav'

test('writes interleaved 16-bit samples, and silence where a channel is shorter', () => {
  const channels = [Float32Array.of(1, -1, 0.5, -0.5), Float32Array.of(2)]
  const file = encodeWav({ channels, sampleRate: 48_000 })
  const view = new DataView(file.buffer)
  expect(new TextDecoder().decode(file.slice(0, 16))).toMatch(/^RIFF....WAVEfmt $/s)
  // Four frames of two 2-byte samples make 16 bytes of data. The size field adds 36 for the
  // header's rest, and a second takes 48,000 × 4 bytes.
  expect([view.getUint32(4, true), view.getUint32(28, true), view.getUint32(40, true)]).toEqual([
    52, 192_000, 16,
  ])
  expect([...new Int16Array(file.buffer, 44)]).toEqual([
    32767, 32767, -32768, 0, 16384, 0, -16384, 0,
  ])
})

test('writes a bare header without channels', () => {
  expect(encodeWav({ channels: [], sampleRate: 8000 })).toHaveLength(44)
})
