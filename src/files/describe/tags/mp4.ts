/*
 * Reads tags, cover and chapters from an MP4 file's nested boxes. `readMovieBox` steps over
 * top-level boxes in the file and loads just "moov"; everything below it is searched in memory. A
 * missing box gives empty bytes, and walking those yields nothing, so lookups are chained without
 * checks and the result is then an empty block.
 */
import type { InfoBlock } from '@/protocol/types'
import type { BufferedBlob } from '../buffered-blob'
import { type Bytes, readAsciiCode, readUintBE } from '../bytes'
import {
  type ContainerTags,
  decodeUtf8Text,
  MAX_HEADERS,
  MAX_TAG_BYTES,
  TagValues,
  toCover,
} from './media-tags'

const TEXT_VALUE = 1
const INTEGER_VALUE = 21
const COVER_TYPES = new Map([
  [13, 'image/jpeg'],
  [14, 'image/png'],
])

export async function readMp4Tags(file: BufferedBlob): Promise<ContainerTags> {
  const userData = findBox(await readMovieBox(file), 'udta')
  const values = new TagValues('mp4')
  let cover: Blob | undefined
  for (const item of boxes(findBox(metaChildren(findBox(userData, 'meta')), 'ilst'))) {
    const data = findBox(item.payload, 'data')
    // The value's type sits in bytes 1 to 3, and the value itself starts at byte 8.
    const valueType = readUintBE(data, 1, 3)
    const value = data.subarray(8)
    // A type that is not in the map leaves `toCover` to recognise the picture by its first bytes.
    if (item.type === 'covr') cover ??= toCover(value, COVER_TYPES.get(valueType))
    else values.add(item.type, readValue(item.type, valueType, value))
  }
  return { blocks: [values.toBlock(), readChapters(findBox(userData, 'chpl'))], cover }
}

/** Returns the payload of the top-level "moov" box; empty if it is missing or too large. */
async function readMovieBox(file: BufferedBlob): Promise<Bytes> {
  for (let offset = 0, count = 0; count < MAX_HEADERS; count++) {
    // Sixteen bytes hold either form of header.
    const box = readHeader(await file.read(offset, 16), 0)
    if (!box || (box.type === 'moov' && box.size > MAX_TAG_BYTES)) break
    if (box.type === 'moov') return file.read(offset + box.headerSize, box.size - box.headerSize)
    offset += box.size
  }
  return new Uint8Array()
}

function readHeader(bytes: Bytes, offset: number) {
  const shortSize = readUintBE(bytes, offset, 4)
  // A short size of 1 announces a 64-bit size after the type, which makes the header 16 bytes.
  const headerSize = shortSize === 1 ? 16 : 8
  const size = shortSize === 1 ? readUintBE(bytes, offset + 8, 8) : shortSize
  // A size includes its header. Refusing smaller ones, zero among them, means that each step moves
  // forward.
  if (offset + headerSize > bytes.length || size < headerSize) return undefined
  return { type: readAsciiCode(bytes, offset + 4), size, headerSize }
}

function* boxes(bytes: Bytes) {
  for (let offset = 0, count = 0; count < MAX_HEADERS; count++) {
    const box = readHeader(bytes, offset)
    if (!box) return
    yield { type: box.type, payload: bytes.subarray(offset + box.headerSize, offset + box.size) }
    offset += box.size
  }
}

/** Returns the payload of the first child of that type; empty if there is none. */
function findBox(bytes: Bytes, type: string): Bytes {
  for (const box of boxes(bytes)) if (box.type === type) return box.payload
  return new Uint8Array()
}

/** MP4 starts a "meta" box with four bytes of version and flags; QuickTime does not. */
function metaChildren(meta: Bytes): Bytes {
  // In a QuickTime box, offset 4 holds the first child's type, not its size. "hdlr" read as a size
  // is 1,751,411,826, far beyond the box, so the bytes are kept from 0.
  const first = readHeader(meta, 4)
  return first && 4 + first.size <= meta.length + 8 ? meta.subarray(4) : meta
}

function readValue(item: string, valueType: number, value: Bytes): string | number | undefined {
  if (valueType === TEXT_VALUE) return decodeUtf8Text(value)
  if ((item === 'trkn' || item === 'disk') && value.length >= 4) return readPosition(value)
  const isInteger = valueType === INTEGER_VALUE && value.length >= 1 && value.length <= 4
  // `| 0` makes four-byte values signed: ff ff ff ff becomes -1.
  return isInteger ? readUintBE(value, 0, 4) | 0 : undefined
}

/** Returns a track or disc number such as "3/12". */
function readPosition(value: Bytes): string | undefined {
  // 00 00 00 03 00 0c gives "3/12", and a total of zero gives just "3". A zero number gives no
  // value, even beside a total.
  const number = readUintBE(value, 2, 2)
  const total = value.length >= 6 ? readUintBE(value, 4, 2) : 0
  if (!number) return undefined
  return total ? `${number}/${total}` : `${number}`
}

/** Maps each chapter's start, in milliseconds, to its title. */
function readChapters(list: Bytes): InfoBlock {
  const chapters = new TagValues('chapters')
  // Byte 8 counts the entries, which start at byte 9. Each has eight bytes of start, one of title
  // length, and the title.
  for (let left = list[8] ?? 0, offset = 9; left > 0; left--) {
    const length = list[offset + 8]
    // An empty title or an entry that runs past the end stops the loop; chapters read before it
    // stay.
    if (!length || offset + 9 + length > list.length) break
    // The start is stored in units of 100 ns.
    const startMs = Math.round(readUintBE(list, offset, 8) / 10_000)
    // 12,500,000 units become the key "1250". If two chapters round to the same millisecond, the
    // first with a title stays.
    chapters.add(`${startMs}`, decodeUtf8Text(list.subarray(offset + 9, offset + 9 + length)))
    offset += 9 + length
  }
  return chapters.toBlock()
}
