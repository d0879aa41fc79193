import { sha256Hex } from '@/protocol/encoding'
import { type ChunkIdParts, utcDayOf } from '@/protocol/time'
import type { StreamType } from '@/protocol/types'
import type { RawEventRow } from '@/storage/schema'
import type { HourDigests } from '../wire/frames'
import { hashRawEvent, MerkleTree } from './merkle'

/** Formats a date as YYYY-MM-DD in UTC. */
export const getUTCDateString = utcDayOf

// ── Digests ──

/** A logged event's id and time, without its envelope. */
export interface EventIdAndTime {
  id: string
  /** The event's time in epoch milliseconds. */
  at: number
}

/**
 * Returns an order-independent hash of event ids, by which members compare what they have. Empty
 * for no ids.
 */
export const idSetDigest = (ids: readonly string[]): string =>
  ids.length ? sha256Hex([...ids].sort().join(':')) : ''

export function computeHourHashes(events: readonly EventIdAndTime[]): HourDigests {
  const hours = new Map<string, string[]>()
  for (const { id, at } of events) {
    const hour = getUTCHourString(at)
    const ids = hours.get(hour)
    if (ids) ids.push(id)
    else hours.set(hour, [id])
  }
  return Object.fromEntries(
    [...hours].map(([hour, ids]) => [hour, { n: ids.length, h: idSetDigest(ids) }]),
  )
}

/** Returns the UTC hour, "00" to "23", of a time in epoch milliseconds. */
export const getUTCHourString = (at: number): string =>
  String(new Date(at).getUTCHours()).padStart(2, '0')

// ── Chunks ──

/** The fields that a chunk's hash covers. */
interface HashedChunk extends ChunkIdParts {
  id: string
  eventIds: readonly string[]
  merkleRoot: string
  previousChunkHash: string | null
}

/**
 * Computes a chunk's hash. The field order is part of the protocol: every member must get the same
 * hash.
 */
export const computeChunkHash = (chunk: HashedChunk): string => {
  const { id, chatId, streamType, date, seq, eventIds, merkleRoot, previousChunkHash } = chunk
  return sha256Hex(
    JSON.stringify({
      id,
      chatId,
      streamType,
      date,
      seq,
      eventIds,
      merkleRoot,
      previousChunkHash,
    }),
  )
}

type HashedEvent = Pick<RawEventRow, 'id' | 'envelope'>

export const computeMerkleRoot = async (events: readonly HashedEvent[]): Promise<string> =>
  MerkleTree.fromHashes(await Promise.all(events.map(hashRawEvent))).getRoot()

// ── Digest cache ──

export const CHUNK_HASH_CACHE_TTL_MS = 300_000

interface KeptDigest {
  hash: string
  count: number
  cachedAt: number
}

/** An expiring cache of per-day digests, keyed by the id of the day's first chunk. */
export class ChunkHashCache {
  readonly #digests = new Map<string, KeptDigest>()

  constructor(private readonly ttlMs = CHUNK_HASH_CACHE_TTL_MS) {}

  get(chunkId: string): { hash: string; count: number } | null {
    const kept = this.#digests.get(chunkId)
    if (!kept) return null
    if (Date.now() - kept.cachedAt <= this.ttlMs) return { hash: kept.hash, count: kept.count }
    this.#digests.delete(chunkId)
    return null
  }

  set(chunkId: string, hash: string, count: number): void {
    this.#digests.set(chunkId, { hash, count, cachedAt: Date.now() })
  }

  invalidate = (chunkId: string): void => void this.#digests.delete(chunkId)
  invalidateChat = (chatId: string): void => this.#forget(`${chatId}:`)
  invalidateChatStream = (chatId: string, streamType: StreamType): void =>
    this.#forget(`${chatId}:${streamType}:`)
  clear = (): void => this.#digests.clear()
  size = (): number => this.#digests.size
  getChunkIds = (): string[] => [...this.#digests.keys()]

  #forget(prefix: string): void {
    for (const id of this.#digests.keys()) if (id.startsWith(prefix)) this.#digests.delete(id)
  }
}
