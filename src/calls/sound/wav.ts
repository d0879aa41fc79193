/*
 * Packs rendered channels into a WAV file in memory: a fixed header, then the samples interleaved
 * frame by frame. All numbers are little-endian.
 */
import type { RenderedSound } from './synthesizer'

const HEADER_BYTES = 44

/** Writes a WAV file of 16-bit samples. */
export function encodeWav({ channels, sampleRate }: RenderedSound): Uint8Array<ArrayBuffer> {
  // The first channel sets the length. Shorter ones are filled with silence, and longer ones are
  // cut.
  const frames = channels[0]?.length ?? 0
  const frameBytes = channels.length * 2
  const dataBytes = frames * frameBytes
  const view = new DataView(new ArrayBuffer(HEADER_BYTES + dataBytes))
  const writeText = (offset: number, text: string) =>
    new Uint8Array(view.buffer).set(new TextEncoder().encode(text), offset)
  writeText(0, 'RIFF')
  // This size leaves out the first 8 bytes of the file.
  view.setUint32(4, HEADER_BYTES - 8 + dataBytes, true)
  writeText(8, 'WAVEfmt ')
  view.setUint32(16, 16, true)
  view.setUint16(20, 1, true)
  view.setUint16(22, channels.length, true)
  view.setUint32(24, sampleRate, true)
  view.setUint32(28, sampleRate * frameBytes, true)
  view.setUint16(32, frameBytes, true)
  view.setUint16(34, 16, true)
  writeText(36, 'data')
  view.setUint32(40, dataBytes, true)
  let offset = HEADER_BYTES
  for (let frame = 0; frame < frames; frame++)
    for (const samples of channels) {
      view.setInt16(offset, toPcm16(samples[frame] ?? 0), true)
      offset += 2
    }
  return new Uint8Array(view.buffer)
}

export function toPcm16(sample: number): number {
  const clamped = Math.min(1, Math.max(-1, sample))
  // The negative range is one step larger: -1 becomes -32768, but 1 becomes 32767.
  return Math.round(clamped * (clamped < 0 ? 0x8000 : 0x7fff))
}
