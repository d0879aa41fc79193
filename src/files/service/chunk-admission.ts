import type { Bytes } from '@/protocol/encoding'
import type { FileMetadataRow } from '@/storage/schema'
import type { FileServiceDeps } from './deps'
import { assertChunkLength } from './stored-chunks'

/** Disk space is freed for this many chunks at once: as many as one holder may have in flight. */
const RESERVE_AHEAD_CHUNKS = 16

/**
 * Returns the step to run before each of a file's `missing` chunks is stored. It checks the chunk's
 * length and frees disk space. Space is freed only for chunks that really arrive: going by the
 * announced size would let one false announcement evict everything.
 */
export function chunkAdmission(
  { makeRoom }: Pick<FileServiceDeps, 'makeRoom'>,
  row: FileMetadataRow,
  missing: number,
  signal?: AbortSignal,
): (hash: string, bytes: Bytes) => Promise<void> {
  const indexes = new Map(row.chunks.map((hash, index) => [hash, index]))
  let reserved = 0
  return async (hash, bytes) => {
    assertChunkLength(row, indexes.get(hash)!, bytes)
    if (reserved < bytes.length) {
      reserved = bytes.length * Math.max(1, Math.min(missing, RESERVE_AHEAD_CHUNKS))
      await makeRoom(reserved).catch((error: unknown) =>
        console.warn('[FileService] Место под файл не освобождено:', error),
      )
      signal?.throwIfAborted()
    }
    reserved -= bytes.length
    missing--
  }
}
