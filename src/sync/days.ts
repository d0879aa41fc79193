import { SYNCED_STREAM_TYPES } from '@/protocol/codes'
import { buildChunkId } from '@/protocol/time'
import { countWork } from '@/base/counters'
import type { ChunkCacheRow } from '@/storage/schema'
import { type ChunkHashCache, computeHourHashes, getUTCDateString, idSetDigest } from './chunks'
import {
  type AnnounceDrillDown,
  type ChunkState,
  type HourDigests,
  MAX_LISTED_IDS,
  type StreamDay,
} from './frames'
import { horizonDay } from './planning'
import { type LoggedSpan, spanOfDays, spanOfHour, type SyncStorage } from './storage'

// What this device holds of a chat, told by the digests of its days.

export interface DaysContext {
  readonly storage: SyncStorage
  readonly chunkHashCache: ChunkHashCache
  readonly listedDays: ListedDays
  /** When (ms) the days of a chat were last compared with its log. */
  readonly comparedAt: Map<string, number>
  /** Up to when (ms) a chat's history is no longer kept; 0 keeps all. */
  readonly cutoffOf: (chatId: string) => number
}

/** To count a long log takes time, and hardly ever tells anything new. */
export const COMPARE_AGAIN_MS = 300_000

/** The chat's days that have events, with digests that fit the log. */
export async function readDays(context: DaysContext, chatId: string): Promise<ChunkCacheRow[]> {
  countWork('sync.chunkState.build')
  const stored = await context.storage.getChunkCachesForChat(chatId)
  const days = (await isInStep(context, chatId, stored))
    ? stored
    : await repairChunkCache(context, chatId, stored)
  return digestDays(
    context,
    chatId,
    days.filter(({ count }) => count > 0),
  )
}

/** Every stream stands in it, also without a day. */
export function chunkStateOf(
  { chunkHashCache }: DaysContext,
  days: readonly ChunkCacheRow[],
): ChunkState {
  const state: ChunkState = Object.fromEntries(SYNCED_STREAM_TYPES.map((stream) => [stream, {}]))
  for (const { id, streamType, date, hash: h, count: n } of days) {
    const ofStream = state[streamType]
    if (!ofStream) continue
    ofStream[`${date}:0`] = { h, n }
    chunkHashCache.set(id, h, n)
  }
  return state
}

/** Small days are told by their events, large ones by their hours. */
export async function drillDownOf(
  { storage, listedDays }: DaysContext,
  chatId: string,
  days: readonly ChunkCacheRow[],
): Promise<AnnounceDrillDown[]> {
  const listed = new Map(days.filter(isListed).map((day) => [day.id, listedDays.get(day)]))
  const unread = days.filter(({ id }) => listed.has(id) && !listed.get(id))
  const logged = unread.length ? await storage.readSpans(chatId, unread.map(spanOf)) : []
  for (const [at, day] of unread.entries()) {
    listed.set(day.id, logged[at])
    listedDays.set(day, logged[at]!)
  }
  return days.flatMap((day): AnnounceDrillDown | [] => {
    const { id, streamType: st, date: d, count: n, hours: hrs, updatedAt } = day
    const events = listed.get(id)
    if (!events) return { st, d, m: 'hours', n, t: updatedAt.getTime() * 1000, data: { hrs } }
    const { ids, newest } = events
    return ids.length ? { st, d, m: 'ids', n: ids.length, t: newest * 1000, data: { ids } } : []
  })
}

const isListed = ({ count }: ChunkCacheRow): boolean => count <= MAX_LISTED_IDS

export const spanOf = ({ streamType, date }: Pick<ChunkCacheRow, 'streamType' | 'date'>) => ({
  streamType,
  ...spanOfDays(date),
})

export const spanOfHourIn = ({ st: streamType, d }: StreamDay, hour: string) => ({
  streamType,
  ...spanOfHour(d, hour),
})

// ── The log and the counts of its days ──

/**
 * Whether the days count as many events as the log has. Old ones are erased without the counts, so
 * the day of the cutoff goes on telling what every member held then.
 */
async function isInStep(
  { storage, comparedAt, cutoffOf }: DaysContext,
  chatId: string,
  days: readonly ChunkCacheRow[],
): Promise<boolean> {
  const now = Date.now()
  if (now - (comparedAt.get(chatId) ?? -Infinity) < COMPARE_AGAIN_MS) return true
  comparedAt.set(chatId, now)
  const first = firstWholeDay(cutoffOf(chatId))
  const counted = days
    .filter(({ date }) => date >= first)
    .reduce((sum, { count }) => sum + count, 0)
  return counted === (await storage.countEvents(chatId, startOf(first)))
}

/** The day after a cutoff. Every day comes after an empty text. */
const firstWholeDay = (cutoff: number): string => (cutoff > 0 ? horizonDay(cutoff + DAY_MS) : '')
const DAY_MS = 24 * 3600 * 1000

const startOf = (day: string): Date | undefined => (day ? new Date(day) : undefined)

/** Counts the days anew from the log. */
export async function repairChunkCache(
  { storage, cutoffOf }: DaysContext,
  chatId: string,
  stored: readonly ChunkCacheRow[],
): Promise<ChunkCacheRow[]> {
  countWork('sync.chunkState.repair')
  console.warn(`[SyncCoordinator] Chunk cache out of step with the log in ${chatId}`)
  const first = firstWholeDay(cutoffOf(chatId))
  const days = new Map<string, Awaited<ReturnType<SyncStorage['getEventMarks']>>>()
  for (const event of await storage.getEventMarks(chatId)) {
    const id = buildChunkId(chatId, event.streamType, getUTCDateString(new Date(event.at)), 0)
    const ofDay = days.get(id)
    if (ofDay) ofDay.push(event)
    else days.set(id, [event])
  }
  const updatedAt = new Date()
  const rebuilt = [...days].flatMap(([id, events]): ChunkCacheRow | [] => {
    const { streamType, at } = events[0]!
    const date = getUTCDateString(new Date(at))
    if (date < first) return []
    return {
      id,
      chatId,
      streamType,
      date,
      count: events.length,
      hash: idSetDigest(events.map((event) => event.id)),
      hours: computeHourHashes(events),
      lastEventId: events.at(-1)!.id,
      dirty: false,
      updatedAt,
    }
  })
  const emptied = stored
    .filter(({ id, date, count }) => count && date >= first && !days.has(id))
    .map((row) => ({ ...row, count: 0, hash: '', hours: {}, dirty: false, updatedAt }))
  await storage.replaceChunkCaches(stored, [...rebuilt, ...emptied])
  return [...stored.filter(({ date }) => date < first), ...rebuilt]
}

/** Computes the digests that are missing, and leaves out days whose events are gone. */
async function digestDays(
  { storage, listedDays }: DaysContext,
  chatId: string,
  days: readonly ChunkCacheRow[],
): Promise<ChunkCacheRow[]> {
  const stale = days.filter(({ dirty, hash }) => dirty || !hash)
  if (!stale.length) return [...days]
  countWork('sync.chunkState.reads', stale.length)
  const logged = await storage.readSpans(chatId, stale.map(spanOf))
  const digested = new Map<string, ChunkCacheRow>()
  for (const [at, row] of stale.entries()) {
    const { ids } = logged[at]!
    if (!ids.length) continue
    const next: ChunkCacheRow = {
      ...row,
      count: ids.length,
      hash: idSetDigest(ids),
      hours: digestHours(row, ids) ?? (await readHours(storage, row)),
      dirty: false,
      updatedAt: new Date(),
    }
    digested.set(row.id, next)
    if (isListed(next)) listedDays.set(next, logged[at]!)
  }
  await storage.replaceChunkCaches(stale, [...digested.values()])
  const isStale = new Set(stale)
  return days.flatMap((row) => (isStale.has(row) ? (digested.get(row.id) ?? []) : row))
}

/** The hours' counts cut the day's events; nothing when they do not fit. */
function digestHours({ hours }: ChunkCacheRow, ids: readonly string[]): HourDigests | undefined {
  const digests: HourDigests = {}
  let start = 0
  for (const hour of Object.keys(hours).sort()) {
    const { n, h } = hours[hour]!
    if (!n) continue
    digests[hour] = { n, h: h || idSetDigest(ids.slice(start, start + n)) }
    start += n
  }
  return start === ids.length ? digests : undefined
}

async function readHours(storage: SyncStorage, row: ChunkCacheRow): Promise<HourDigests> {
  const day = { st: row.streamType, d: row.date }
  const spans = HOURS.map((hour) => spanOfHourIn(day, hour))
  const logged = await storage.readSpans(row.chatId, spans)
  return Object.fromEntries(
    logged.flatMap(({ ids }, at) =>
      ids.length ? [[HOURS[at]!, { n: ids.length, h: idSetDigest(ids) }]] : [],
    ),
  )
}

const HOURS = Array.from({ length: 24 }, (_, hour) => String(hour).padStart(2, '0'))

// ── Days that are told by their events ──

/** Ids that are kept at most. */
const KEPT_IDS = 200_000

/** The events of small days, kept while their day does not change. */
export class ListedDays {
  readonly #days = new Map<string, LoggedSpan & { updatedAt: number }>()
  #ids = 0

  get({ id, updatedAt }: ChunkCacheRow): LoggedSpan | undefined {
    const kept = this.#days.get(id)
    return kept?.updatedAt === updatedAt.getTime() ? kept : undefined
  }

  set({ id, updatedAt }: ChunkCacheRow, logged: LoggedSpan): void {
    this.#delete(id)
    this.#days.set(id, { ...logged, updatedAt: updatedAt.getTime() })
    this.#ids += logged.ids.length
    for (const oldest of this.#days.keys()) {
      if (this.#ids <= KEPT_IDS) return
      this.#delete(oldest)
    }
  }

  #delete(id: string): void {
    this.#ids -= this.#days.get(id)?.ids.length ?? 0
    this.#days.delete(id)
  }
}
