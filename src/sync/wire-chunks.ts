import { buildChunkId, type ChunkPlace, parseChunkId } from '@/protocol/time'
import type { RawEventRow } from '@/storage/schema'
import { chunkHashOf, merkleRootOf } from './chunks'
import type { SyncEvent, WireChunk } from './frames'
import { spanOfDays, type SyncStorage } from './storage'

/** A logged event as it travels. */
export const wireEventOf = (row: RawEventRow): SyncEvent => ({
  id: row.id,
  ts: row.wallClockTime.getTime() * 1000,
  env: row.envelope,
  st: row.streamType,
  et: row.envelopeType || '',
})

/** The place that a request names, by a whole id or by stream, day and number. */
export function chunkPlaceOf(chatId: string, keyOrId: string): ChunkPlace | null {
  const place = parseChunkId(keyOrId.includes(chatId) ? keyOrId : `${chatId}:${keyOrId}`)
  return place?.chatId === chatId ? place : null
}

/** A day of one stream with all its events, sealed. Null when there are none. */
export async function getChunkData(
  storage: SyncStorage,
  { chatId, streamType, date, seq }: ChunkPlace,
): Promise<WireChunk | null> {
  const id = buildChunkId(chatId, streamType, date, seq)
  const [chunk, rows] = await Promise.all([
    storage.getChunk(id),
    storage.getRawEventsIn(chatId, { streamType, ...spanOfDays(date) }),
  ])
  if (!rows.length) return null
  const previousChunkHash = chunk?.previousChunkId ?? null
  return sealChunk({ id, streamType, date, seq, previousChunkHash, events: rows.map(wireEventOf) })
}

/** Adds the hashes by which others check a chunk. */
export async function sealChunk(
  chunk: Omit<WireChunk, 'merkleRoot' | 'hash' | 'listed'>,
): Promise<WireChunk> {
  const merkleRoot = await merkleRootOf(chunk.events.map(hashedPart))
  return { ...chunk, merkleRoot, hash: hashOf({ ...chunk, merkleRoot }) }
}

/** What is wrong with a received chunk. Its place was compared when it was read. */
export async function flawIn(chunk: WireChunk): Promise<string | undefined> {
  const listed = chunk.listed ?? chunk.events
  if (!listed.length) return 'no events'
  if ((await merkleRootOf(listed.map(hashedPart))) !== chunk.merkleRoot)
    return 'Merkle root mismatch'
  return hashOf(chunk) === chunk.hash ? undefined : 'Chunk hash mismatch'
}

const hashedPart = ({ id, env: envelope }: Pick<SyncEvent, 'id' | 'env'>) => ({ id, envelope })

const hashOf = (chunk: Omit<WireChunk, 'hash'>): string =>
  chunkHashOf({
    ...chunk,
    chatId: parseChunkId(chunk.id)!.chatId,
    eventIds: (chunk.listed ?? chunk.events).map(({ id }) => id),
  })
