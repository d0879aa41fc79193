// Helpers shared by the chunk stores that keep their chunks on a shell's disk.

import { errorMessageOf } from '@/base/errors'
import type { Bytes } from '@/protocol/encoding'
import { type ChunkStore, DiskFullError } from '@/storage/chunk-store'

/** Recognises a shell's "disk is full" error and a `DiskFullError`, by their messages. */
export const isDiskFull = (error: unknown): boolean =>
  /Места на диске нет|ENOSPC/.test(errorMessageOf(error) ?? '')

/** Returns a `catch` handler that rethrows a shell's "disk is full" error as `DiskFullError`. */
export const rethrowPutError =
  (hash: string) =>
  (error: unknown): never => {
    throw isDiskFull(error) ? new DiskFullError(hash, { cause: error }) : error
  }

export async function getOneByOne(
  store: Pick<ChunkStore, 'get'>,
  hashes: readonly string[],
): Promise<(Bytes | undefined)[]> {
  const chunks = []
  for (const hash of hashes) chunks.push(await store.get(hash))
  return chunks
}
