import { buildChunkId, type ChunkIdParts } from '@/protocol/time'
import type { RawEventRow } from '@/storage/schema'
import type { SyncContext } from '../sync-context'
import { HOURS } from '../chunks/hours'
import { streamHourSpan } from '../chunks/day-digests'
import {
  type ChunkRequest,
  type ChunkResponse,
  type DrillDownAnswer,
  type DrillDownAsk,
  MAX_EVENTS_PER_CRS,
  type SyncEvent,
} from '../wire/frames'
import { parseRequestedChunk, getChunkData, toSyncEvent } from '../wire/wire-chunks'

/**
 * Collects as much of the requested history as fits in one response of at most `limit` events. Returns
 * null if we have none of it.
 */
export async function gather(
  { storage }: SyncContext,
  chatId: string,
  { need, conf = [], dd = [], since }: ChunkRequest,
  counts: ReadonlyMap<string, number>,
  limit: number,
): Promise<Pick<ChunkResponse, 'chunks' | 'events' | 'dd' | 'more'> | null> {
  let left = limit
  let isCut = false
  /** Reads events up to the remaining limit, plus one to detect truncation. */
  const take = async (read: (limit: number) => Promise<RawEventRow[]>): Promise<SyncEvent[]> => {
    const rows = await read(left + 1)
    if (rows.length > left) isCut = true
    const taken = rows.slice(0, left).map(toSyncEvent)
    left -= taken.length
    return taken
  }

  const asks = [...dd]
  const places = new Map<string, ChunkIdParts>()
  for (const key of [...need, ...conf]) {
    const place = parseRequestedChunk(chatId, key)
    if (!place) continue
    const day = buildChunkId(chatId, place.streamType, place.date, 0)
    const count = counts.get(day) ?? 0
    if (!count || places.has(day)) continue
    if (count > MAX_EVENTS_PER_CRS) {
      // No response can hold the day, so list its ids for the requester to choose from.
      asks.push({ st: place.streamType, d: place.date, hrs: HOURS, want: 'ids' })
      continue
    }
    if (count > left) {
      isCut = true
      continue
    }
    places.set(day, place)
    left -= count
  }
  const read = await Promise.all([...places.values()].map((place) => getChunkData(storage, place)))
  const chunks = read.filter((chunk) => chunk !== null)

  const chunked = new Set(chunks.flatMap((chunk) => chunk.events.map(({ id }) => id)))
  // `since` is exclusive in the request but inclusive in storage, hence the +1.
  const newer =
    since === undefined
      ? []
      : await take((limit) => storage.getEventsSince(chatId, Math.floor(since) + 1, limit))
  const events = newer.filter(({ id }) => !chunked.has(id))

  const answers: DrillDownAnswer[] = []
  const found = new Set<string>()
  for (const ask of asks) {
    const answer = await answerAsk(storage, chatId, ask, found, take)
    if (answer) answers.push(answer)
  }
  if (!chunks.length && !events.length && !answers.length && !isCut) return null
  return {
    chunks,
    ...(events.length && { events }),
    ...(answers.length && { dd: answers }),
    ...(isCut && { more: true }),
  }
}

/**
 * Answers one per-day request for hours or ids. `found` holds the ids already in the response,
 * because a lost event is requested from every stream.
 */
async function answerAsk(
  storage: SyncContext['storage'],
  chatId: string,
  { st, d, hrs, ids = [], after, want }: DrillDownAsk,
  found: Set<string>,
  take: (read: (limit: number) => Promise<RawEventRow[]>) => Promise<SyncEvent[]>,
): Promise<DrillDownAnswer | undefined> {
  const day = { st, d }
  const spans = [...new Set(hrs)].sort().map((hour) => streamHourSpan(day, hour))
  if (hrs && want === 'ids') {
    const listed = (await storage.readSpans(chatId, spans)).flatMap((span) => span.ids)
    return listed.length ? { ...day, events: [], ids: listed } : undefined
  }
  const events: SyncEvent[] = []
  if (hrs) {
    const first = after === undefined ? 0 : Math.floor(after / 1000) + 1
    for (const span of spans) {
      const from = new Date(Math.max(first, span.from.getTime()))
      if (from > span.to) continue
      events.push(
        ...(await take((limit) => storage.getRawEventsIn(chatId, { ...span, from }, limit))),
      )
    }
  } else {
    const missing = ids.filter((id) => !found.has(id))
    events.push(
      ...(await take((limit) => storage.getRawEventsByIds(chatId, missing.slice(0, limit)))),
    )
    for (const { id } of events) found.add(id)
  }
  return events.length ? { ...day, events } : undefined
}
