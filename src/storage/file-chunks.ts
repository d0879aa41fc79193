import type { Bytes } from '@/protocol/encoding'
import { isQuotaError } from './cleanup/quota'
import { type ChunkFact, type ChunkStore, type ChunkTotal, DiskFullError } from './chunk-store'
import type { ChatTables } from './db/tables'
import { databasePorts, type StoragePorts } from './ports'
import type { FileBlobRow } from './schema'

/** Updating `usedAt` rewrites the whole chunk, so reads do it at most this often. */
const USED_AT_PRECISION_MS = 3_600_000

const stores = new WeakMap<ChatTables, { port: StoragePorts['fileChunks']; store: ChunkStore }>()

/** Returns the store that holds a database's file chunks. */
export function fileChunksOf(db: ChatTables): ChunkStore {
  const port = databasePorts(db).fileChunks
  const known = stores.get(db)
  // The port is filled when the engine loads, so a store that was built earlier must not be kept.
  if (known?.port === port) return known.store

  const inDatabase = new DatabaseChunkStore(db)
  const store = recordingChats(port?.(inDatabase) ?? inDatabase, db)
  stores.set(db, { port, store })
  return store
}

/**
 * Makes a store record the chats that each chunk comes from, on whichever disk it keeps them. The record
 * outlives an eviction: if the chunk is then fetched in another chat, the first one may still get it.
 */
function recordingChats(store: ChunkStore, { chunkChats }: ChatTables): ChunkStore {
  const put = store.put.bind(store)
  return Object.assign(store, {
    async put(hash: string, bytes: Bytes, chatId?: string): Promise<void> {
      const chats = (chatId && (await chunkChats.get(hash))?.chats) || []
      // Without a record, the chunk would count as one of an older version, which any chat may get.
      if (chatId && !chats.includes(chatId))
        await chunkChats.put({ hash, chats: [...chats, chatId] }).catch(rethrowQuotaError(hash))
      await put(hash, bytes, chatId)
    },
  })
}

const rethrowQuotaError =
  (hash: string) =>
  (error: unknown): never => {
    throw isQuotaError(error) ? new DiskFullError(hash, { cause: error }) : error
  }

/** Deletes chunks that no file needs any more. An eviction deletes only their bytes. */
export async function forgetChunks(
  { fileChunks, chunkChats }: { fileChunks: ChunkStore } & Pick<ChatTables, 'chunkChats'>,
  hashes: readonly string[],
): Promise<void> {
  if (!hashes.length) return
  await fileChunks.delete(hashes)
  await chunkChats.bulkDelete([...hashes])
}

/** Keeps chunks as rows of the table `fileBlobs`. */
export class DatabaseChunkStore implements ChunkStore {
  constructor(private readonly db: Pick<ChatTables, 'fileBlobs'>) {}

  async has(hash: string): Promise<boolean> {
    return (await this.db.fileBlobs.where(':id').equals(hash).count()) > 0
  }

  async get(hash: string): Promise<Bytes | undefined> {
    const row = await this.db.fileBlobs.get(hash)
    if (!row) return undefined
    const bytes = await readBytes(row)
    if (Date.now() - toFact(row).usedAt >= USED_AT_PRECISION_MS)
      this.db.fileBlobs.update(hash, { usedAt: new Date() }).catch(() => {})
    return bytes
  }

  async put(hash: string, bytes: Bytes): Promise<void> {
    const now = new Date()
    // A Blob is stored outside its row, so walking the table does not load the chunks.
    const data = new Blob([bytes])
    const row = { hash, data, size: data.size, createdAt: now, usedAt: now }
    await this.db.fileBlobs.put(row).catch(rethrowQuotaError(hash))
  }

  async filterAvailable(hashes: readonly string[]): Promise<string[]> {
    const held = new Set(await this.db.fileBlobs.where(':id').anyOf(hashes).primaryKeys())
    return hashes.filter((hash) => held.has(hash))
  }

  async getMany(hashes: readonly string[]): Promise<(Bytes | undefined)[]> {
    const rows = await this.db.fileBlobs.bulkGet([...hashes])
    return Promise.all(rows.map(async (row) => row && readBytes(row)))
  }

  async delete(hashes: readonly string[]): Promise<void> {
    if (hashes.length) await this.db.fileBlobs.bulkDelete([...hashes])
  }

  async usage(): Promise<ChunkTotal> {
    const facts = await this.facts()
    return { bytes: facts.reduce((sum, { size }) => sum + size, 0), count: facts.length }
  }

  hashes(): Promise<string[]> {
    return this.db.fileBlobs.toCollection().primaryKeys()
  }

  async facts(): Promise<ChunkFact[]> {
    const facts: ChunkFact[] = []
    // A cursor, because older rows hold their bytes inline and would not all fit into memory.
    await this.db.fileBlobs.each((row) => void facts.push(toFact(row)))
    return facts
  }
}

const readBytes = async ({ data }: FileBlobRow): Promise<Bytes> =>
  new Uint8Array(data instanceof Blob ? await data.arrayBuffer() : data)

function toFact({ hash, size, createdAt, usedAt }: FileBlobRow): ChunkFact {
  const storedAt = Number(createdAt ?? 0)
  return { hash, size, storedAt, usedAt: Number(usedAt ?? storedAt) }
}
