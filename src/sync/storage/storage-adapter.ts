/*
 * Answers history sync's questions about events, chunks, day digests and chats with Dexie queries
 * on the given database. Event reads by time go through `eventsIn`, which picks a compound index,
 * so that results come in time order and questions about ids or times can be answered from index
 * keys. The reads that return logged rows by id or time also filter them with `mayServe`. Day
 * digests are written back only if the stored row still matches the one read earlier, so a slow
 * calculation cannot overwrite a newer day.
 */
import { Dexie } from 'dexie'
import { inBatches } from '@/base/in-batches'
import { STREAM_TYPES } from '@/protocol/codes'
import { pinnedAccessState } from '@/protocol/events/genesis'
import type { StreamType } from '@/protocol/types'
import { retentionCutoff } from '@/storage/cleanup/retention'
import { FOUNDING_MS } from '@/storage/new-chat-row'
import type { ChatDatabase } from '@/storage/database'
import { getEventsInGroups } from '@/storage/log/events'
import type { ChunkCacheRow, ChunkRow } from '@/storage/schema'
import { participationOf } from '../participation'
import type { ChunkView, SyncStorage, TimeSpan } from './sync-storage'

/**
 * How long to wait for a restored chat's latest events. They may never come: what was written last may not have
 * been sent before the account file was saved.
 */
const LATEST_PATIENCE_MS = 7 * 24 * 60 * 60 * 1000

/** Gives history sync the storage that it needs, on the given database. */
export function createSyncStorageAdapter(db: ChatDatabase): SyncStorage {
  const { rawEvents, messagesView, chunks, chunkCache, chats } = db
  // These are called without their object from here on, so they must not rely on `this`.
  const { mayServe, isMissing, isRefused } = db.unverifiedEvents
  // Both ends are included, and events of the same time are sorted by id, the primary key. Each
  // call builds a new Dexie collection, which the caller may go on to reverse or limit.
  const eventsIn = ({ from, to }: TimeSpan, chatId: string, streamType?: StreamType) =>
    streamType
      ? rawEvents
          .where('[chatId+streamType+wallClockTime]')
          .between([chatId, streamType, from], [chatId, streamType, to], true, true)
      : rawEvents.where('[chatId+wallClockTime]').between([chatId, from], [chatId, to], true, true)

  return {
    // ── The log ──
    unverified: db.unverifiedEvents,
    // One transaction covers all spans, so they describe the log at a single moment.
    readSpans: (chatId, spans) =>
      db.transaction('r', rawEvents, () =>
        Promise.all(
          spans.map(async (span) => {
            // A function, because Dexie's `reverse` and `limit` change the collection that they
            // are called on. Sharing one would also reverse and cut the list of ids.
            const events = () => eventsIn(span, chatId, span.streamType)
            const last = events().reverse().limit(1).keys()
            // An empty span gives no key, and `newest` becomes 0.
            const [ids, [key]] = await Promise.all([events().primaryKeys(), last])
            return { ids, newest: key ? timeIn(key).getTime() : 0 }
          }),
        ),
      ),

    getEventMarks: (chatId) =>
      db.transaction('r', rawEvents, async () => {
        // The bounds leave out the time, so the range covers every stream of the chat. Results are
        // sorted by stream and only then by time.
        const events = rawEvents
          .where('[chatId+streamType+wallClockTime]')
          .between([chatId, Dexie.minKey], [chatId, Dexie.maxKey])
        const [ids, keys] = await Promise.all([events.primaryKeys(), events.keys()])
        // Ids and keys are paired by position. That holds because both come from the same range in
        // the same transaction.
        return ids.map((id, at) => {
          const [, streamType, time] = keys[at] as unknown as [string, StreamType, Date]
          return { id, streamType, at: time.getTime() }
        })
      }),

    // With `from`, the range runs to the latest possible date, so events dated in the future count
    // here, unlike in `getEventsSince`.
    countEvents: (chatId, from) =>
      (from ? eventsIn({ from, to: LATEST }, chatId) : rawEvents.where({ chatId })).count(),

    async getRawEventsByIds(chatId, ids) {
      // Removes duplicates, so that an id given twice does not return its row twice.
      const rows = await rawEvents.bulkGet([...new Set(ids)])
      return rows
        .flatMap((row) => (row?.chatId === chatId && mayServe(row) ? row : []))
        .sort((a, b) => Number(a.wallClockTime) - Number(b.wallClockTime))
    },

    // The filter comes before the limit, so `limit` counts only events that may be served.
    getRawEventsIn: (chatId, span, limit = LARGEST_LIMIT) =>
      eventsIn(span, chatId, span.streamType).filter(mayServe).limit(limit).toArray(),

    getEventsSince: (chatId, since, limit = LARGEST_LIMIT) =>
      eventsIn(untilNow(since), chatId).filter(mayServe).limit(limit).toArray(),

    async getLatestEventTimestamp(chatId, streamType) {
      // Reads one index key from the end of the range, not the row, so `mayServe` is not applied
      // here.
      const [key] = await eventsIn(untilNow(), chatId, streamType).reverse().limit(1).keys()
      return key ? timeIn(key).getTime() : null
    },

    // After a start, this is asked for hundreds of chats.
    getLatestReceivedEventTimestamp: inBatches((chatIds: string[]) =>
      db.transaction('r', rawEvents, () =>
        Promise.all(chatIds.map((chatId) => db.lastReceivedAt(chatId))),
      ),
    ),

    async getChangedMessages(ids) {
      // Ids without a message, such as those of membership events, give undefined and are dropped
      // below.
      const messages = await messagesView.bulkGet([...ids])
      return new Set(messages.flatMap((row) => (row?.isEdited || row?.isDeleted ? row.id : [])))
    },

    async getLoggedIds(ids, day) {
      // Events that are just arriving, and refused ones, count as logged although the log may have
      // no row for them.
      const isHeld = (id: string) => db.arrivingEvents.has(id) || isRefused(id)
      const logged = new Set(ids.filter(isHeld))
      const others = ids.filter((id) => !logged.has(id))
      // With a day given, 100 ids are still looked up one by one, while 101 are compared with the
      // index of that day. The second way finds only ids within the day's chat, stream and span.
      const found =
        day && others.length > FEW_IDS
          ? await eventsIn(day, day.chatId, day.streamType).primaryKeys()
          : (await getEventsInGroups(db, others)).map(({ id }) => id)
      const wanted = new Set(others)
      // A day's index also lists ids that nobody asked about, hence `wanted`. Missing ids are left
      // out, so that the caller still sees them as not logged.
      for (const id of found) if (wanted.has(id) && !isMissing(id)) logged.add(id)
      return logged
    },

    receiveRawEvents: (rows) => db.receiveRawEvents(rows),

    async updateRawEvents(rows) {
      await rawEvents.bulkUpdate(rows.map(({ id: key, ...changes }) => ({ key, changes })))
    },

    deleteRawEvents: (ids) => db.deleteRawEventsTracked(ids),

    // ── Chunks ──
    async getChunk(id) {
      const chunk = await chunks.get(id)
      return chunk && viewOf(chunk)
    },

    // Renames two fields to those of the stored row. `put` replaces the whole row, and its list of
    // event ids is written empty. `closedAt` and `confirmedAt` are not stored, since `viewOf`
    // derives their presence from the status.
    async saveChunk({ eventCount: eventsCount, previousChunkId: previousChunkHash, ...chunk }) {
      const { id, chatId, streamType, date, seq, merkleRoot, hash, status, createdAt } = chunk
      const place = { id, chatId, streamType, date, seq }
      const content = { eventIds: [], eventsCount, merkleRoot, hash, previousChunkHash }
      await chunks.put({ ...place, ...content, createdAt, status })
    },

    // ── Per-day digests ──
    getChunkCachesForChat: (chatId) => chunkCache.where({ chatId }).toArray(),
    // Days without a row are dropped, so the result can be shorter than `ids` and does not match
    // it by position.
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
          // If a stream has nothing from `firstDay` on, its last day overall must be an older one,
          // and is returned alone. With days 05-01 and 05-08 and a `firstDay` of 05-10, that is
          // 05-08. A stream without any days gives an empty list, which `flat` removes.
          return days.length ? days : ((await daysFrom(Dexie.minKey).last()) ?? [])
        })
        return (await Promise.all(ofStreams)).flat()
      }),
    // The least recently changed days come first, so the limit cuts off the newest changes. The
    // bound must be a `Date`: IndexedDB sorts numbers before dates, so a bare number would match
    // all of the chat's days.
    getDaysChangedSince: (chatId, since, limit) =>
      chunkCache
        .where('[chatId+updatedAt]')
        .between([chatId, new Date(since)], [chatId, Dexie.maxKey])
        .limit(limit)
        .primaryKeys(),
    async replaceChunkCaches(read, next) {
      const before = new Map(read.map((row) => [row.id, row]))
      // The check and the write share one transaction, so no other write can change a day between
      // them.
      await db.transaction('rw', chunkCache, async () => {
        const stored = await chunkCache.bulkGet(next.map(({ id }) => id))
        // A day that was in neither `read` nor the table counts as unchanged and is added. One
        // that has appeared or vanished since is skipped.
        const same = next.filter(({ id }, at) => isSameDay(stored[at], before.get(id)))
        await chunkCache.bulkPut(same)
      })
    },

    // ── The chat ──
    async getChatAccessState(chatId) {
      const chat = await chats.get(chatId)
      return chat && pinnedAccessState(chat)
    },

    getChatParticipation: async (chatId) =>
      participationOf((await chats.get(chatId))?.participation),
    lacksHistory: async (chatId) => (await chats.get(chatId))?.lacksHistory === true,
    async setLacksHistory(chatId, lacksHistory) {
      // Does nothing if the chat has no row. `modify` reads and writes in one transaction, so the
      // other fields keep their current values.
      await chats.where({ id: chatId }).modify((chat) => {
        chat.lacksHistory = lacksHistory
        // The user may have ended the retention rule, and everything that it erased is back.
        if (!lacksHistory && !retentionCutoff(chat.retention, Date.now()))
          delete chat.retentionErasedUntilMs
      })
    },
    async lacksLatest(chatId) {
      // A chat that is unknown or was never restored gets a `restoredAt` of 0, which fails the
      // patience check below at the latest.
      const { activeUntil = 0, restoredAt = 0, retention } = (await chats.get(chatId)) ?? {}
      const now = Date.now()
      // The members have erased, and so will not send, what the chat's retention rule does not keep.
      if (activeUntil <= retentionCutoff(retention, now)) return false
      if (restoredAt < now - LATEST_PATIENCE_MS) return false
      // The window opens a little before the last known activity and closes at the restore, so
      // that events written here afterwards do not pass for the awaited ones.
      const from = activeUntil - FOUNDING_MS
      const logged = eventsIn({ from: new Date(from), to: new Date(restoredAt) }, chatId)
      if (await logged.limit(1).count()) return false
      // The log has the senders' own times, and their clocks may be slow.
      const shown = messagesView
        .where('[chatId+pos]')
        .between([chatId, from * 1000], [chatId, restoredAt * 1000])
      // `pos` counts in thousandths of a millisecond, hence the factor of 1000 in the bounds. One
      // message in the window is enough to end the wait.
      return (await shown.limit(1).count()) === 0
    },

    getChatIntroduction: (chatId, did) => db.getIntroductionByDid(chatId, did),
  }
}

/**
 * Two absent rows are the same, and an absent one differs from any present one. Times are compared
 * as numbers, because two `Date` objects are never identical even if they hold the same time.
 */
const isSameDay = (one: ChunkCacheRow | undefined, other: ChunkCacheRow | undefined): boolean =>
  one?.count === other?.count &&
  one?.lastEventId === other?.lastEventId &&
  one?.updatedAt.getTime() === other?.updatedAt.getTime()

/** With more ids than this, reading all ids of their day is faster than looking up each. */
const FEW_IDS = 100

// ── Time helpers ──

/** The largest count that an IndexedDB request accepts. */
const LARGEST_LIMIT = 2 ** 32 - 1

/** The latest time that a date can hold. */
const LATEST = new Date(8.64e15)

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

// ── Chunks ──

function viewOf(chunk: ChunkRow): ChunkView {
  const { id, chatId, streamType, date, seq, status, hash, merkleRoot } = chunk
  const now = new Date()
  // Spreading `false` adds nothing, so an open chunk has no `closedAt` key at all, and a confirmed
  // one has both `closedAt` and `confirmedAt`.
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
