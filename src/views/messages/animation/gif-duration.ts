/**
 * Adds up the frame delays of a GIF by stepping from block to block without decoding a picture. It
 * stops at the first byte that starts neither an extension nor an image, or where the data ends.
 */
const HEADER_BYTES = 13
const EXTENSION = 0x21
const GRAPHIC_CONTROL = 0xf9
const IMAGE = 0x2c
const MIN_FRAME_MS = 100

/** Returns how long one cycle of an animated GIF lasts, or null if it declares no frame delays. */
export function gifDurationMs(bytes: Uint8Array): number | null {
  if (bytes.length < HEADER_BYTES || String.fromCharCode(...bytes.subarray(0, 3)) !== 'GIF')
    return null
  let total = 0
  let at = HEADER_BYTES + colourTableBytes(bytes[10])
  while (bytes[at] === EXTENSION || bytes[at] === IMAGE) {
    if (bytes[at] === IMAGE) {
      // The image descriptor has 10 bytes, the last of them the flags, and one byte with the LZW
      // code size follows the colour table.
      at = skipGifSubBlocks(bytes, at + 11 + colourTableBytes(bytes[at + 9]))
      continue
    }
    const [label, , , low = 0, high = 0] = bytes.subarray(at + 1, at + 6)
    // Delays are in hundredths of a second, low byte first: 0x2c and 0x01 make 300, so 3,000 ms.
    if (label === GRAPHIC_CONTROL) total += Math.max(MIN_FRAME_MS, (low + high * 0x100) * 10)
    at = skipGifSubBlocks(bytes, at + 2)
  }
  return total || null
}

const colourTableBytes = (flags = 0): number => (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0)

function skipGifSubBlocks(bytes: Uint8Array, start: number): number {
  let at = start
  for (let length = bytes[at]; length; length = bytes[at]) at += length + 1
  return at + 1
}
