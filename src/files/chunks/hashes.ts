import { type Bytes, bytesToHex, getCrypto, utf8 } from '@/protocol/encoding'
import { freeBuffers } from './free-buffers'
import { chunkCount, chunkSizeFor } from './layout'

/** A plaintext file that can be read in slices. */
export interface SliceableFile {
  readonly size: number
  slice(start: number, end: number): Pick<Blob, 'arrayBuffer'>
}

export const sha256HexOf = async (bytes: BufferSource): Promise<string> =>
  bytesToHex(new Uint8Array(await getCrypto().subtle.digest('SHA-256', bytes)))

/** Returns a file's root hash. It depends on the content and the chunk size, but not on the key. */
export async function fileRootHash(
  file: SliceableFile,
  chunkSize = chunkSizeFor(file.size),
): Promise<string> {
  const hashes: string[] = []
  for await (const plain of readPlainChunks(file, chunkSize, { ahead: true }))
    hashes.push(await sha256HexOf(plain))
  return rootHashOf(hashes)
}

export const rootHashOf = (plainHashes: readonly string[]): Promise<string> =>
  sha256HexOf(utf8(plainHashes.join('')))

/**
 * Yields a file's plaintext chunks. Each is emptied when the next is asked for. With `ahead`, the next
 * is read while the caller works on this one, so two are in memory.
 */
export async function* readPlainChunks(
  file: SliceableFile,
  chunkSize: number,
  { ahead = false } = {},
): AsyncGenerator<Bytes> {
  const { size } = file
  const count = chunkCount({ size, chunkSize })
  const read = async (index: number) => {
    const start = index * chunkSize
    const slice = file.slice(start, Math.min(start + chunkSize, size))
    return new Uint8Array(await slice.arrayBuffer())
  }
  let next: Promise<Bytes> | undefined
  for (let index = 0; index < count; index++) {
    const plain = await (next ?? read(index))
    next = ahead && index + 1 < count ? read(index + 1) : undefined
    // A caller that stops early does not hear of this error.
    next?.catch(() => {})
    yield plain
    freeBuffers(plain)
  }
}
