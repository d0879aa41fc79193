/*
 * Measures the app's decoder on an hour of sound, in time against a plain decoding of a short
 * file, and in the memory its samples take. Both files are made at load by repeating a small Ogg
 * Opus tune and rewriting its page headers. A wrapper around decodeAudioData records the size of
 * the decoded sound.
 */
import { decodeSound } from '@/calls/sound/decode-sound'
import tuneUrl from '@test/fixtures/media/tune.opus?url'
import { bench } from '../bench'

const RING_SECONDS = 45
const SAMPLE_RATE = 48_000

const tune = new Uint8Array(await (await fetch(tuneUrl)).arrayBuffer())
const hour = repeatOpus(tune, 3600)
const short = repeatOpus(tune, RING_SECONDS)

const { prototype } = OfflineAudioContext
// oxlint-disable-next-line typescript/unbound-method -- called on a context below
const decode = prototype.decodeAudioData
let decodedBytes = 0
prototype.decodeAudioData = async function (...parameters) {
  const sound = await decode.apply(this, parameters)
  // A sample is a 32-bit float, so 45 seconds of mono sound at 48,000 Hz take 8.64 MB. The largest
  // single result is kept, not the sum.
  decodedBytes = Math.max(decodedBytes, sound.length * sound.numberOfChannels * 4)
  return sound
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: "decoding an hour's own ringtone, against 45 seconds",
      atMost: 5,
      bare: async () => {
        const context = new OfflineAudioContext(1, 1, SAMPLE_RATE)
        await context.decodeAudioData(await short.arrayBuffer())
      },
      ours: async () => {
        await decodeSound(hour, RING_SECONDS)
      },
    },
    {
      name: 'samples held while an hour is decoded',
      unit: 'MB',
      atMost: 100,
      ours: async () => {
        decodedBytes = 0
        await decodeSound(hour, RING_SECONDS)
        return decodedBytes / 1e6
      },
    },
  ],
})

/** Repeats the pages of an Ogg Opus file until it lasts this long. */
function repeatOpus(file: Uint8Array<ArrayBuffer>, seconds: number): Blob {
  const pages = pagesOf(file)
  const headers = pages.slice(0, 2)
  const sound = pages.slice(2)
  // Reads the page's end position in samples. The offset counts from the start of the buffer, so
  // each page needs a buffer of its own, which slice in pagesOf gives it.
  const lengthOf = (page: Uint8Array) => new DataView(page.buffer).getBigUint64(6, true)
  const length = lengthOf(sound.at(-1)!)
  const output = [...headers]
  // Adds whole repeats only: a tune of 480,000 samples is repeated five times to cover the
  // 2,160,000 of 45 seconds. The length must be above zero, or the loop would not end.
  for (let start = 0n; start < BigInt(seconds * SAMPLE_RATE); start += length)
    for (const page of sound) output.push(movedPage(page, lengthOf(page) + start, output.length))
  return new Blob(output, { type: 'audio/ogg' })
}

function pagesOf(file: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer>[] {
  const pages = []
  for (let at = 0; at < file.length;) {
    // Byte 26 counts the segments, and their sizes follow the 27-byte header. Two segments of 255
    // and 10 bytes make a page of 27 + 2 + 265 = 294 bytes.
    const segments = file.subarray(at + 27, at + 27 + file[at + 26]!)
    const end = segments.reduce((sum, size) => sum + size, at + 27 + segments.length)
    pages.push(file.slice(at, end))
    at = end
  }
  return pages
}

/** Returns the page with another place in the file. */
function movedPage(source: Uint8Array<ArrayBuffer>, position: bigint, number: number) {
  const page = source.slice()
  const view = new DataView(page.buffer)
  // Bit 2 marks the last page.
  page[5]! &= ~4
  view.setBigUint64(6, position, true)
  view.setUint32(18, number, true)
  // The checksum covers the page with its own field set to zero, so this comes after the other
  // changes and before the sum is taken.
  view.setUint32(22, 0, true)
  view.setUint32(22, checksum(page), true)
  return page
}

function checksum(page: Uint8Array): number {
  let sum = 0
  for (const byte of page) {
    sum ^= byte << 24
    // Bitwise results are signed, so a negative sum means that the top bit is set and the
    // polynomial has to be applied.
    for (let bit = 0; bit < 8; bit++) sum = sum < 0 ? (sum << 1) ^ 0x04c11db7 : sum << 1
  }
  return sum >>> 0
}
