import { Dexie } from 'dexie'
import { STREAM_TYPES } from '@/protocol/codes'
import { pinnedAccessState } from '@/protocol/events/genesis'
import { parseChunkId } from '@/protocol/time'
import type { StreamType } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import { getEventsInGroups } from '@/storage/log/events'
import type { ChunkCacheRow, ChunkRow, RawEventRow, SeatRow } from '@/storage/schema'
import { getUTCDateString } from '../chunks/chunks'
import { participationOf } from '../participation'
import { type ChunkView, spanOfDays, type SyncStorage, type TimeSpan } from './sync-storage'
import { type AuxiliaryStorage, createAuxiliaryStorage } from './auxiliary-storage'

export interface RawEventQuery {
  streamType?: StreamType
  /** The start of an inclusive range ending at `until`, in microseconds. */
  since?: number
  until?: number
  /** Set to false to omit events that belong to a chunk. */
  includeChunked?: boolean
  offset?: number
  limit?: number
}

/** `SyncStorage` plus further queries and writes that the coordinator itself does not need. */
export interface SyncStorageAdapter extends SyncStorage, AuxiliaryStorage {
  /** Signals that every write also updates the per-day chunk cache. */
  readonly chunkCacheMaintained: true
  initialize(): Promise<void>
  close(): Promise<void>

  saveRawEvent(row: RawEventRow): Promise<void>
  saveRawEvents(rows: readonly RawEventRow[]): Promise<void>
  /** Logs the events that are new, and returns all given events that still need to be applied. */
  logRawEvents(rows: readonly RawEventRow[]): Promise<RawEventRow[]>
  deleteRawEvents(ids: readonly string[]): Promise<void>
  getRawEvent(id: string): Promise<RawEventRow | undefined>
  getRawEvents(chatId: string, query?: RawEventQuery): Promise<RawEventRow[]>
  getRawEventsByStream(chatId: string, streamType: StreamType): Promise<RawEventRow[]>
  getRawEventsByChunk(chunkId: string): Promise<RawEventRow[]>
  /** Returns a stream's events from `firstDay` to `lastDay` inclusive, oldest first. */
  getRawEventsByDateRange(
    chatId: string,
    streamType: StreamType,
    firstDay: string,
    lastDay: string,
  ): Promise<RawEventRow[]>
  /** Returns the days (YYYY-MM-DD) on which a stream has events, sorted. */
  getEventDates(chatId: string, streamType: StreamType): Promise<string[]>
  getAllEventDates(chatId: string): Promise<string[]>
  getUnmaterializedEvents(chatId: string, limit?: number): Promise<RawEventRow[]>
  getUnmaterializedEventCounts(): Promise<Record<string, number>>
  markEventMaterialized(id: string): Promise<void>

  getChunksForChat(chatId: string): Promise<ChunkView[]>
  getChunksForStream(chatId: string, streamType: StreamType): Promise<ChunkView[]>
  /** Returns the highest-numbered chunk of a stream's latest day. */
  getLatestChunk(chatId: string, streamType: StreamType): Promise<ChunkView | undefined>
  updateChunkStatus(id: string, status: string): Promise<void>
  deleteChunk(id: string): Promise<void>
  getChunkCache(id: string): Promise<ChunkCacheRow | undefined>
  putChunkCache(row: ChunkCacheRow): Promise<void>
  invalidateChunkCache(id: string): Promise<void>
  getChatIntroductions(chatId: string): Promise<SeatRow[]>
}

export function createSyncStorageAdapter(db: ChatDatabase): SyncStorageAdapter {
  const { rawEvents, chunks, chunkCache, chats, chatIntroductions } = db
  const { mayServe, isMissing, isRefused } = db.unverifiedEvents
  const logOf = (chatId: string, streamType?: StreamType) =>
    streamType
      ? rawEvents.where('[chatId+streamType]').equals([chatId, streamType])
      : rawEvents.where({ chatId })
  const eventsIn = ({ from, to }: TimeSpan, chatId: string, streamType?: StreamType) =>
    streamType
      ? rawEvents
          .where('[chatId+streamType+wallClockTime]')
          .between([chatId, streamType, from], [chatId, streamType, to], true, true)
      : rawEvents.where('[chatId+wallClockTime]').between([chatId, from], [chatId, to], true, true)
  const chunksOf = async (chatId: string, streamType: StreamType) =>
    (await chunks.where('[chatId+streamType]').equals([chatId, streamType]).toArray()).map(viewOf)

  return {
    ...createAuxiliaryStorage(db),
    chunkCacheMaintained: true,
    initialize: async () => {},
    close: async () => {},

    // ── The log ──
    unverified: db.unverifiedEvents,
    readSpans: (chatId, spans) =>
      db.transaction('r', rawEvents, () =>
        Promise.all(
          spans.map(async (span) => {
            const events = () => eventsIn(span, chatId, span.streamType)
            const last = events().reverse().limit(1).keys()
            const [ids, [key]] = await Promise.all([events().primaryKeys(), last])
            return { ids, newest: key ? timeIn(key).getTime() : 0 }
          }),
        ),
      ),

    getEventMarks: (chatId) =>
      db.transaction('r', rawEvents, async () => {
        const events = rawEvents
          .where('[chatId+streamType+wallClockTime]')
          .between([chatId, Dexie.minKey], [chatId, Dexie.maxKey])
        const [ids, keys] = await Promise.all([events.primaryKeys(), events.keys()])
        return ids.map((id, at) => {
          const [, streamType, time] = keys[at] as unknown as [string, StreamType, Date]
          return { id, streamType, at: time.getTime() }
        })
      }),

    countEvents: (chatId, from) =>
      from ? eventsIn({ ...ALWAYS, from }, chatId).count() : logOf(chatId).count(),

    async getRawEventsByIds(chatId, ids) {
      const rows = await rawEvents.bulkGet([...new Set(ids)])
      return rows
        .flatMap((row) => (row?.chatId === chatId && mayServe(row) ? row : []))
        .sort((a, b) => Number(a.wallClockTime) - Number(b.wallClockTime))
    },

    async getRawEventsByChunk(chunkId) {
      const place = parseChunkId(chunkId)
      if (!place) return []
      const { chatId, streamType, date } = place
      const ofDay = await eventsIn(spanOfDays(date), chatId, streamType).toArray()
      return ofDay.filter((row) => row.chunkId === chunkId)
    },
    getRawEventsIn: (chatId, span, limit = LARGEST_LIMIT) =>
      eventsIn(span, chatId, span.streamType).filter(mayServe).limit(limit).toArray(),
    getRawEventsByDateRange: (chatId, streamType, firstDay, lastDay) =>
      eventsIn(spanOfDays(firstDay, lastDay), chatId, streamType).toArray(),

    getEventsSince: (chatId, since, limit = LARGEST_LIMIT) =>
      eventsIn(untilNow(since), chatId).filter(mayServe).limit(limit).toArray(),

    async getLatestEventTimestamp(chatId, streamType) {
      const [key] = await eventsIn(untilNow(), chatId, streamType).reverse().limit(1).keys()
      return key ? timeIn(key).getTime() : null
    },

    getLatestReceivedEventTimestamp: (chatId) => db.lastReceivedAt(chatId),

    async getLoggedIds(ids) {
      const isHeld = (id: string) => db.arrivingEvents.has(id) || isRefused(id)
      const logged = new Set(ids.filter(isHeld))
      const others = ids.filter((id) => !logged.has(id))
      for (const { id } of await getEventsInGroups(db, others)) if (!isMissing(id)) logged.add(id)
      return logged
    },

    logRawEvents: (rows) => db.logRawEventsIfAbsent(rows),
    receiveRawEvents: (rows) => db.receiveRawEvents(rows),

    async updateRawEvents(rows) {
      await rawEvents.bulkUpdate(rows.map(({ id: key, ...changes }) => ({ key, changes })))
    },

    saveRawEvent: (row) => db.saveRawEvent(row),
    saveRawEvents: (rows) => db.saveRawEventsTracked(rows),
    deleteRawEvents: (ids) => db.deleteRawEventsTracked(ids),
    getRawEvent: (id) => rawEvents.get(id),
    getRawEventsByStream: (chatId, streamType) => logOf(chatId, streamType).toArray(),

    async getRawEvents(chatId, query = {}) {
      const { streamType, since = -Infinity, until = Infinity, includeChunked = true } = query
      const { offset = 0, limit = Infinity } = query
      const rows = await logOf(chatId, streamType)
        .filter(({ timestamp: at }) => at >= since && at <= until)
        .and(({ chunkId }) => includeChunked || !chunkId)
        .sortBy('timestamp')
      return rows.slice(offset, offset + limit)
    },

    getEventDates: async (chatId, streamType) =>
      daysIn(await eventsIn(ALWAYS, chatId, streamType).uniqueKeys()),
    getAllEventDates: async (chatId) => daysIn(await eventsIn(ALWAYS, chatId).uniqueKeys()),

    getUnmaterializedEvents: async (chatId, limit) =>
      (await db.pendingRawEvents(chatId)).slice(0, limit),
    getUnmaterializedEventCounts: async () =>
      Object.fromEntries(await db.getUnmaterializedEventCounts()),
    markEventMaterialized: (id) => db.markEventsMaterialized([id]),

    // ── Chunks ──
    async getChunk(id) {
      const chunk = await chunks.get(id)
      return chunk && viewOf(chunk)
    },

    async saveChunk({ eventCount: eventsCount, previousChunkId: previousChunkHash, ...chunk }) {
      const { id, chatId, streamType, date, seq, merkleRoot, hash, status, createdAt } = chunk
      const place = { id, chatId, streamType, date, seq }
      const content = { eventIds: [], eventsCount, merkleRoot, hash, previousChunkHash }
      await chunks.put({ ...place, ...content, createdAt, status })
    },

    getChunksForChat: async (chatId) => (await chunks.where({ chatId }).toArray()).map(viewOf),
    getChunksForStream: chunksOf,
    getLatestChunk: async (chatId, streamType) =>
      findLatestChunk(await chunksOf(chatId, streamType)),
    updateChunkStatus: (id, status) => db.updateChunkStatus(id, status),
    deleteChunk: (id) => chunks.delete(id),

    // ── Per-day digests ──
    getChunkCachesForChat: (chatId) => chunkCache.where({ chatId }).toArray(),
    getChunkCaches: async (ids) =>
      (await chunkCache.bulkGet([...ids])).filter((day) => day !== undefined),
    getChunkCachesFrom: (chatId, firstDay) =>
      db.transaction('r', chunkCache, async () => {
        const ofStreams = STREAM_TYPES.map(async (stream) => {
          const daysFrom = (first: unknown) =>
            chunkCache
              .where('[chatId+streamType+date]')
              .between([chatId, stream, first], [chatId, stream, Dexie.maxKey])
          const isWhole = stream === 'membership'
          const days = await daysFrom(isWhole ? Dexie.minKey : firstDay).toArray()
          return days.length ? days : ((await daysFrom(Dexie.minKey).last()) ?? [])
        })
        return (await Promise.all(ofStreams)).flat()
      }),
    getChunkCache: (id) => chunkCache.get(id),

    async replaceChunkCaches(read, next) {
      const before = new Map(read.map((row) => [row.id, row]))
      await db.transaction('rw', chunkCache, async () => {
        const stored = await chunkCache.bulkGet(next.map(({ id }) => id))
        const same = next.filter(({ id }, at) => isSameDay(stored[at], before.get(id)))
        await chunkCache.bulkPut(same)
      })
    },

    async putChunkCache(row) {
      await chunkCache.put(row)
    },

    async invalidateChunkCache(id) {
      await chunkCache.update(id, { dirty: true, hash: '' })
    },

    // ── The chat ──
    async getChatAccessState(chatId) {
      const chat = await chats.get(chatId)
      return chat && pinnedAccessState(chat)
    },

    getChatParticipation: async (chatId) =>
      participationOf((await chats.get(chatId))?.participation),

    getChatIntroductions: (chatId) => chatIntroductions.where({ chatId }).toArray(),

    getChatIntroduction: (chatId, did) => db.getIntroductionByDid(chatId, did),
  }
}

const isSameDay = (one: ChunkCacheRow | undefined, other: ChunkCacheRow | undefined): boolean =>
  one?.count === other?.count &&
  one?.lastEventId === other?.lastEventId &&
  one?.updatedAt.getTime() === other?.updatedAt.getTime()

// ── Time helpers ──

/** The largest count that an IndexedDB request accepts. */
const LARGEST_LIMIT = 2 ** 32 - 1

const ALWAYS: TimeSpan = { from: new Date(-8.64e15), to: new Date(8.64e15) }

/**
 * A span that ends now. Events dated in the future are excluded, since other members' clocks may
 * run fast.
 */
const untilNow = (since = 0): TimeSpan => ({
  from: new Date(since),
  to: new Date(Date.now() - 1),
})

/** Returns the time from a compound index key, where it is always the last element. */
const timeIn = (key: unknown): Date => (key as Date[]).at(-1)!

const daysIn = (keys: readonly unknown[]): string[] => [
  ...new Set(keys.map((key) => getUTCDateString(timeIn(key)))),
]

// ── Chunks ──

function viewOf(chunk: ChunkRow): ChunkView {
  const { id, chatId, streamType, date, seq, status, hash, merkleRoot } = chunk
  const now = new Date()
  return {
    id,
    chatId,
    streamType,
    date,
    seq,
    status,
    hash,
    merkleRoot,
    eventCount: chunk.eventsCount,
    previousChunkId: chunk.previousChunkHash ?? null,
    createdAt: now,
    ...(status !== 'open' && { closedAt: now }),
    ...(status === 'confirmed' && { confirmedAt: now }),
  }
}

interface ChunkPosition {
  date: string
  seq: number
}

/** Returns the latest chunk by date and `seq`. Comparing ids as strings would put 10 before 9. */
const findLatestChunk = <Chunk extends ChunkPosition>(
  chunks: readonly Chunk[],
): Chunk | undefined =>
  chunks.reduce<Chunk | undefined>(
    (latest, chunk) => (latest && compare(latest, chunk) >= 0 ? latest : chunk),
    undefined,
  )

const compare = (a: ChunkPosition, b: ChunkPosition): number =>
  a.date === b.date ? a.seq - b.seq : a.date < b.date ? -1 : 1
