/*
 * Removes metadata from JPEG and PNG files without decoding the picture. `findCuts` picks the
 * format by its first bytes, and that format's walker lists the byte ranges to drop, some with a
 * small replacement that holds just the orientation. `applyCuts` then joins the pieces between
 * those ranges into a new File. A walker that meets damage stops and keeps the cuts found so far.
 */
import { BufferedBlob } from './buffered-blob'
import { type Bytes, hasAsciiCode, readAsciiCode, readUintBE } from './bytes'
import { keepOnlyOrientation } from './exif-orientation'

const APP1 = 0xe1
const APP14 = 0xee
const START_OF_SCAN = 0xda
const EXIF_PREFIX = 'Exif\0\0'
const PNG_SIGNATURE = '\x89PNG\r\n\x1a\n'

export const JPEG_STRIPPED_MARKERS: ReadonlyMap<number, string> = new Map([
  [APP1, 'APP1 (EXIF/XMP)'],
  [0xed, 'APP13 (IPTC)'],
  [APP14, 'APP14 (Ducky)'],
  [0xfe, 'COM (комментарий)'],
])

export const PNG_STRIPPED_CHUNKS: ReadonlySet<string> = new Set([
  'eXIf',
  'tEXt',
  'iTXt',
  'zTXt',
  'tIME',
])

export interface StrippedImage {
  /** The original file if nothing was removed. */
  file: File
  /** One label for each removed piece, in file order. */
  removed: string[]
  /** True if the file is declared as an image but is neither JPEG nor PNG. */
  unknownFormat: boolean
}

/** A range of the file to leave out. */
interface Cut {
  label: string
  start: number
  end: number
  replacement: Bytes | undefined
}

/**
 * Removes place, camera, times and comments from a JPEG or PNG. What decides how the picture looks
 * stays: colour profile, colour transform and orientation.
 */
export async function stripImageMetadata(file: File): Promise<StrippedImage> {
  if (!file.type.startsWith('image/')) return { file, removed: [], unknownFormat: false }
  const cuts = await findCuts(new BufferedBlob(file))
  // An empty list means a known format with nothing to cut, while undefined means that neither
  // signature matched. Both return the original file, but the second sets `unknownFormat`.
  if (!cuts?.length) return { file, removed: [], unknownFormat: !cuts }
  return {
    file: applyCuts(file, cuts),
    removed: cuts.map(({ label }) => label),
    unknownFormat: false,
  }
}

async function findCuts(image: BufferedBlob): Promise<Cut[] | undefined> {
  const head = await image.read(0, PNG_SIGNATURE.length)
  if (image.size > 3 && hasAsciiCode(head, 0, '\xff\xd8')) return findJpegCuts(image)
  return hasAsciiCode(head, 0, PNG_SIGNATURE) ? findPngCuts(image) : undefined
}

/**
 * Needs cuts in ascending order that do not overlap. For 100 bytes with cuts 20–50 and 80–90, it
 * keeps 0–20, 50–80 and 90–100, and puts each replacement where its cut was.
 */
function applyCuts(file: File, cuts: readonly Cut[]): File {
  const parts: BlobPart[] = []
  let position = 0
  for (const { start, end, replacement } of cuts) {
    parts.push(file.slice(position, start))
    if (replacement) parts.push(replacement)
    position = end
  }
  parts.push(file.slice(position))
  return new File(parts, file.name, { type: file.type, lastModified: file.lastModified })
}

async function findJpegCuts(image: BufferedBlob): Promise<Cut[]> {
  const cuts: Cut[] = []
  for await (const { marker, start, end } of jpegSegments(image)) {
    const label = JPEG_STRIPPED_MARKERS.get(marker)
    if (!label) continue
    // Skips the two marker bytes and the two length bytes.
    const data = await image.read(start + 4, end - start - 4)
    if (marker === APP14 && changesColours(data)) continue
    const replacement = marker === APP1 ? orientationSegment(data) : undefined
    cuts.push({ label, start, end, replacement })
  }
  return cuts
}

/** Yields the segments before the scan data, and stops at the first damaged one. */
async function* jpegSegments(image: BufferedBlob) {
  for (let start = 2; start + 4 <= image.size;) {
    const header = await image.read(start, 4)
    const marker = header[1]!
    if (header[0] !== 0xff || marker === START_OF_SCAN) return
    const isFillByte = marker === 0xff
    // A fill byte is one byte of padding before a marker, so the walk moves by one. Markers 0xd0
    // to 0xd9 stand alone without a length field; reading one would take the next bytes for a
    // size.
    if (isFillByte || (marker >= 0xd0 && marker <= 0xd9)) {
      start += isFillByte ? 1 : 2
      continue
    }
    // The stored length counts its own two bytes but not the marker. A length of 34 at offset 2
    // ends the segment at 38; a length below 2 is damage.
    const end = start + 2 + readUintBE(header, 2, 2)
    if (end < start + 4 || end > image.size) return
    yield { marker, start, end }
    start = end
  }
}

/** Whether an APP14 segment names a colour transform other than YCbCr, which decoders assume. */
const changesColours = (data: Bytes): boolean =>
  hasAsciiCode(data, 0, 'Adobe') && data.length >= 12 && data[11] !== 1

function orientationSegment(data: Bytes): Bytes | undefined {
  // XMP also uses APP1 but has another prefix, so it is dropped without a replacement.
  if (!hasAsciiCode(data, 0, EXIF_PREFIX)) return undefined
  const exif = keepOnlyOrientation(data.subarray(EXIF_PREFIX.length))
  if (!exif) return undefined
  const payload = [...data.subarray(0, EXIF_PREFIX.length), ...exif]
  // The high length byte is fixed at 0, so the payload must stay under 254 bytes. With 26 bytes of
  // EXIF it is 32, and the length is 34.
  return Uint8Array.of(0xff, APP1, 0, payload.length + 2, ...payload)
}

async function findPngCuts(image: BufferedBlob): Promise<Cut[]> {
  const cuts: Cut[] = []
  for (let start = PNG_SIGNATURE.length; start + 8 <= image.size;) {
    const header = await image.read(start, 8)
    const length = readUintBE(header, 0, 4)
    const label = readAsciiCode(header, 4)
    // Twelve bytes surround the data: length (4), type (4) and checksum (4).
    const end = start + 12 + length
    if (end > image.size || label === 'IEND') break
    if (PNG_STRIPPED_CHUNKS.has(label)) {
      const exif = label === 'eXIf' && keepOnlyOrientation(await image.read(start + 8, length))
      cuts.push({ label, start, end, replacement: exif ? pngChunk(label, exif) : undefined })
    }
    start = end
  }
  return cuts
}

/**
 * Lays out length, type, data and checksum. For 26 bytes of data the chunk has 38 bytes, with the
 * checksum at offset 34, computed over the type and data in between.
 */
function pngChunk(type: string, data: Bytes): Bytes {
  const chunk = new Uint8Array(12 + data.length)
  chunk.set([...new TextEncoder().encode(type), ...data], 4)
  const view = new DataView(chunk.buffer)
  view.setUint32(0, data.length)
  view.setUint32(8 + data.length, crc32(chunk.subarray(4, -4)))
  return chunk
}

/**
 * The bitwise CRC-32 that PNG uses: it starts with all bits set, takes the lowest bit first, and
 * inverts the result. `>>> 0` makes the signed result unsigned.
 */
function crc32(bytes: Bytes): number {
  let crc = ~0
  for (const byte of bytes) {
    crc ^= byte
    for (let bit = 0; bit < 8; bit++) crc = (crc >>> 1) ^ (crc & 1 ? 0xedb88320 : 0)
  }
  return ~crc >>> 0
}
