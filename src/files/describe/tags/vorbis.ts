// FLAC and Ogg files both keep their tags as Vorbis comments.
import type { InfoBlock } from '@/protocol/types'
import type { BufferedBlob } from '../buffered-blob'
import { type Bytes, hasAsciiCode, readUintBE, readUintLE } from '../bytes'
import { type ContainerTags, decodeUtf8Text, MAX_HEADERS, TagValues, toCover } from './media-tags'

/** Tags are only looked for in this much of the file's start. */
const HEAD_BYTES = 4 * 1024 * 1024
/**
 * A longer comment ends the list instead of being skipped, and the values before it are kept.
 */
const MAX_COMMENT_BYTES = 1024 * 1024

const FLAC_COMMENTS = 4
const FLAC_PICTURE = 6
const FLAC_LAST_BLOCK = 0x80

const OGG_HEADER_BYTES = 27
const OGG_COMMENT_PREFIXES = ['\x03vorbis', 'OpusTags']

/**
 * Walks the metadata blocks that follow the 4-byte signature. Each has one byte of flags and type,
 * three bytes of length, and a body. A block that runs past the bytes read ends the walk, but what
 * was found before it is still returned. A later block of the same type replaces the earlier
 * result.
 */
export async function readFlacTags(file: BufferedBlob): Promise<ContainerTags> {
  const head = await file.read(0, HEAD_BYTES)
  const tags: ContainerTags = { blocks: [] }
  if (!hasAsciiCode(head, 0, 'fLaC')) return tags
  for (let offset = 4, count = 0; count < MAX_HEADERS; count++) {
    const end = offset + 4 + readUintBE(head, offset + 1, 3)
    if (end > head.length) break
    const flags = head[offset]!
    // The top bit marks the last block and the rest is the type: 0x84 is a comment block with
    // nothing after it.
    const type = flags & ~FLAC_LAST_BLOCK
    if (type === FLAC_COMMENTS) tags.blocks = [readComments(head.subarray(offset + 4, end))]
    if (type === FLAC_PICTURE) tags.cover = readFlacPicture(head.subarray(offset + 4, end))
    if (flags & FLAC_LAST_BLOCK) break
    offset = end
  }
  return tags
}

function readFlacPicture(block: Bytes): Blob | undefined {
  const skipField = (offset: number) => offset + 4 + readUintBE(block, offset, 4)
  // Skips picture type, MIME type and description, then four numbers that describe the picture.
  const dataField = skipField(skipField(4)) + 16
  const end = skipField(dataField)
  return end > block.length ? undefined : toCover(block.subarray(dataField + 4, end))
}

export async function readOggTags(file: BufferedBlob): Promise<ContainerTags> {
  for (const payload of oggPages(await file.read(0, HEAD_BYTES))) {
    // Only the start of a page's payload is compared, so a comment header is found only where it
    // opens a page.
    const prefix = OGG_COMMENT_PREFIXES.find((code) => hasAsciiCode(payload, 0, code))
    const block = prefix && readComments(payload.subarray(prefix.length))
    if (block && Object.keys(block.v).length) return { blocks: [block] }
  }
  return { blocks: [] }
}

/**
 * Yields the payload of each page and stops at the first one that is cut off. Packets that span
 * pages are not joined.
 */
function* oggPages(head: Bytes) {
  for (let offset = 0; hasAsciiCode(head, offset, 'OggS');) {
    const table = offset + OGG_HEADER_BYTES
    // The last header byte counts the entries of the segment table, and their sum is the payload
    // length. Entries of 255 and 10 give a payload of 265 bytes, starting 29 bytes into the page.
    const start = table + readUintBE(head, table - 1, 1)
    offset = head.subarray(table, start).reduce((end, segmentSize) => end + segmentSize, start)
    if (offset > head.length) return
    yield head.subarray(start, offset)
  }
}

function readComments(list: Bytes): InfoBlock {
  const values = new TagValues('vorbis')
  const vendorEnd = 4 + readUintLE(list, 0, 4)
  let offset = vendorEnd + 4
  // The announced count is capped, so a damaged one cannot keep the loop running.
  for (let left = Math.min(readUintLE(list, vendorEnd, 4), MAX_HEADERS); left > 0; left--) {
    const length = readUintLE(list, offset, 4)
    const end = offset + 4 + length
    if (!length || length > MAX_COMMENT_BYTES || end > list.length) break
    const comment = decodeUtf8Text(list.subarray(offset + 4, end))
    const equals = comment.indexOf('=')
    // Skips comments with no name or no equals sign. Only the first sign splits, so "title=a=b"
    // gives TITLE the value "a=b".
    if (equals > 0)
      values.add(comment.slice(0, equals).trim().toUpperCase(), comment.slice(equals + 1).trim())
    offset = end
  }
  return values.toBlock()
}
