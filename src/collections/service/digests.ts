import type { TransportEnvelope } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import { hasBroadcastChannel } from '@/storage/db/watch-table'
import type { PartitionLists, StateDigests } from '@/sync/wire/frames'
import { type CollectionFold, foldDeclarations } from '../rules/fold'
import { chunkHash, keyPartition, stateKey, withinHorizon } from '../rules/records'
import type { RecordValidationContext } from './apply-records'
import { CHUNK_INDEX_NAME, indexKeysIn } from './tables'

type ChunkKey = [chatId: string, owner: string, name: string, chunk: number]

/** Summarises each chat's records for state sync, reading only index keys. */
export class Digests {
  readonly #snapshots = new Map<string, ReturnType<typeof readSnapshot>>()

  constructor(private readonly db: ChatDatabase) {}

  /** Drops what is cached for these chats, or for all chats. */
  forget(chatIds?: readonly string[]): void {
    if (!chatIds?.length) this.#snapshots.clear()
    else for (const chatId of chatIds) this.#snapshots.delete(chatId)
  }

  async hasCollections(chatId: string): Promise<boolean> {
    const { chunks, declarations } = await this.#snapshot(chatId)
    return chunks.length + declarations.length > 0
  }

  /** Returns the hash of each chunk, and deletes the chunks that have passed their horizon. */
  async announce(chatId: string, { roles, now }: RecordValidationContext): Promise<StateDigests> {
    const { chunks, declarations } = await this.#snapshot(chatId)
    const digests: StateDigests = {}
    // The chunks of a collection follow one another.
    let fold: CollectionFold | undefined
    for (const { key, hash } of chunks) {
      const [, owner, name, chunk] = key
      if (fold?.owner !== owner || fold.name !== name)
        fold = foldDeclarations(owner, name, declarations, roles.levelAt, now)
      const { description } = fold.current
      if (!description) continue
      if (withinHorizon(chunk, description, now)) digests[stateKey(owner, name, chunk)] = hash
      else await recordsOfChunk(this.db, key).delete()
    }
    return digests
  }

  #snapshot(chatId: string) {
    const known = this.#snapshots.get(chatId)
    if (known) return known
    const snapshot = readSnapshot(this.db, chatId)
    // Without BroadcastChannel, another tab's writes would go unnoticed.
    if (hasBroadcastChannel()) this.#snapshots.set(chatId, snapshot)
    snapshot.catch(() => this.forget([chatId]))
    return snapshot
  }
}

async function readSnapshot(db: ChatDatabase, chatId: string) {
  const tables = [db.collectionRecords, db.collectionDeclarations]
  const [keys, ids, rows] = await db.transaction('r', tables, async () => {
    const found = await indexKeysIn<ChunkKey>(db.collectionRecords, CHUNK_INDEX_NAME, chatId)
    const lists = await Promise.all(found.map((key) => recordsOfChunk(db, key).primaryKeys()))
    return [found, lists, await db.collectionDeclarations.where({ chatId }).toArray()] as const
  })
  return {
    chunks: keys.map((key, at) => ({ key, hash: chunkHash(ids[at]!) })),
    declarations: rows.map(({ declaration }) => declaration),
  }
}

const recordsOfChunk = (db: ChatDatabase, key: ChunkKey) =>
  db.collectionRecords.where(CHUNK_INDEX_NAME).equals(key)

/**
 * Lists the record ids of the chunks that a peer names, by bucket. Looks up only those that we hold,
 * since a peer may name hundreds of thousands.
 */
export async function partitionIds(
  db: ChatDatabase,
  chatId: string,
  keys: readonly string[],
): Promise<PartitionLists> {
  const named = new Set(keys)
  const held = await indexKeysIn<ChunkKey>(db.collectionRecords, CHUNK_INDEX_NAME, chatId)
  const lists: PartitionLists = {}
  for (const chunk of held) {
    const [, ...place] = chunk
    const text = stateKey(...place)
    if (!named.has(text)) continue
    const buckets: Record<string, string[]> = (lists[text] = {})
    // Rows with the same index key come sorted by id.
    for (const { id, key } of await recordsOfChunk(db, chunk).toArray())
      (buckets[keyPartition(key)] ??= []).push(id)
  }
  return lists
}

export async function envelopesByIds(
  db: ChatDatabase,
  chatId: string,
  ids: readonly string[],
): Promise<TransportEnvelope[]> {
  const rows = await db.collectionRecords.bulkGet([...new Set(ids)])
  return rows.flatMap((row) => (row?.chatId === chatId ? JSON.parse(row.envelope) : []))
}
