import { sha256Hex } from '@/protocol/encoding'
import { buildChunkId, type ChunkIdParts, utcDayOf } from '@/protocol/time'
import type { StreamType } from '@/protocol/types'
import type { ConfirmedChunk } from '@/storage/log/chunks'
import type { RawEventRow } from '@/storage/schema'
import type { HourDigests } from '../wire/frames'
import { hashRawEvent, MerkleTree } from './merkle'

export const CHUNK_CONFIG = {
  MAX_EVENTS_PER_CHUNK: 1000,
  MAX_TIME_PER_CHUNK_MS: 86_400_000,
  /** The number of matching confirmations after which a chunk counts as confirmed. */
  MIN_CONFIRMATIONS: 2,
} as const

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

/**
 * Builds a chunk from the events of one chat, stream and day. Keeps only their hashes, not their
 * envelopes.
 */
export class ChunkBuilder {
  readonly #events: (EventIdAndTime & { leaf: Promise<string> })[] = []

  constructor(
    private readonly chatId: string,
    private readonly streamType: StreamType,
    private readonly date: string,
    private readonly seq = 0,
    private readonly previousChunkHash: string | null = null,
  ) {}

  getChatId = (): string => this.chatId
  getDate = (): string => this.date
  getEventCount = (): number => this.#events.length
  getEventIds = (): string[] => this.#events.map(({ id }) => id)
  isEmpty = (): boolean => this.#events.length === 0

  addRawEvent(event: HashedEvent & Pick<RawEventRow, 'wallClockTime'>): this {
    const { id, wallClockTime } = event
    this.#events.push({ id, at: wallClockTime.getTime(), leaf: hashRawEvent(event) })
    return this
  }

  /** Whether the chunk is full, or an event at `nextTime` would belong to another day. */
  shouldClose(nextTime?: Date): boolean {
    if (this.#events.length >= CHUNK_CONFIG.MAX_EVENTS_PER_CHUNK) return true
    if (nextTime && getUTCDateString(nextTime) !== this.date) return true
    const [first, last] = [this.#events[0], this.#events.at(-1)]
    return Boolean(first && last && last.at - first.at >= CHUNK_CONFIG.MAX_TIME_PER_CHUNK_MS)
  }

  async finalize(): Promise<ConfirmedChunk> {
    const [first, last] = [this.#events[0], this.#events.at(-1)]
    if (!first || !last) throw new Error('Cannot finalize empty chunk')
    const { chatId, streamType, date, seq, previousChunkHash } = this
    const leaves = await Promise.all(this.#events.map(({ leaf }) => leaf))
    const hashed = {
      id: buildChunkId(chatId, streamType, date, seq),
      chatId,
      streamType,
      date,
      seq,
      eventIds: this.getEventIds(),
      merkleRoot: MerkleTree.fromHashes(leaves).getRoot(),
      previousChunkHash,
    }
    return {
      ...hashed,
      hash: computeChunkHash(hashed),
      eventsCount: hashed.eventIds.length,
      startTime: first.at,
      endTime: last.at,
      createdAt: new Date(),
      status: 'closed',
      confirmations: [],
    }
  }

  /** Returns a builder for the chunk that follows the given closed one. */
  createNextBuilder({ hash }: Pick<ConfirmedChunk, 'hash'>, date = this.date): ChunkBuilder {
    const seq = date === this.date ? this.seq + 1 : 0
    return new ChunkBuilder(this.chatId, this.streamType, date, seq, hash)
  }
}

/** Verifies a stored chunk's event ids, Merkle root and hash against its events. */
export async function verifyChunk(
  chunk: ConfirmedChunk,
  events: readonly HashedEvent[],
): Promise<{ valid: true } | { valid: false; error: string }> {
  const { eventIds, eventsCount, merkleRoot, hash, previousChunkHash = null } = chunk
  const invalid = (error: string) => ({ valid: false as const, error })
  if (events.length !== eventsCount)
    return invalid(`Event count mismatch: expected ${eventsCount}, got ${events.length}`)
  const stranger = events.findIndex(({ id }, at) => id !== eventIds[at])
  if (stranger >= 0) return invalid(`Event ID mismatch at index ${stranger}`)
  if ((await computeMerkleRoot(events)) !== merkleRoot) return invalid('Merkle root mismatch')
  if (computeChunkHash({ ...chunk, previousChunkHash }) !== hash)
    return invalid('Chunk hash mismatch')
  return { valid: true }
}

/**
 * Whether enough members have confirmed a chunk. Confirmations of a different hash do not count.
 */
export const isChunkConfirmed = ({
  status,
  hash,
  confirmations,
}: Pick<ConfirmedChunk, 'status' | 'hash' | 'confirmations'>): boolean =>
  status === 'confirmed' ||
  confirmations.filter((each) => each.hash === hash).length >= CHUNK_CONFIG.MIN_CONFIRMATIONS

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
