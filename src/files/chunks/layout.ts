const KIB = 1024
const MIB = 1024 * KIB

/** How many bytes longer an encrypted chunk is than its plaintext: the AES-GCM tag. */
export const CHUNK_TAG_BYTES = 16

/** How a file is cut into chunks. Both sizes count plaintext bytes. */
export interface ChunkLayout {
  size: number
  chunkSize: number
}

/** The chunks that a byte range touches. */
export interface ChunkRange {
  first: number
  /** -1 if the range is empty. */
  last: number
  /** Plaintext bytes to drop from the start of the first chunk. */
  skipHead: number
  /** Plaintext bytes to drop from the end of the last chunk. */
  skipTail: number
  /** The length of the range, cut at the end of the file. */
  length: number
}

export function chunkSizeFor(size: number): number {
  if (size <= 10 * MIB) return 256 * KIB
  return size <= 100 * MIB ? MIB : 2 * MIB
}

/** Returns the number of chunks. An empty file has one empty chunk. */
export const chunkCount = ({ size, chunkSize }: ChunkLayout): number =>
  Math.max(1, Math.ceil(size / chunkSize))

export const plainChunkLength = ({ size, chunkSize }: ChunkLayout, index: number): number =>
  Math.max(0, Math.min(chunkSize, size - index * chunkSize))

export function rangeToChunks(
  offset: number,
  length: number,
  chunkSize: number,
  size: number,
): ChunkRange {
  if (chunkSize <= 0) throw new Error('rangeToChunks: размер куска должен быть положительным')
  if (offset < 0 || length < 0) throw new Error('rangeToChunks: отрицательный диапазон')

  const start = Math.min(offset, size)
  const end = Math.min(offset + length, size)
  if (end <= start) return { first: 0, last: -1, skipHead: 0, skipTail: 0, length: 0 }

  const first = Math.floor(start / chunkSize)
  const last = Math.floor((end - 1) / chunkSize)
  return {
    first,
    last,
    skipHead: start - first * chunkSize,
    skipTail: Math.min((last + 1) * chunkSize, size) - end,
    length: end - start,
  }
}
