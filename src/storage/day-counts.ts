/*
 * Keeps one row per chunk id with the number of events in that day and in each of its UTC hours.
 * Both exported functions give `changeDays` a callback; it groups the events, reads the stored
 * rows, applies the callback to each group and writes the results. Hashes are not computed here: a
 * changed row is only marked `dirty`.
 */
import { Dexie } from 'dexie'
import { parseChunkId } from '../protocol/time'
import type { ChunkCacheRow, RawEventRow } from './schema'
import type { ChatTables } from './tables'

/** Adds events to the counts of their days and hours; hashes of these must be computed again. */
export async function bulkUpdateChunkCache(
  db: ChatTables,
  events: readonly RawEventRow[],
): Promise<void> {
  await changeDays(db, events, (day, added) => {
    // On a new day, events at 10:05, 10:40 and 11:00 UTC give hour '10' n = 2, hour '11' n = 1 and
    // count = 3. `lastEventId` follows the order of the array, not the times.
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

/** Takes deleted events out of the counts again. */
export async function lowerChunkCache(
  db: ChatTables,
  events: readonly RawEventRow[],
): Promise<void> {
  await changeDays(db, events, (day, removed) => {
    // Returning undefined keeps `changeDays` from creating a row just to lower it.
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
  change: (
    day: ChunkCacheRow | undefined,
    events: readonly RawEventRow[],
  ) => ChunkCacheRow | undefined,
): Promise<void> {
  const days = byDay(events)
  if (!days.size) return
  const write = async () => {
    // `bulkGet` answers in key order, with undefined for missing rows, so `stored[at]` belongs to
    // the group at the same position. Reading and writing in one transaction keeps simultaneous
    // calls from losing each other's counts.
    const stored = await db.chunkCache.bulkGet([...days.keys()])
    const changed = [...days.values()].flatMap((ofDay, at) => change(stored[at], ofDay) ?? [])
    const stale = { hash: '', dirty: true, updatedAt: new Date() }
    await db.chunkCache.bulkPut(changed.map((day) => ({ ...day, ...stale })))
  }
  // A transaction within a transaction would hold up the work beside it.
  await (Dexie.currentTransaction ? write() : db.transaction('rw', db.chunkCache, write))
}

function byDay(events: readonly RawEventRow[]): Map<string, RawEventRow[]> {
  const days = new Map<string, RawEventRow[]>()
  for (const event of events) {
    const { chunkId, streamType, wallClockTime } = event
    // Rows of older versions may lack one of these.
    if (!chunkId || !streamType || !Number.isFinite(wallClockTime?.getTime())) continue
    // An id that does not parse never gets a group, which is why `emptyDay` can assert the parsed
    // result.
    const day = days.get(chunkId)
    if (day) day.push(event)
    else if (parseChunkId(chunkId)) days.set(chunkId, [event])
  }
  return days
}

/**
 * 09:30 UTC gives '09'. `toISOString` throws on an invalid date, so events must pass `byDay`
 * first.
 */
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
