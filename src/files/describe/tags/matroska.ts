/*
 * Reads the title, tags and cover from Matroska's tree of elements, each an id, a size and data.
 * `readSections` walks the file itself and loads just the sections that can hold tags;
 * `descendants` then walks each one in memory. Looking up a child reads headers again, so all
 * walks draw on one shared budget, which bounds the work on damaged or deeply nested input.
 */
import type { BufferedBlob } from '../buffered-blob'
import { type Bytes, readUintBE } from '../bytes'
import { type ContainerTags, decodeUtf8Text, MAX_HEADERS, TagValues, toCover } from './media-tags'

const MAX_ELEMENT_BYTES = 4 * 1024 * 1024
/**
 * Simple tags may contain simple tags, so the recursion needs a bound of its own.
 */
const MAX_DEPTH = 8

/**
 * Ids keep the length bits of their first byte, just as `readHeader` returns them.
 */
const EBML = 0x1a45dfa3
const SEGMENT = 0x18538067
const INFO = 0x1549a966
const TITLE = 0x7ba9
const TAGS = 0x1254c367
const TAG = 0x7373
const SIMPLE_TAG = 0x67c8
const TAG_NAME = 0x45a3
const TAG_STRING = 0x4487
const ATTACHMENTS = 0x1941a469
const ATTACHED_FILE = 0x61a7
const FILE_MIME_TYPE = 0x4660
const FILE_DATA = 0x465c

const SECTIONS = new Set([INFO, TAGS, ATTACHMENTS])
const CONTAINERS = new Set([...SECTIONS, SEGMENT, TAG, SIMPLE_TAG, ATTACHED_FILE])

interface Element {
  id: number
  data: Bytes
}

/** How many more element headers may be read, across all walks through one file. */
interface Budget {
  headersLeft: number
}

export async function readMatroskaTags(file: BufferedBlob): Promise<ContainerTags> {
  if (readUintBE(await file.read(0, 4), 0, 4) !== EBML) return { blocks: [] }
  const values = new TagValues('matroska')
  let cover: Blob | undefined
  const budget = { headersLeft: MAX_HEADERS }
  for await (const section of readSections(file, budget)) {
    for (const { id, data } of descendants(section, budget)) {
      if (id === TITLE) values.add('TITLE', decodeUtf8Text(data))
      if (id === ATTACHED_FILE) cover ??= readAttachedImage(data, budget)
      // Upper case gives a tag called "title" the same key as the title element; the first
      // non-empty one in file order stays. An element without a name is ignored by `add`.
      if (id === SIMPLE_TAG)
        values.add(
          childText(data, TAG_NAME, budget).toUpperCase(),
          childText(data, TAG_STRING, budget),
        )
    }
  }
  return { blocks: [values.toBlock()], cover }
}

/** Yields the contents of the elements that can hold tags, and skips the audio and video. */
async function* readSections(file: BufferedBlob, budget: Budget) {
  // The count may fall below zero, which still stops every later walk.
  for (let offset = 0; budget.headersLeft-- > 0;) {
    // A header takes at most 12 bytes: 4 of id and 8 of size.
    const header = readHeader(await file.read(offset, 16))
    if (!header) return
    const start = offset + header.length
    // Cuts an unknown or overlong size down to what is left of the file.
    const size = Math.min(header.size, file.size - start)
    if (SECTIONS.has(header.id) && size <= MAX_ELEMENT_BYTES) yield file.read(start, size)
    // The segment wraps the sections, so the walk steps into it; other elements are passed over
    // whole.
    offset = header.id === SEGMENT ? start : start + size
  }
}

/** An element of unknown size gets the size Infinity: it ends with its parent. */
function readHeader(bytes: Bytes) {
  const idLength = numberLength(bytes[0])
  const sizeLength = numberLength(bytes[idLength])
  const length = idLength + sizeLength
  // An empty input also ends here, since `numberLength` gives 9 for a missing byte.
  if (idLength > 4 || sizeLength > 8 || length > bytes.length) return undefined
  // Clears the length bit. Size bytes 42 10 have length 2, leaving 2 * 256 + 16 = 528. Powers are
  // used because bitwise operators keep just 32 bits.
  const firstBits = bytes[idLength]! & (0xff >> sizeLength)
  const size = firstBits * 256 ** (sizeLength - 1) + readUintBE(bytes, idLength + 1, sizeLength - 1)
  // All value bits set means unknown: the single byte 0xff leaves 127, which is 2 ** 7 - 1.
  const isUnknown = size >= 2 ** (7 * sizeLength) - 1
  return { id: readUintBE(bytes, 0, idLength), size: isUnknown ? Infinity : size, length }
}

/** The position of the first byte's leading 1-bit gives the length of a number in bytes. */
const numberLength = (firstByte = 0): number => Math.clz32(firstByte) - 23

function* children(bytes: Bytes, budget: Budget): Generator<Element> {
  for (let header; budget.headersLeft-- > 0 && (header = readHeader(bytes));) {
    // With an infinite size, `subarray` stops at the parent's end, and the empty rest ends the
    // walk.
    const end = header.length + header.size
    yield { id: header.id, data: bytes.subarray(header.length, end) }
    bytes = bytes.subarray(end)
  }
}

function* descendants(bytes: Bytes, budget: Budget, depth = 1): Generator<Element> {
  for (const element of children(bytes, budget)) {
    // The parent comes before its children, so the caller's own lookups in it use the budget
    // first.
    yield element
    if (CONTAINERS.has(element.id) && depth < MAX_DEPTH)
      yield* descendants(element.data, budget, depth + 1)
  }
}

/** Returns the data of the first child with that id; empty if there is none. */
function childData(parent: Bytes, id: number, budget: Budget): Bytes {
  for (const child of children(parent, budget)) if (child.id === id) return child.data
  return new Uint8Array()
}

const childText = (parent: Bytes, id: number, budget: Budget): string =>
  decodeUtf8Text(childData(parent, id, budget))

/**
 * An attachment that is not declared an image still becomes a cover if its first bytes are those
 * of a JPEG or PNG.
 */
function readAttachedImage(attachment: Bytes, budget: Budget): Blob | undefined {
  const type = childText(attachment, FILE_MIME_TYPE, budget)
  return toCover(
    childData(attachment, FILE_DATA, budget),
    type.startsWith('image/') ? type : undefined,
  )
}
