import { uint8ArrayToBase64 } from '@/protocol/encoding'
import type { FileBody } from '@/protocol/events/file-events'
import type { FileMetadataRow } from '@/storage/schema'
import { encryptFileChunks, exportFileKey } from '../../chunks/cipher'
import { fileRootHash } from '../../chunks/hashes'
import type { FileServiceDeps } from '../deps'
import { bodyOf } from '../file-rows'
import { countHeldChunks, verifyStoredFile } from '../stored-chunks'

type Deps = Pick<FileServiceDeps, 'db' | 'noCrossChatDedup'>

export interface OutgoingFile {
  file: File
  chatId: string
  chunkSize: number
  /** Collects the hashes of the chunks that the file uses, so that the caller can pin them. */
  usedChunks: Set<string>
  /** Awaited before each new chunk is stored, once it is in `usedChunks`. */
  beforeStore: () => Promise<void>
  /** Called with the number of bytes encrypted so far. */
  onProgress: (bytes: number) => void
}

/** Encrypts a file into the chunk store, or reuses the chunks of a copy that is already held. */
export async function storeFileBody(deps: Deps, outgoing: OutgoingFile): Promise<FileBody> {
  const { file, chatId, chunkSize, usedChunks, beforeStore, onProgress } = outgoing
  const hash = await fileRootHash(file, chunkSize)
  const copy = await findOwnCopy(deps, outgoing, hash)
  if (copy) return bodyOf(copy)

  const { key, baseIv, chunkHashes, rootHash } = await encryptFileChunks(
    file,
    chunkSize,
    async (hash, encrypted, index) => {
      usedChunks.add(hash)
      await beforeStore()
      await deps.db.fileChunks.put(hash, encrypted, chatId)
      onProgress(Math.min((index + 1) * chunkSize, file.size))
    },
  )
  if (rootHash !== hash) throw new Error(`The file "${file.name}" changed while it was sent`)
  const ek = await exportFileKey(key)
  return { chunks: chunkHashes, chunkSize, ek, iv: uint8ArrayToBase64(baseIv), hash }
}

async function findOwnCopy(
  { db, noCrossChatDedup }: Deps,
  { file, chatId, chunkSize, usedChunks }: OutgoingFile,
  rootHash: string,
): Promise<FileMetadataRow | undefined> {
  for (const row of await db.fileMetadata.where({ hash: rootHash }).toArray()) {
    if (row.isDeleted || row.downloadStatus !== 'complete') continue
    if (row.chunkSize !== chunkSize || row.size !== file.size) continue
    if (row.chatId !== chatId && noCrossChatDedup()) continue
    for (const hash of row.chunks) usedChunks.add(hash)
    if (await isIntact(db, row)) return row
    usedChunks.clear()
  }
  return undefined
}

/** A row's root hash is only its sender's claim, and a streamed file has never been checked. */
const isIntact = async (db: Deps['db'], row: FileMetadataRow): Promise<boolean> =>
  (await countHeldChunks(db, row)) === row.chunks.length &&
  verifyStoredFile(db, row).then(
    () => true,
    () => false,
  )
