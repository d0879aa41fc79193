import { randomBytes } from 'node:crypto'
import { encryptFileChunks, exportFileKey } from '@/files/chunks/cipher'
import { uint8ArrayToBase64 } from '@/protocol/encoding'
import type { ChunkStore } from '@/storage/chunk-store'

/** Encrypts random content into a chunk store, and returns it with what is needed to read it. */
export async function storeRandomFile(
  store: Pick<ChunkStore, 'put'>,
  { size = 2500, chunkSize = 1000, chatId = 'tea' } = {},
) {
  const content = randomBytes(size)
  const { key, baseIv, chunkHashes, rootHash } = await encryptFileChunks(
    new Blob([content]),
    chunkSize,
    (hash, bytes) => store.put(hash, bytes.slice(), chatId),
  )
  const secrets = { ek: await exportFileKey(key), iv: uint8ArrayToBase64(baseIv) }
  return { content, plan: { chunks: chunkHashes, hash: rootHash, size, chunkSize, ...secrets } }
}
