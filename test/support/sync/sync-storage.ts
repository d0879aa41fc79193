/*
 * Keeps events, chunks, day rows and chats in maps and answers the queries of the sync code from
 * them. Reads of a chat's events go through `#log`, which filters and sorts the whole map on each
 * call. Logging a new event also updates the row of its day and marks it as dirty. Such a row is
 * replaced and not changed in place, and `replaceChunkCaches` relies on this to notice that a day
 * has changed since it was read.
 */
import { pinnedAccessState } from '@/protocol/events/genesis'
import { buildChunkId } from '@/protocol/time'
import type { StreamType } from '@/protocol/types'
import type { ChatRow, ChunkCacheRow, RawEventRow, SeatRow } from '@/storage/schema'
import { getUTCDateString, getUTCHourString } from '@/sync/chunks/chunks'
import { participationOf } from '@/sync/participation'
import type {
  ChunkView,
  SpanEventIds,
  StreamSpan,
  SyncStorage,
  TimeSpan,
} from '@/sync/storage/sync-storage'
import { UnverifiedEvents } from '@/storage/log/unverified-events'

/** In-memory sync storage. It uses no timers, so it works in tests with fake timers. */
export class MemorySyncStorage implements SyncStorage {
  readonly unverified = new UnverifiedEvents()
  /**
   * Keyed by event id alone, across all chats, so an id can belong to only one chat.
   */
  readonly events = new Map<string, RawEventRow>()
  readonly chunks = new Map<string, ChunkView>()
  readonly days = new Map<string, ChunkCacheRow>()
  readonly chats = new Map<string, Partial<ChatRow>>()
  readonly seats: SeatRow[] = []
  /** The ids of messages that were edited or deleted. */
  readonly changedMessages = new Set<string>()

  /**
   * Gives one result per span, in the order of the spans. A span without events has no ids and a
   * `newest` of 0.
   */
  async readSpans(chatId: string, spans: readonly StreamSpan[]): Promise<SpanEventIds[]> {
    return spans.map((span) => {
      const events = this.#log(chatId, span)
      const newest = events.at(-1)?.wallClockTime.getTime() ?? 0
      return { ids: events.map(({ id }) => id), newest }
    })
  }

  async getEventMarks(chatId: string) {
    return this.#log(chatId).map(({ id, streamType, wallClockTime }) => ({
      id,
      streamType,
      at: wallClockTime.getTime(),
    }))
  }

  async countEvents(chatId: string, from = new Date(0)): Promise<number> {
    return this.#log(chatId).filter(({ wallClockTime }) => wallClockTime >= from).length
  }

  /**
   * The rows come in time order, not in that of `ids`. Unknown ids and those of other chats are
   * left out.
   */
  async getRawEventsByIds(chatId: string, ids: readonly string[]): Promise<RawEventRow[]> {
    return this.#log(chatId).filter(({ id }) => ids.includes(id))
  }

  async getRawEventsIn(chatId: string, span: StreamSpan, limit?: number): Promise<RawEventRow[]> {
    return this.#log(chatId, span).slice(0, limit)
  }

  async getEventsSince(chatId: string, since: number, limit?: number): Promise<RawEventRow[]> {
    // Both ends of a span are inclusive, so the 1 ms taken off leaves out events dated at the
    // present moment or later. With the clock at 5000 and `since` at 1000, events from 1000 to
    // 4999 match.
    const span = { from: new Date(since), to: new Date(Date.now() - 1) }
    return this.#log(chatId, span).slice(0, limit)
  }

  async getLatestEventTimestamp(chatId: string, streamType?: StreamType): Promise<number | null> {
    const span = { from: new Date(0), to: new Date(Date.now() - 1) }
    // Without a `streamType`, the spread adds nothing and `#log` searches all streams.
    const newest = this.#log(chatId, { ...span, ...(streamType && { streamType }) }).at(-1)
    return newest?.wallClockTime.getTime() ?? null
  }

  async getLatestReceivedEventTimestamp(chatId: string): Promise<number | null> {
    // Unlike the method above, this sets no upper limit, so an event dated in the future counts
    // too.
    const received = this.#log(chatId).filter(({ syncedAt }) => syncedAt)
    return received.at(-1)?.wallClockTime.getTime() ?? null
  }

  async getChangedMessages(ids: readonly string[]): Promise<Set<string>> {
    return new Set(ids.filter((id) => this.changedMessages.has(id)))
  }

  async getLoggedIds(ids: readonly string[]): Promise<Set<string>> {
    return new Set(ids.filter((id) => this.events.has(id)))
  }

  receiveRawEvents = (rows: readonly RawEventRow[]): Promise<RawEventRow[]> =>
    this.logRawEvents(rows)

  /**
   * Returns the events that still have to be applied: new ones, and those logged before but not
   * yet materialized. If A is new, B is stored as materialized and C is stored but isn't, the
   * result is A and the stored C.
   */
  async logRawEvents(rows: readonly RawEventRow[]): Promise<RawEventRow[]> {
    return rows.flatMap((row) => {
      const stored = this.events.get(row.id)
      // A known event is never overwritten or counted again. The caller gets the stored row, not
      // the one it passed, and nothing if the id belongs to another chat.
      if (stored) return stored.chatId === row.chatId && !stored.materialized ? stored : []
      this.events.set(row.id, row)
      this.#countDay(row)
      return row
    })
  }

  async deleteRawEvents(ids: readonly string[]): Promise<void> {
    for (const id of ids) this.events.delete(id)
  }

  async updateRawEvents(changes: readonly (Partial<RawEventRow> & { id: string })[]) {
    for (const change of changes) {
      const stored = this.events.get(change.id)
      // Stores a merged copy, so rows handed out earlier keep their old values. Ids that aren't
      // logged are skipped.
      if (stored) this.events.set(change.id, { ...stored, ...change })
    }
  }

  getChunk = async (id: string): Promise<ChunkView | undefined> => this.chunks.get(id)

  async saveChunk(chunk: ChunkView): Promise<void> {
    this.chunks.set(chunk.id, chunk)
  }

  async getChunkCachesForChat(chatId: string): Promise<ChunkCacheRow[]> {
    return [...this.days.values()].filter((day) => day.chatId === chatId)
  }

  async getChunkCaches(ids: readonly string[]): Promise<ChunkCacheRow[]> {
    return ids.flatMap((id) => this.days.get(id) ?? [])
  }

  async getChunkCachesFrom(chatId: string, firstDay: string): Promise<ChunkCacheRow[]> {
    const days = await this.getChunkCachesForChat(chatId)
    // Besides the days from `firstDay` on, this keeps every membership day and the newest day of
    // each stream, however old. If a stream's only days are 2024-05-01 and 2024-05-03 and
    // `firstDay` is 2024-05-10, the second is still returned.
    return days.filter(
      ({ streamType, date }) =>
        streamType === 'membership' ||
        date >= firstDay ||
        days.every((other) => other.streamType !== streamType || other.date <= date),
    )
  }

  async getDaysChangedSince(chatId: string, since: number, limit: number): Promise<string[]> {
    const days = await this.getChunkCachesForChat(chatId)
    const changed = days.filter(({ updatedAt }) => updatedAt.getTime() >= since)
    // The limit takes days in the order in which they were first added, not by time of change.
    return changed.slice(0, limit).map(({ id }) => id)
  }

  async replaceChunkCaches(read: readonly ChunkCacheRow[], next: readonly ChunkCacheRow[]) {
    // A day is written only if the map still holds the very object that was read. An event logged
    // in between has put a new object there, so the outdated result is dropped and the day stays
    // dirty. A day that is neither stored nor in `read` is added. Reads must therefore hand out
    // the stored rows themselves, not copies.
    for (const day of next)
      if (this.days.get(day.id) === read.find(({ id }) => id === day.id)) this.days.set(day.id, day)
  }

  getChatAccessState = async (chatId: string) => pinnedAccessState(this.chats.get(chatId) ?? {})
  getChatParticipation = async (chatId: string) =>
    participationOf(this.chats.get(chatId)?.participation)

  lacksHistory = async (chatId: string) => this.chats.get(chatId)?.lacksHistory === true
  async setLacksHistory(chatId: string, lacksHistory: boolean): Promise<void> {
    // Creates a partial row if the chat isn't known yet.
    this.chats.set(chatId, { ...this.chats.get(chatId), lacksHistory })
  }
  lacksLatest = async () => false

  async getChatIntroduction(chatId: string, did: string): Promise<SeatRow | undefined> {
    const seats = this.seats.filter((seat) => seat.chatId === chatId && seat.avatarDid === did)
    // An active seat wins over inactive ones. Without one, the seat added last is used, so the
    // order of `seats` matters.
    return seats.find(({ isActive }) => isActive) ?? seats.at(-1)
  }

  /** Returns the chat's events, sorted by time and then by id. */
  #log(chatId: string, span?: TimeSpan & Partial<StreamSpan>): RawEventRow[] {
    // Without a span, neither time nor stream limits the result. The id decides between events of
    // the same millisecond, so the order doesn't depend on when they were logged.
    return [...this.events.values()]
      .filter(
        ({ chatId: chat, streamType, wallClockTime: at }) =>
          chat === chatId &&
          (!span?.streamType || streamType === span.streamType) &&
          (!span || (at >= span.from && at <= span.to)),
      )
      .sort((a, b) => Number(a.wallClockTime) - Number(b.wallClockTime) || byId(a, b))
  }

  /**
   * Must run once per newly stored event, as it adds one to the counts without looking at
   * `events`.
   */
  #countDay({ id: lastEventId, chatId, streamType, wallClockTime }: RawEventRow): void {
    const date = getUTCDateString(wallClockTime)
    const id = buildChunkId(chatId, streamType, date, 0)
    const day = this.days.get(id)
    const hour = getUTCHourString(wallClockTime.getTime())
    // Only the hour of the event loses its hash; the others keep theirs. An hour with `n` 2
    // becomes `n` 3 with an empty `h`, and a new hour starts at 1.
    const hours = { ...day?.hours, [hour]: { n: (day?.hours[hour]?.n ?? 0) + 1, h: '' } }
    const stale = { hash: '', hours, dirty: true, updatedAt: new Date() }
    const count = (day?.count ?? 0) + 1
    // `lastEventId` is the event logged last, which may be older than others of that day.
    this.days.set(id, { id, chatId, streamType, date, count, lastEventId, ...stale })
  }
}

/**
 * Compares by character codes and not by locale, so the order is the same on every machine.
 */
const byId = (a: RawEventRow, b: RawEventRow): number => (a.id < b.id ? -1 : Number(a.id > b.id))
