import type { AccessState } from '@/protocol/events/genesis'
import type { StreamType } from '@/protocol/types'
import type { ChunkCacheRow, RawEventRow, SeatRow } from '@/storage/schema'
import type { UnverifiedEvents } from '@/storage/log/unverified-events'
import type { EventIdAndTime } from '../chunks/chunks'
import type { ParticipationState } from '../participation'

/** A stored chunk's metadata, as the sync coordinator sees it. */
export interface ChunkView {
  id: string
  chatId: string
  streamType: StreamType
  date: string
  seq: number
  status: string
  hash: string
  merkleRoot: string
  eventCount: number
  previousChunkId: string | null
  createdAt: Date
  closedAt?: Date
  confirmedAt?: Date
}

/** A time range that includes both ends. */
export interface TimeSpan {
  from: Date
  to: Date
}

export const spanOfDays = (firstDay: string, lastDay = firstDay): TimeSpan => ({
  from: new Date(`${firstDay}T00:00:00.000Z`),
  to: new Date(`${lastDay}T23:59:59.999Z`),
})

/** Returns the span of one UTC hour ("00" to "23") of a day. */
export const spanOfHour = (day: string, hour: string): TimeSpan => ({
  from: new Date(`${day}T${hour}:00:00.000Z`),
  to: new Date(`${day}T${hour}:59:59.999Z`),
})

export interface StreamSpan extends TimeSpan {
  streamType: StreamType
}

export interface SpanEventIds {
  /** Event ids, sorted by time and then by id. */
  ids: string[]
  /** The time of the newest event in epoch milliseconds, or 0 if there is none. */
  newest: number
}

/** The storage that history sync needs. Times are epoch milliseconds. */
export interface SyncStorage {
  // ── The log ──
  readonly unverified: UnverifiedEvents
  /** Returns the event ids in each span. Reads only the index, not the rows. */
  readSpans(chatId: string, spans: readonly StreamSpan[]): Promise<SpanEventIds[]>
  /**
   * Returns the id, stream and time of every event in a chat. Slower than `readSpans`, but also
   * index-only.
   */
  getEventMarks(chatId: string): Promise<(EventIdAndTime & { streamType: StreamType })[]>
  countEvents(chatId: string, from?: Date): Promise<number>
  /** Returns the chat's events with these ids, oldest first. */
  getRawEventsByIds(chatId: string, ids: readonly string[]): Promise<RawEventRow[]>
  /** Returns the events in a span, oldest first. */
  getRawEventsIn(chatId: string, span: StreamSpan, limit?: number): Promise<RawEventRow[]>
  /** Returns the events from `since` (inclusive) until now, oldest first. */
  getEventsSince(chatId: string, since: number, limit?: number): Promise<RawEventRow[]>
  getLatestEventTimestamp(chatId: string, streamType?: StreamType): Promise<number | null>
  /** Returns the time of the newest event received from another member, or null. */
  getLatestReceivedEventTimestamp(chatId: string): Promise<number | null>
  /** Returns those of the ids whose messages were edited or deleted. */
  getChangedMessages(ids: readonly string[]): Promise<Set<string>>
  /**
   * Returns those of the ids that are logged in any chat or being applied, except unverified rows to
   * fetch again. Many ids that a peer lists for one `day` are looked for on that day only.
   */
  getLoggedIds(ids: readonly string[], day?: StreamSpan & { chatId: string }): Promise<Set<string>>
  /**
   * Stores the events that are new, and returns all given events that still need to be applied. New
   * messages are logged only when they are applied.
   */
  receiveRawEvents(rows: readonly RawEventRow[]): Promise<RawEventRow[]>
  deleteRawEvents(ids: readonly string[]): Promise<void>
  updateRawEvents(changes: readonly (Partial<RawEventRow> & { id: string })[]): Promise<void>

  // ── Chunks and per-day digests ──
  getChunk(id: string): Promise<ChunkView | undefined>
  saveChunk(chunk: ChunkView): Promise<void>
  getChunkCachesForChat(chatId: string): Promise<ChunkCacheRow[]>
  getChunkCaches(ids: readonly string[]): Promise<ChunkCacheRow[]>
  /**
   * Returns a chat's days from `firstDay` on, and the newest one of each stream without any. Days of the
   * membership stream are few, and all returned.
   */
  getChunkCachesFrom(chatId: string, firstDay: string): Promise<ChunkCacheRow[]>
  /** Returns the ids of at most `limit` days that have changed since a time (epoch ms). */
  getDaysChangedSince(chatId: string, since: number, limit: number): Promise<string[]>
  /** Writes the `next` day rows, skipping any day that has changed since `read` was loaded. */
  replaceChunkCaches(read: readonly ChunkCacheRow[], next: readonly ChunkCacheRow[]): Promise<void>

  // ── The chat ──
  getChatAccessState(chatId: string): Promise<AccessState | undefined>
  getChatParticipation(chatId: string): Promise<ParticipationState>
  /** Whether some of the chat's older history may never have arrived. */
  lacksHistory(chatId: string): Promise<boolean>
  setLacksHistory(chatId: string, lacksHistory: boolean): Promise<void>
  /** Whether a chat restored from an account file still lacks what was written just before that file was saved. */
  lacksLatest(chatId: string): Promise<boolean>
  /** Returns a DID's active seat, or else its newest closed one. */
  getChatIntroduction(chatId: string, did: string): Promise<SeatRow | undefined>
}
