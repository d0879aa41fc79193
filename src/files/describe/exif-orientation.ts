import { type Bytes, hasAsciiCode, readUintBE, readUintLE } from './bytes'

const ORIENTATION_TAG = 0x0112
const ENTRY_BYTES = 12

/**
 * Returns EXIF data that holds nothing but the orientation found in `exif`, or undefined if the
 * picture is stored upright. Both start at the TIFF header.
 */
export function keepOnlyOrientation(exif: Bytes): Bytes | undefined {
  const orientation = readOrientation(exif)
  if (orientation < 2 || orientation > 8) return undefined
  const bigEndianHeader = [0x4d, 0x4d, 0, 42, 0, 0, 0, 8]
  const entryCount = [0, 1]
  // Tag, type (16-bit number), count, value.
  const entry = [0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, orientation, 0, 0]
  const noNextDirectory = [0, 0, 0, 0]
  return Uint8Array.of(...bigEndianHeader, ...entryCount, ...entry, ...noNextDirectory)
}

function readOrientation(exif: Bytes): number {
  const readUint = hasAsciiCode(exif, 0, 'II') ? readUintLE : readUintBE
  const directory = readUint(exif, 4, 4)
  const entries = readUint(exif, directory, 2)
  for (let index = 0; index < entries; index++) {
    const entry = directory + 2 + index * ENTRY_BYTES
    if (readUint(exif, entry, 2) === ORIENTATION_TAG) return readUint(exif, entry + 8, 2)
  }
  return 1
}
