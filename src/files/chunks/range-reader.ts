import type { Bytes } from '@/protocol/encoding'
import { decryptChunk } from './cipher'
import { type ChunkLayout, plainChunkLength, rangeToChunks } from './layout'

/** Random access to a file's plaintext. */
export interface RangeReader {
  readonly size: number
  /** Returns fewer than `length` bytes if the range runs past the end of the file. */
  read(offset: number, length: number): Promise<Bytes>
}

export interface RangePlan extends ChunkLayout {
  /** The chunk hashes, in file order. */
  chunks: readonly string[]
  /** Returns a chunk's encrypted bytes, or undefined if it is not available. */
  getChunk(hash: string, index: number): Promise<Bytes | undefined>
}

export class ChunkMissingError extends Error {
  override name = 'ChunkMissingError'

  constructor(
    readonly index: number,
    readonly hash: string,
  ) {
    super(`Куска ${index} нет: ${hash}`)
  }
}

/** Returns a reader that checks the hash of each chunk it reads. It cannot check the root hash. */
export function chunkRangeReader(plan: RangePlan, key: CryptoKey, baseIv: Bytes): RangeReader {
  async function read(offset: number, length: number): Promise<Bytes> {
    const range = rangeToChunks(offset, length, plan.chunkSize, plan.size)
    const result = new Uint8Array(range.length)
    for (let index = range.first, position = 0; index <= range.last; index++) {
      const plain = await readChunk(index)
      const wanted = plain.subarray(
        index === range.first ? range.skipHead : 0,
        plain.length - (index === range.last ? range.skipTail : 0),
      )
      result.set(wanted, position)
      position += wanted.length
    }
    return result
  }

  async function readChunk(index: number): Promise<Bytes> {
    const hash = plan.chunks[index]
    if (!hash) throw new ChunkMissingError(index, 'нет в списке кусков')
    const encrypted = await plan.getChunk(hash, index)
    if (!encrypted) throw new ChunkMissingError(index, hash)
    const plain = await decryptChunk(index, key, baseIv, encrypted, hash)
    // The sender chose both the hashes and the sizes, so a chunk can match one and not the other.
    if (plain.length !== plainChunkLength(plan, index))
      throw new Error(`Chunk ${index} has the wrong length`)
    return plain
  }

  return { size: plan.size, read }
}
