import { Dexie } from 'dexie'
import { parseChunkId } from '@/protocol/time'
import type { ChunkCacheRow, RawEventRow } from '../schema'
import type { ChatTables } from '../db/tables'

/** Loads the per-day count rows that these events belong to, by chunk id. */
export async function loadDayCounts(db: ChatTables, events: readonly RawEventRow[]): Promise<Days> {
  const ids = [...byDay(events).keys()]
  const days = await db.chunkCache.bulkGet(ids)
  return new Map(ids.map((id, at) => [id, days[at]]))
}

type Days = ReadonlyMap<string, ChunkCacheRow | undefined>

/**
 * Adds events to their day and hour counts, and marks the affected hashes for recomputation. Pass
 * `stored` to reuse rows already read in the same transaction.
 */
export async function bulkUpdateChunkCache(
  db: ChatTables,
  events: readonly RawEventRow[],
  stored?: Days,
): Promise<void> {
  await changeDays(db, events, stored, (day, added) => {
    day ??= emptyDay(added[0]!.chunkId)
    for (const event of added) {
      const hour = (day.hours[hourOf(event)] ??= { n: 0, h: '' })
      hour.n++
      hour.h = ''
    }
    day.count += added.length
    day.lastEventId = added.at(-1)!.id
    return day
  })
}

/** Subtracts deleted events from their day and hour counts. */
export async function decrementChunkCache(
  db: ChatTables,
  events: readonly RawEventRow[],
): Promise<void> {
  await changeDays(db, events, undefined, (day, removed) => {
    if (!day) return undefined
    for (const event of removed) {
      const hour = day.hours[hourOf(event)]
      if (!hour) continue
      hour.n = Math.max(0, hour.n - 1)
      hour.h = ''
    }
    day.count = Math.max(0, day.count - removed.length)
    return day
  })
}

async function changeDays(
  db: ChatTables,
  events: readonly RawEventRow[],
  known: Days | undefined,
  change: (
    day: ChunkCacheRow | undefined,
    events: readonly RawEventRow[],
  ) => ChunkCacheRow | undefined,
): Promise<void> {
  const days = byDay(events)
  if (!days.size) return
  const write = async () => {
    const stored = known ?? (await loadDayCounts(db, events))
    const changed = Array.from(days, ([id, ofDay]) => change(stored.get(id), ofDay) ?? []).flat()
    const stale = { hash: '', dirty: true, updatedAt: new Date() }
    await db.chunkCache.bulkPut(changed.map((day) => ({ ...day, ...stale })))
  }
  // Reuse the current transaction: a nested one would block the caller's parallel operations.
  await (Dexie.currentTransaction ? write() : db.transaction('rw', db.chunkCache, write))
}

function byDay(events: readonly RawEventRow[]): Map<string, RawEventRow[]> {
  const days = new Map<string, RawEventRow[]>()
  for (const event of events) {
    const { chunkId, streamType, wallClockTime } = event
    // Rows from older versions may lack any of these fields.
    if (!chunkId || !streamType || !Number.isFinite(wallClockTime?.getTime())) continue
    const day = days.get(chunkId)
    if (day) day.push(event)
    else if (parseChunkId(chunkId)) days.set(chunkId, [event])
  }
  return days
}

const hourOf = (event: RawEventRow): string => event.wallClockTime.toISOString().slice(11, 13)

function emptyDay(id: string): ChunkCacheRow {
  const { chatId, streamType, date } = parseChunkId(id)!
  const hashes = { hours: {}, hash: '', dirty: true }
  return {
    id,
    chatId,
    streamType,
    date,
    count: 0,
    lastEventId: '',
    updatedAt: new Date(),
    ...hashes,
  }
}
