/*
 * Reads both generations of ID3: the fixed 128-byte record at the end of a file and the list of
 * frames at its start. Each fills its own block, so their values do not compete. A frame's first
 * byte names its text encoding, which decides how the text is decoded and how wide a string
 * terminator is. Input that does not match gives an empty block or no frames.
 */
import type { InfoBlock } from '@/protocol/types'
import type { BufferedBlob } from '../buffered-blob'
import { type Bytes, hasAsciiCode, readAsciiCode, readUintBE } from '../bytes'
import {
  type ContainerTags,
  decodeLegacyText,
  decodeUtf8Text,
  MAX_HEADERS,
  MAX_TAG_BYTES,
  TagValues,
  toCover,
  trimText,
} from './media-tags'

const V1_BYTES = 128
const V1_TEXT_FIELDS = [
  ['title', 3, 33],
  ['artist', 33, 63],
  ['album', 63, 93],
  ['year', 93, 97],
  ['comment', 97, 127],
] as const

const HEADER_BYTES = 10
const EXTENDED_HEADER_FLAG = 0x40

const LATIN_1 = 0
const UTF_16 = 1
const UTF_16_BE = 2
const UTF_8 = 3

export async function readId3Tags(file: BufferedBlob): Promise<ContainerTags> {
  const version1 = await readVersion1(file)
  const values = new TagValues('id3')
  let cover: Blob | undefined
  for (const { id, data } of await readVersion2Frames(file)) {
    const encoding = data[0]!
    // `??=` skips further pictures once one was usable; an unusable one leaves the next its
    // chance.
    if (id === 'APIC') cover ??= readPicture(data)
    else if (id === 'USLT' || id === 'COMM')
      // Three bytes of language and a description come before the text.
      values.add(id, decodeText(skipText(data.subarray(4), encoding), encoding))
    else if (id.startsWith('T')) values.add(id, decodeText(data.subarray(1), encoding))
  }
  return { blocks: [version1, values.toBlock()], cover }
}

async function readVersion1(file: BufferedBlob): Promise<InfoBlock> {
  const values = new TagValues('id3v1')
  const tag = await file.read(Math.max(0, file.size - V1_BYTES), V1_BYTES)
  if (tag.length < V1_BYTES || !hasAsciiCode(tag, 0, 'TAG')) return values.toBlock()
  for (const [field, start, end] of V1_TEXT_FIELDS)
    values.add(field, decodeLegacyText(tag.subarray(start, end)))
  // A zero at 125 followed by a non-zero byte marks a track number in the last two bytes of the
  // comment. The comment text ends at that zero, so the number does not leak into it.
  if (tag[125] === 0 && tag[126]) values.add('track', tag[126])
  // 255 means no genre. Zero is a genre number, so it is kept.
  if (tag[127] !== 255) values.add('genre', tag[127])
  return values.toBlock()
}

async function readVersion2Frames(file: BufferedBlob): Promise<{ id: string; data: Bytes }[]> {
  const header = await file.read(0, HEADER_BYTES)
  const version = readUintBE(header, 3, 1)
  const size = readSyncsafe(header, 6)
  // Version 2.2 has shorter frame headers, which would be read as garbage.
  if (!hasAsciiCode(header, 0, 'ID3') || version < 3 || size > MAX_TAG_BYTES) return []
  // The extended header would sit where the first frame is expected.
  if (readUintBE(header, 5, 1) & EXTENDED_HEADER_FLAG) return []

  const frames = []
  let rest = await file.read(HEADER_BYTES, size)
  // More than a header must be left, so each frame has at least one byte of data. `readId3Tags`
  // relies on this when it reads `data[0]`.
  while (rest.length > HEADER_BYTES && frames.length < MAX_HEADERS) {
    const id = readAsciiCode(rest, 0)
    // Version 4 stores seven bits per byte, version 3 plain bytes: 00 00 02 01 is 257 in the first
    // and 513 in the second.
    const length = version >= 4 ? readSyncsafe(rest, 4) : readUintBE(rest, 4, 4)
    // Zeros in place of an id are the padding after the last frame.
    if (id === '\0\0\0\0' || !length) break
    frames.push({ id, data: rest.subarray(HEADER_BYTES, HEADER_BYTES + length) })
    rest = rest.subarray(HEADER_BYTES + length)
  }
  return frames
}

/** Reads a 28-bit number stored as four groups of seven bits. */
const readSyncsafe = (bytes: Bytes, offset: number): number =>
  bytes.subarray(offset, offset + 4).reduce((value, byte) => (value << 7) | (byte & 0x7f), 0)

function readPicture(data: Bytes): Blob | undefined {
  const type = decodeLegacyText(data.subarray(1))
  // One byte of picture type and a description come before the picture.
  const description = skipText(data.subarray(1), LATIN_1).subarray(1)
  // Some writers give no real MIME type; without a slash the type is dropped and `toCover` looks
  // at the picture's first bytes.
  return toCover(skipText(description, data[0]!), type.includes('/') ? type : undefined)
}

/** Returns what follows a zero-terminated string; empty if the terminator is missing. */
function skipText(bytes: Bytes, encoding: number): Bytes {
  const width = encoding === UTF_16 || encoding === UTF_16_BE ? 2 : 1
  let offset = 0
  // Steps by whole characters, because UTF-16 zeros count only when aligned. In 41 00 00 00 the
  // letter ends at 2 and the rest starts at 4; a search by single bytes would stop inside the
  // letter.
  while (offset < bytes.length && (bytes[offset] || bytes[offset + width - 1])) offset += width
  return bytes.subarray(offset + width)
}

function decodeText(bytes: Bytes, encoding: number): string {
  if (encoding === UTF_8) return decodeUtf8Text(bytes)
  // TextDecoder's "latin1" is really windows-1252, so each byte is widened to a UTF-16 unit.
  if (encoding === LATIN_1)
    return trimText(new TextDecoder('utf-16le').decode(new Uint16Array(bytes)))
  const hasByteOrderMark = bytes[0] === 0xff || bytes[0] === 0xfe
  // A leading 0xfe means big-endian whatever was declared. UTF-16 without a mark is read as
  // little-endian.
  const charset = encoding === UTF_16_BE || bytes[0] === 0xfe ? 'utf-16be' : 'utf-16le'
  return trimText(new TextDecoder(charset).decode(bytes.subarray(hasByteOrderMark ? 2 : 0)))
}
