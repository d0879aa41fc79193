/*
 * Keeps history chunks and their participants' confirmations in two tables and joins them on
 * reading. Chunk rows are written without confirmations, which have rows of their own that point
 * back by `chunkId`. Readers that return a `ConfirmedChunk` fetch the chunk rows first, then pass
 * them through `confirmed` to attach the lists.
 */
import type { ChunkConfirmation, ChunkConfirmationRow, ChunkRow } from '../schema'
import type { ChatTables } from '../db/tables'

export type ConfirmedChunk = ChunkRow & { confirmations: ChunkConfirmation[] }

/** Stores a history chunk, dropping any properties that are not part of `ChunkRow`. */
export async function saveChunk(db: ChatTables, chunk: ChunkRow): Promise<void> {
  const { id, chatId, streamType, date, seq, eventIds, eventsCount, merkleRoot, hash } = chunk
  const { previousChunkHash, startTime, endTime, createdAt, status } = chunk
  // `put` replaces the whole row of that id, so an earlier `previousChunkHash` is lost if the new
  // chunk has none.
  await db.chunks.put({
    id,
    chatId,
    streamType,
    date,
    seq,
    eventIds,
    eventsCount,
    merkleRoot,
    hash,
    ...(previousChunkHash !== undefined && { previousChunkHash }),
    startTime,
    endTime,
    createdAt,
    status,
  })
}

export async function getChunk(db: ChatTables, id: string): Promise<ConfirmedChunk | null> {
  const chunk = await db.chunks.get(id)
  return chunk ? ((await confirmed(db, [chunk]))[0] ?? null) : null
}

export async function getChunksForChat(db: ChatTables, chatId: string): Promise<ConfirmedChunk[]> {
  return confirmed(db, await db.chunks.where({ chatId }).sortBy('date'))
}

/** Returns the chat's chunk whose id sorts last, or null if it has none. */
export async function getLatestChunk(
  db: ChatTables,
  chatId: string,
): Promise<ConfirmedChunk | null> {
  const chunk = await db.chunks.where({ chatId }).last()
  return chunk ? ((await confirmed(db, [chunk]))[0] ?? null) : null
}

export async function getChunkHashes(db: ChatTables, chatId: string): Promise<Map<string, string>> {
  const chunks = await db.chunks.where({ chatId }).toArray()
  return new Map(chunks.map(({ id, hash }) => [id, hash]))
}

export async function updateChunkStatus(db: ChatTables, id: string, status: string): Promise<void> {
  // Dexie's `update` never inserts, so an unknown id changes nothing and raises no error.
  await db.chunks.update(id, { status })
}

export async function saveChunkConfirmation(
  db: ChatTables,
  chunkId: string,
  { participantDid, hash, signature, timestamp }: ChunkConfirmation,
): Promise<void> {
  // One row per chunk and participant: confirming `c1` twice as `p1` gives `c1:p1` both times, and
  // the later confirmation replaces the earlier.
  const id = `${chunkId}:${participantDid}`
  await db.chunkConfirmations.put({ id, chunkId, participantDid, hash, signature, timestamp })
}

async function confirmed(db: ChatTables, chunks: ChunkRow[]): Promise<ConfirmedChunk[]> {
  const ids = chunks.map(({ id }) => id)
  // Starting each chunk with an empty list gives one without confirmations `[]`, and lets a single
  // query serve all chunks.
  const byChunk = new Map<string, ChunkConfirmation[]>(ids.map((id) => [id, []]))
  for (const row of await db.chunkConfirmations.where('chunkId').anyOf(ids).toArray())
    byChunk.get(row.chunkId)?.push(confirmationOf(row))
  return chunks.map((chunk) => ({ ...chunk, confirmations: byChunk.get(chunk.id) ?? [] }))
}

const confirmationOf = (row: ChunkConfirmationRow): ChunkConfirmation => ({
  participantDid: row.participantDid,
  hash: row.hash,
  signature: row.signature,
  timestamp: row.timestamp,
})
