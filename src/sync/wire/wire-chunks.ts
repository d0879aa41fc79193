import { buildChunkId, type ChunkIdParts, parseChunkId } from '@/protocol/time'
import type { RawEventRow } from '@/storage/schema'
import { computeChunkHash, computeMerkleRoot } from '../chunks/chunks'
import type { SyncEvent, WireChunk } from './frames'
import { spanOfDays, type SyncStorage } from '../storage/sync-storage'

/** Converts a log row to the form in which sync sends it. */
export const toSyncEvent = (row: RawEventRow): SyncEvent => ({
  id: row.id,
  // Receivers require a safe integer, but then take the time from the envelope.
  ts: Math.min(Math.max(0, row.wallClockTime.getTime() * 1000), Number.MAX_SAFE_INTEGER),
  env: row.envelope,
  st: row.streamType,
  et: row.envelopeType || '',
})

/**
 * Parses a requested chunk id or "stream:day:seq" key. Returns null if it is invalid or belongs to
 * another chat.
 */
export function parseRequestedChunk(chatId: string, keyOrId: string): ChunkIdParts | null {
  const place = parseChunkId(keyOrId.includes(chatId) ? keyOrId : `${chatId}:${keyOrId}`)
  return place?.chatId === chatId ? place : null
}

/** Builds a hashed chunk from all events of one stream and day. Returns null if there are none. */
export async function getChunkData(
  storage: SyncStorage,
  { chatId, streamType, date, seq }: ChunkIdParts,
): Promise<WireChunk | null> {
  const id = buildChunkId(chatId, streamType, date, seq)
  const [chunk, rows] = await Promise.all([
    storage.getChunk(id),
    storage.getRawEventsIn(chatId, { streamType, ...spanOfDays(date) }),
  ])
  if (!rows.length) return null
  const previousChunkHash = chunk?.previousChunkId ?? null
  return withChunkHashes({
    id,
    streamType,
    date,
    seq,
    previousChunkHash,
    events: rows.map(toSyncEvent),
  })
}

/** Adds the Merkle root and hash with which the receiver verifies a chunk. */
export async function withChunkHashes(
  chunk: Omit<WireChunk, 'merkleRoot' | 'hash' | 'listed'>,
): Promise<WireChunk> {
  const merkleRoot = await computeMerkleRoot(chunk.events.map(hashedPart))
  return { ...chunk, merkleRoot, hash: hashOf({ ...chunk, merkleRoot }) }
}

/**
 * Returns why a received chunk fails verification, or undefined if it is valid. Its position was
 * already checked during parsing.
 */
export async function findChunkError(chunk: WireChunk): Promise<string | undefined> {
  const listed = chunk.listed ?? chunk.events
  if (!listed.length) return 'no events'
  if ((await computeMerkleRoot(listed.map(hashedPart))) !== chunk.merkleRoot)
    return 'Merkle root mismatch'
  return hashOf(chunk) === chunk.hash ? undefined : 'Chunk hash mismatch'
}

const hashedPart = ({ id, env: envelope }: Pick<SyncEvent, 'id' | 'env'>) => ({ id, envelope })

const hashOf = (chunk: Omit<WireChunk, 'hash'>): string =>
  computeChunkHash({
    ...chunk,
    chatId: parseChunkId(chunk.id)!.chatId,
    eventIds: (chunk.listed ?? chunk.events).map(({ id }) => id),
  })
