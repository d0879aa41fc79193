import type { Bytes } from '@/protocol/encoding'
import type { FileMetadataRow } from '@/storage/schema'
import type { FileServiceDeps } from './deps'
import { assertChunkLength } from './stored-chunks'

/** How many chunks room is made for at once: as many as one holder may have in flight. */
const ROOM_AHEAD_CHUNKS = 16

/**
 * Returns the step to run before each of a file's `missing` chunks is stored. It checks the chunk's
 * length and makes room. Room follows the chunks that really arrive: going by the announced size
 * would let one false announcement evict everything.
 */
export function chunkAdmission(
  { makeRoom }: Pick<FileServiceDeps, 'makeRoom'>,
  row: FileMetadataRow,
  missing: number,
  signal?: AbortSignal,
): (hash: string, bytes: Bytes) => Promise<void> {
  const indexes = new Map(row.chunks.map((hash, index) => [hash, index]))
  let room = 0
  return async (hash, bytes) => {
    assertChunkLength(row, indexes.get(hash)!, bytes)
    if (room < bytes.length) {
      room = bytes.length * Math.max(1, Math.min(missing, ROOM_AHEAD_CHUNKS))
      await makeRoom(room).catch((error: unknown) =>
        console.warn('[FileService] Место под файл не освобождено:', error),
      )
      signal?.throwIfAborted()
    }
    room -= bytes.length
    missing--
  }
}
