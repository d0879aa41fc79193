import { groupBy } from '@/base/group-by'
import { inGroups } from '@/base/in-groups'
import { SYNCED_STREAM_TYPES } from '@/protocol/codes'
import { buildChunkId } from '@/protocol/time'
import { countWork } from '@/base/counters'
import type { ChunkCacheRow } from '@/storage/schema'
import { HOURS } from './hours'
import { type ChunkHashCache, computeHourHashes, getUTCDateString, idSetDigest } from './chunks'
import {
  type AnnounceDrillDown,
  type ChunkState,
  type HourDigests,
  MAX_LISTED_IDS,
  type StreamDay,
} from '../wire/frames'
import { horizonDay } from '../exchange/planning'
import { spanOfDays, spanOfHour, type SyncStorage } from '../storage/sync-storage'

// Summarizes a chat's local history as one digest per stream and day.

export interface DayDigestDeps {
  readonly storage: SyncStorage
  readonly chunkHashCache: ChunkHashCache
  /** When (epoch ms) each chat's day counts were last checked against its log. */
  readonly comparedAt: Map<string, number>
  /**
   * Returns the time (epoch ms) before which a chat's history is not kept, or 0 if all of it is.
   */
  readonly retentionCutoff: (chatId: string) => number
}

/**
 * The minimum interval between checks of the day counts. Counting a long log is slow and rarely
 * finds a mismatch.
 */
export const DAY_COUNT_CHECK_INTERVAL_MS = 300_000

/**
 * Returns all non-empty days of a chat, recomputing any digests that are out of date. Costs more the
 * longer the history is, so prefer `loadDays` and `loadDaysFrom`.
 */
export async function loadDayDigests(
  context: DayDigestDeps,
  chatId: string,
): Promise<ChunkCacheRow[]> {
  countWork('sync.chunkState.build')
  const stored = await context.storage.getChunkCachesForChat(chatId)
  const days = (await checkCounts(context, chatId, stored))
    ? stored
    : await repairChunkCache(context, chatId, stored)
  return digestFilled(context, chatId, days)
}

/** The maximum number of days that are read in one transaction. */
const DAYS_AT_ONCE = 500

/** Returns the days with these ids that have events. */
export const loadDays = async (
  context: DayDigestDeps,
  chatId: string,
  ids: readonly string[],
): Promise<ChunkCacheRow[]> => {
  const days: ChunkCacheRow[] = []
  // A member can name any number of days. New messages are logged between the groups.
  for (const group of inGroups(ids, DAYS_AT_ONCE))
    days.push(...(await context.storage.getChunkCaches(group)))
  return digestFilled(context, chatId, days)
}

/**
 * Returns the non-empty days from `first` on, all days of the membership stream, and the newest one of
 * each stream that has none since `first`.
 */
export async function loadDaysFrom(
  context: DayDigestDeps,
  chatId: string,
  first: string,
): Promise<ChunkCacheRow[]> {
  if (!first) return loadDayDigests(context, chatId)
  const days = await context.storage.getChunkCachesFrom(chatId, first)
  if (await checkCounts(context, chatId, days, first)) return digestFilled(context, chatId, days)
  context.comparedAt.delete(chatId)
  return (await loadDayDigests(context, chatId)).filter(({ date }) => date >= first)
}

const digestFilled = async (
  context: DayDigestDeps,
  chatId: string,
  days: readonly ChunkCacheRow[],
): Promise<ChunkCacheRow[]> => {
  const filled = days.filter(({ count }) => count > 0)
  return withoutUnverified(context, chatId, await digestDays(context, chatId, filled))
}

/** Takes unverified rows out of the digests, so that members offer the real events. */
async function withoutUnverified(
  { storage }: DayDigestDeps,
  chatId: string,
  days: ChunkCacheRow[],
): Promise<ChunkCacheRow[]> {
  const missing = storage.unverified.missingIn(chatId)
  if (!missing.size) return days
  const affected = new Set(missing.values())
  const digest = async (day: ChunkCacheRow): Promise<ChunkCacheRow> => {
    if (!affected.has(day.id)) return day
    const byHour = (await readIdsByHour(storage, day)).map((ids) =>
      ids.filter((id) => !missing.has(id)),
    )
    const ids = byHour.flat()
    return { ...day, count: ids.length, hash: idSetDigest(ids), hours: toHourDigests(byHour) }
  }
  const digested = await Promise.all(days.map(digest))
  return digested.filter(({ count }) => count > 0)
}

/**
 * Builds the chunk state to announce and caches its digests. Every synced stream is included, even
 * if empty.
 */
export function buildChunkStateFromCache(
  { chunkHashCache }: DayDigestDeps,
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

/**
 * Describes each day in detail, as older clients do in their announces: small days by event ids, large
 * ones by per-hour digests.
 */
export async function buildDrillDown(
  { storage }: Pick<DayDigestDeps, 'storage'>,
  chatId: string,
  days: readonly ChunkCacheRow[],
): Promise<AnnounceDrillDown[]> {
  const small = days.filter(({ count }) => count <= MAX_LISTED_IDS)
  const logged = small.length ? await storage.readSpans(chatId, small.map(streamDaySpan)) : []
  const listed = new Map(small.map(({ id }, at) => [id, logged[at]!]))
  return days.flatMap((day): AnnounceDrillDown | [] => {
    const { id, streamType: st, date: d, count: n, hours: hrs, updatedAt } = day
    const events = listed.get(id)
    if (!events) return { st, d, m: 'hours', n, t: updatedAt.getTime() * 1000, data: { hrs } }
    const { newest } = events
    const ids = events.ids.filter((each) => !storage.unverified.isMissing(each))
    return ids.length ? { st, d, m: 'ids', n: ids.length, t: newest * 1000, data: { ids } } : []
  })
}

export const streamDaySpan = ({
  streamType,
  date,
}: Pick<ChunkCacheRow, 'streamType' | 'date'>) => ({
  streamType,
  ...spanOfDays(date),
})

export const streamHourSpan = ({ st: streamType, d }: StreamDay, hour: string) => ({
  streamType,
  ...spanOfHour(d, hour),
})

// ── Checking the day counts against the log ──

/**
 * Checks now and then whether the counts of the days from `from` on add up to the number of logged
 * events, and returns false if they do not. Days up to the retention cutoff are skipped: their events
 * are deleted without updating the counts, so the cutoff day still matches other members'.
 */
async function checkCounts(
  { storage, comparedAt, retentionCutoff }: DayDigestDeps,
  chatId: string,
  days: readonly ChunkCacheRow[],
  from = '',
): Promise<boolean> {
  const now = Date.now()
  const key = from ? `${chatId}:recent` : chatId
  if (now - (comparedAt.get(key) ?? -Infinity) < DAY_COUNT_CHECK_INTERVAL_MS) return true
  comparedAt.set(key, now)
  const whole = firstWholeDay(retentionCutoff(chatId))
  const first = from > whole ? from : whole
  const counted = days
    .filter(({ date }) => date >= first)
    .reduce((sum, { count }) => sum + count, 0)
  return counted === (await storage.countEvents(chatId, startOf(first)))
}

/**
 * Returns the day after the cutoff. Without a cutoff, returns an empty string, which sorts before
 * every day.
 */
const firstWholeDay = (cutoff: number): string => (cutoff > 0 ? horizonDay(cutoff + DAY_MS) : '')
const DAY_MS = 24 * 3600 * 1000

const startOf = (day: string): Date | undefined => (day ? new Date(day) : undefined)

/** Rebuilds a chat's day counts and digests from its log. */
export async function repairChunkCache(
  { storage, retentionCutoff }: DayDigestDeps,
  chatId: string,
  stored: readonly ChunkCacheRow[],
): Promise<ChunkCacheRow[]> {
  countWork('sync.chunkState.repair')
  console.warn(`[SyncCoordinator] Chunk cache out of step with the log in ${chatId}`)
  const first = firstWholeDay(retentionCutoff(chatId))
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

/** Recomputes missing or dirty digests, and omits days whose events have been deleted. */
async function digestDays(
  { storage }: DayDigestDeps,
  chatId: string,
  days: readonly ChunkCacheRow[],
): Promise<ChunkCacheRow[]> {
  const stale = days.filter(({ dirty, hash }) => dirty || !hash)
  if (!stale.length) return [...days]
  countWork('sync.chunkState.reads', stale.length)
  const logged = await readDays(storage, chatId, stale, days)
  const digested = new Map<string, ChunkCacheRow>()
  for (const [row, ids] of logged) {
    if (!ids.length) continue
    const next: ChunkCacheRow = {
      ...row,
      count: ids.length,
      hash: idSetDigest(ids),
      hours: digestHours(row, ids) ?? toHourDigests(await readIdsByHour(storage, row)),
      dirty: false,
      updatedAt: new Date(),
    }
    digested.set(row.id, next)
  }
  await storage.replaceChunkCaches(stale, [...digested.values()])
  const isStale = new Set(stale)
  return days.flatMap((row) => (isStale.has(row) ? (digested.get(row.id) ?? []) : row))
}

/** The page is blocked while the result of a query is copied. */
const IDS_AT_ONCE = 10_000

type EventIdsByDay = [day: ChunkCacheRow, ids: readonly string[]][]

/**
 * Returns the event ids of the `wanted` days. Each stream is read with one query, and split by the counts
 * of `all` its days. If those do not add up, or if little of it is wanted, each day is read on its own.
 */
async function readDays(
  storage: SyncStorage,
  chatId: string,
  wanted: readonly ChunkCacheRow[],
  all: readonly ChunkCacheRow[],
): Promise<EventIdsByDay> {
  const byStream = groupBy(wanted, ({ streamType }) => streamType)
  const streams = await Promise.all(
    Array.from(byStream, async ([streamType, days]): Promise<EventIdsByDay> => {
      const dates = days.map(({ date }) => date).sort()
      const [first, last] = [dates[0]!, dates.at(-1)!]
      const between = all
        .filter((day) => day.streamType === streamType && first <= day.date && day.date <= last)
        .sort((a, b) => (a.date < b.date ? -1 : 1))
      if (days.length > 1 && countOf(between) <= Math.min(2 * countOf(days), IDS_AT_ONCE)) {
        const span = { streamType, ...spanOfDays(first, last) }
        const [{ ids } = { ids: [] }] = await storage.readSpans(chatId, [span])
        let end = 0
        const split = between.map((day) => [day, ids.slice(end, (end += day.count))] as const)
        const isWanted = new Set(days)
        if (end === ids.length)
          return split.flatMap(([day, own]) => (isWanted.has(day) ? [[day, own]] : []))
      }
      const read = await storage.readSpans(chatId, days.map(streamDaySpan))
      return days.map((day, at) => [day, read[at]!.ids])
    }),
  )
  return streams.flat()
}

const countOf = (days: readonly ChunkCacheRow[]): number =>
  days.reduce((sum, { count }) => sum + count, 0)

/**
 * Computes per-hour digests by splitting a day's ids by the stored hour counts. Returns undefined
 * if the counts do not add up.
 */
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

async function readIdsByHour(storage: SyncStorage, row: ChunkCacheRow): Promise<string[][]> {
  const day = { st: row.streamType, d: row.date }
  const spans = HOURS.map((hour) => streamHourSpan(day, hour))
  return (await storage.readSpans(row.chatId, spans)).map(({ ids }) => ids)
}

const toHourDigests = (idsByHour: readonly string[][]): HourDigests =>
  Object.fromEntries(
    idsByHour.flatMap((ids, at) =>
      ids.length ? [[HOURS[at]!, { n: ids.length, h: idSetDigest(ids) }]] : [],
    ),
  )
