import type { AccessState } from '@/protocol/events/genesis'
import type { StreamType } from '@/protocol/types'
import type { ChunkCacheRow, RawEventRow, SeatRow } from '@/storage/schema'
import type { EventMark } from './chunks'
import type { ParticipationState } from './participation'

/** A stored chunk as the coordinator knows it. */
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

/** Both ends belong to it. */
export interface TimeSpan {
  from: Date
  to: Date
}

export const spanOfDays = (firstDay: string, lastDay = firstDay): TimeSpan => ({
  from: new Date(`${firstDay}T00:00:00.000Z`),
  to: new Date(`${lastDay}T23:59:59.999Z`),
})

/** @param hour UTC, "00" to "23" */
export const spanOfHour = (day: string, hour: string): TimeSpan => ({
  from: new Date(`${day}T${hour}:00:00.000Z`),
  to: new Date(`${day}T${hour}:59:59.999Z`),
})

export interface StreamSpan extends TimeSpan {
  streamType: StreamType
}

export interface LoggedSpan {
  /** In the order of their time, then of their text. */
  ids: string[]
  /** When (ms) the last one was; 0 when there is none. */
  newest: number
}

/** What history sync reads and writes. Times are milliseconds. */
export interface SyncStorage {
  // ── The log ──
  /** What is logged in each of these spans. Reads no rows. */
  readSpans(chatId: string, spans: readonly StreamSpan[]): Promise<LoggedSpan[]>
  /** A whole chat with the time of each event. Slower, but reads no rows either. */
  getEventMarks(chatId: string): Promise<(EventMark & { streamType: StreamType })[]>
  countEvents(chatId: string, from?: Date): Promise<number>
  /** In the order of time. */
  getRawEventsByIds(chatId: string, ids: readonly string[]): Promise<RawEventRow[]>
  /** In the order of time. */
  getRawEventsIn(chatId: string, span: StreamSpan, limit?: number): Promise<RawEventRow[]>
  /** In the order of time, up to now. An event of that very time is among them. */
  getEventsSince(chatId: string, since: number, limit?: number): Promise<RawEventRow[]>
  getLatestEventTimestamp(chatId: string, streamType?: StreamType): Promise<number | null>
  /** The newest event that came from another member. */
  getLatestReceivedEventTimestamp(chatId: string): Promise<number | null>
  /** Which of these events are logged, in whatever chat. */
  getLoggedIds(ids: readonly string[]): Promise<Set<string>>
  /** Logs what is new, and answers what is still to be applied. */
  logRawEvents(rows: readonly RawEventRow[]): Promise<RawEventRow[]>
  updateRawEvents(changes: readonly (Partial<RawEventRow> & { id: string })[]): Promise<void>

  // ── Chunks and the digests of days ──
  getChunk(id: string): Promise<ChunkView | undefined>
  saveChunk(chunk: ChunkView): Promise<void>
  getChunkCachesForChat(chatId: string): Promise<ChunkCacheRow[]>
  /** Writes days that were computed from `read`, except where an event has changed one since. */
  replaceChunkCaches(read: readonly ChunkCacheRow[], next: readonly ChunkCacheRow[]): Promise<void>

  // ── The chat ──
  getChatAccessState(chatId: string): Promise<AccessState | undefined>
  getChatParticipation(chatId: string): Promise<ParticipationState>
  /** The active seat of a DID, else the newest closed one. */
  getChatIntroduction(chatId: string, did: string): Promise<SeatRow | undefined>
}
