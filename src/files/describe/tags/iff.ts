// WAVE and AIFF files are both lists of chunks. They differ in the byte order of the sizes.
import { BufferedBlob } from '../buffered-blob'
import { hasAsciiCode, readAsciiCode, readUintBE, readUintLE } from '../bytes'
import { readId3Tags } from './id3'
import { type ContainerTags, decodeLegacyText, MAX_HEADERS, TagValues } from './media-tags'

const FILE_HEADER_BYTES = 12
const MAX_CHUNK_BYTES = 1024 * 1024
const AIFF_TEXT_CHUNKS = new Set(['NAME', 'AUTH', 'ANNO', '(c) '])

export async function readWaveTags(file: BufferedBlob): Promise<ContainerTags> {
  if (!(await hasForm(file, 'RIFF', 'WAVE'))) return { blocks: [] }
  const values = new TagValues('riff')
  const chunks = chunkWalker(file, readUintLE)
  for await (const { id, start, size } of chunks(FILE_HEADER_BYTES, file.size)) {
    if (id !== 'LIST' || !hasAsciiCode(await file.read(start, 4), 0, 'INFO')) continue
    for await (const entry of chunks(start + 4, start + size))
      values.add(entry.id, decodeLegacyText(await file.read(entry.start, entry.size)))
  }
  return { blocks: [values.toBlock()] }
}

export async function readAiffTags(file: BufferedBlob): Promise<ContainerTags> {
  if (!(await hasForm(file, 'FORM', 'AIFF'))) return { blocks: [] }
  const values = new TagValues('aiff')
  const chunks = chunkWalker(file, readUintBE)
  let id3Chunk = { start: 0, size: 0 }
  for await (const { id, start, size } of chunks(FILE_HEADER_BYTES, file.size)) {
    if (id === 'ID3 ' || id === 'id3 ') id3Chunk = { start, size }
    if (AIFF_TEXT_CHUNKS.has(id))
      values.add(id.trimEnd(), decodeLegacyText(await file.read(start, size)))
  }
  const id3Bytes = await file.read(id3Chunk.start, id3Chunk.size)
  const { blocks, cover } = await readId3Tags(new BufferedBlob(new Blob([id3Bytes])))
  return { blocks: [values.toBlock(), ...blocks], cover }
}

async function hasForm(file: BufferedBlob, magic: string, form: string): Promise<boolean> {
  const header = await file.read(0, FILE_HEADER_BYTES)
  return hasAsciiCode(header, 0, magic) && hasAsciiCode(header, 8, form)
}

/**
 * Returns a function that yields the IFF chunks in a byte range, skipping empty and oversized ones.
 * It reads at most `MAX_HEADERS` chunk headers in total, across all calls.
 */
function chunkWalker(file: BufferedBlob, readUint: typeof readUintBE) {
  let headersLeft = MAX_HEADERS
  return async function* (from: number, to: number) {
    for (let start = from + 8; start <= to && headersLeft > 0; headersLeft--) {
      const header = await file.read(start - 8, 8)
      const size = readUint(header, 4, 4)
      if (start + size > to) return
      if (size && size <= MAX_CHUNK_BYTES) yield { id: readAsciiCode(header, 0), start, size }
      // An odd size is followed by one byte of padding.
      start += size + (size % 2) + 8
    }
  }
}
