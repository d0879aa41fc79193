import { base64ToUint8Array, type Bytes } from '@/protocol/encoding'
import { forgetChunks } from '@/storage/file-chunks'
import type { FileMetadataRow } from '@/storage/schema'
import { assembleFile, decryptAllChunks, importFileKey } from '../chunks/cipher'
import { CHUNK_TAG_BYTES, plainChunkLength } from '../chunks/layout'
import type { ChunkPins } from './chunk-pins'
import type { FileDatabase } from './deps'

export const importKeys = async ({ ek, iv }: FileMetadataRow): Promise<[CryptoKey, Bytes]> => [
  await importFileKey(ek),
  base64ToUint8Array(iv),
]

/** Returns the decrypted file, after checking its root hash. */
export async function assembleAndDecrypt(
  db: FileDatabase,
  row: FileMetadataRow,
  signal?: AbortSignal,
): Promise<Blob> {
  const { chunks, hash, mime } = row
  const [key, baseIv] = await importKeys(row)
  return assembleFile(chunks.length, key, baseIv, hash, mime, chunkReader(db, row, signal))
}

/** Rejects unless the stored chunks decrypt to the file's root hash. Keeps none of the bytes. */
export async function verifyStoredFile(
  db: FileDatabase,
  row: FileMetadataRow,
  signal?: AbortSignal,
): Promise<undefined> {
  const [key, baseIv] = await importKeys(row)
  await decryptAllChunks(row.chunks.length, key, baseIv, row.hash, chunkReader(db, row, signal))
}

const chunkReader =
  (db: FileDatabase, row: FileMetadataRow, signal?: AbortSignal) =>
  async (index: number): Promise<Bytes> => {
    signal?.throwIfAborted()
    const hash = row.chunks[index]
    if (!hash) throw new Error(`Missing chunk index ${index} for file ${row.id}`)
    const bytes = await db.fileChunks.get(hash)
    if (!bytes) throw new Error(`Missing blob chunk: ${hash}`)
    assertChunkLength(row, index, bytes)
    return bytes
  }

/** Without this check, a file announced as small could bring chunks of any size. */
export function assertChunkLength(row: FileMetadataRow, index: number, bytes: Bytes): void {
  const expected = plainChunkLength(row, index) + CHUNK_TAG_BYTES
  if (bytes.length !== expected)
    throw new Error(`Chunk ${index} of file ${row.id} has ${bytes.length} bytes, not ${expected}`)
}

export const countHeldChunks = async (db: FileDatabase, row: FileMetadataRow): Promise<number> =>
  (await db.fileChunks.filterAvailable(row.chunks)).length

/** Deletes those of the chunks that no live file names and no running send or download uses. */
export async function dropUnusedChunks(
  { db, pins }: { db: FileDatabase; pins: ChunkPins },
  hashes: Iterable<string>,
  ignoredFileId?: string,
): Promise<void> {
  // Pins are checked on both sides of the scan: a send unpins its chunks once its row is written.
  const isUnpinned = (hash: string) => !pins.has(hash)
  const held = await db.fileChunks.filterAvailable([...hashes])
  const unused = new Set(held.filter(isUnpinned))
  if (!unused.size) return
  await db.fileMetadata
    .toCollection()
    .until(() => !unused.size)
    .each(({ id, chunks, isDeleted }) => {
      if (!isDeleted && id !== ignoredFileId) for (const hash of chunks) unused.delete(hash)
    })
  await forgetChunks(db, [...unused].filter(isUnpinned))
}
