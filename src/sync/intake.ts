/*
 * Turns one answer from another member into stored chunks and log rows, and starts the next round
 * of questions. `handleChunkResponse` settles the request that the answer belongs to, then sends a
 * refusal to `noteRefusal` and data through `takeChunks` and `takeEvents`, which both drop a
 * genesis that fails its check before `logEvents` writes. The rows they return are merged by id
 * and handed to the application before waiting callers are told and more is asked for. Pending
 * requests, refusals, follow-ups and listed asks live in the shared `SyncContext`.
 */
import { opaqueId, safeJsonParse } from '@/protocol/encoding'
import { EVENT_TYPE_TO_STREAM, STREAM_PRIORITY } from '@/protocol/codes'
import { decodePayload, isOpenPayload, readEvent } from '@/protocol/events/envelope'
import { computeChunkId, microsToDate, parseChunkId } from '@/protocol/time'
import type { ProtocolEvent, StreamType, TransportEnvelope } from '@/protocol/types'
import { countWork } from '@/base/counters'
import type { RawEventRow } from '@/storage/schema'
import type { SyncContext } from './context'
import {
  type ChunkResponse,
  type DrillDownAsk,
  MAX_EVENTS_PER_CRS,
  MAX_STATE_RECORDS_PER_CRS,
  type SyncEvent,
  type WireChunk,
} from './frames'
import { peerKey } from './guards'
import { eventsIn } from './serving'
import { OPEN_REQUEST_TTL_MS } from './sessions'
import { flawIn, getChunkData, sealChunk } from './wire-chunks'

/** Logs and applies what a member handed over, and asks for what is still missing. */
export async function handleChunkResponse(
  context: SyncContext,
  chatId: string,
  response: ChunkResponse,
): Promise<void> {
  // Our own envelopes stop here, before they can settle a request or be noted as an answer.
  if (await context.isSelfEnvelope(response)) return
  const { lostLedger, pendingRequests, options, waits } = context
  const { rid = '', why, dd = [], more } = response
  lostLedger.answered(chatId, rid, why)
  const request = pendingRequests.get(rid)
  // Whoever has announced it may still answer after others have refused.
  const isAnswered = !why || request?.peer === peerKey(chatId, response.S, response.D)
  // A refusal from anyone but `request.peer` leaves the request and its timeout running, as does a
  // `rid` that belongs to another chat. The local `request` outlives its map entry, because its
  // conflicts are needed further down.
  if (request?.chatId === chatId && isAnswered) {
    clearTimeout(request.timeout)
    pendingRequests.delete(rid)
  }
  if (why) {
    await noteRefusal(context, chatId, response)
    return context.askForRest(chatId)
  }
  if (!(await context.takesPart(chatId))) return countWork('sync.crs.departed')

  if (response.spl || response.srec) await acceptState(context, chatId, response)
  const count = eventsIn(response)
  // An answer with nothing but state ends here, so waits and follow-ups stay as they are.
  if ((response.spl || response.srec) && !count && !dd.length) return
  countWork('sync.crs.received')
  countWork('sync.crs.events.received', count)
  console.log(`[SyncCoordinator] ${count} events of ${chatId} from ${response.S}`)

  const asked = context.sinceRequests.get(chatId)
  const isSinceAnswer = rid !== '' && asked?.rid === rid
  // The parts are awaited in turn, so chunks are in the log before loose events. Only a since
  // answer confirms events that were already known here.
  const logged = [
    ...(await takeChunks(context, chatId, response.chunks, request?.conflicts ?? [])),
    ...(await takeEvents(context, chatId, response.events ?? [], isSinceAnswer)),
    ...(await takeEvents(
      context,
      chatId,
      dd.flatMap(({ events }) => events),
    )),
  ]
  // A day and the newest events may both hold the same one.
  const news = [...new Map(logged.map((row) => [row.id, row])).values()]
  lostLedger.close(
    chatId,
    news.map(({ id }) => id),
    `the answer ${rid}`,
  )
  if (news.length) {
    countWork('sync.crs.events.new', news.length)
    await options.onSyncEventsReceived?.(chatId, news)
    options.onMissingHistory?.(chatId, null)
  }
  // Resolved with 0 as well, so an answer without news also ends the wait. It comes after the
  // awaited callback, so the new events have been handed over by then.
  waits.resolve(chatId, news.length)

  // A failure is logged and swallowed here, so that the chaining and follow-ups below still
  // happen.
  await requestListed(context, chatId, dd).catch((error: unknown) => {
    console.error('[SyncCoordinator] Listing follow-up failed:', error)
  })
  // More than one event can have the very last time.
  const next = newestIn(response.events) - 1
  // The chain must move forward, or the same question would repeat. With `since` at 5000, a newest
  // event at 7,200,400 µs gives `next` 7199 and another question; one at 5,001,000 µs gives 5000,
  // and the sender is noted for a follow-up instead.
  const isChained = more && isSinceAnswer && next > asked.since
  if (isChained) await context.requestSinceLastReceived(chatId, next)
  const hasBroughtHours = request && dd.some(({ events }) => events.length) && news.length
  if (hasBroughtHours || (more && !isChained)) context.followUps.set(chatId, response.S)
  await context.askForRest(chatId)
}

/**
 * Keeps a refusal in one of two forms: `cool` with the pause that the sender names, or 0 without
 * one, and every other reason as having nothing. Both are tied to the chat's current history mark.
 */
async function noteRefusal(
  context: SyncContext,
  chatId: string,
  { S: sender, rid, why, wait_ms: pause = 0 }: ChunkResponse,
): Promise<void> {
  countWork(`sync.crs.refusal.${why}`)
  console.log(`[SyncCoordinator] ${sender} refuses ${rid} for ${chatId}: ${why} ${pause}`)
  const mark = await context.historyMark(chatId)
  if (why === 'cool') context.refusals.noteCool(chatId, pause, mark)
  else context.refusals.noteNothing(chatId, mark)
}

/** Milliseconds. */
const newestIn = (events: readonly SyncEvent[] = []): number =>
  Math.floor(events.reduce((newest, { ts }) => Math.max(newest, ts), 0) / 1000)

// ── Chunks ──

/** Answers the events that are still to be applied. */
async function takeChunks(
  context: SyncContext,
  chatId: string,
  chunks: readonly WireChunk[],
  conflicts: readonly string[],
): Promise<RawEventRow[]> {
  // Sorts a copy, since the caller's list is read-only. Streams with a lower priority number are
  // logged first.
  const inOrder = [...chunks].sort(
    (a, b) => STREAM_PRIORITY[a.streamType] - STREAM_PRIORITY[b.streamType],
  )
  const news: RawEventRow[] = []
  for (const chunk of inOrder) {
    // A flawed chunk costs only itself: the loop goes on with the others.
    const flaw = await flawIn(chunk)
    if (flaw) {
      console.warn(`[SyncCoordinator] Chunk verification failed: ${chunk.id}: ${flaw}`)
      continue
    }
    // Must have the same form as the keys that planning puts into a request, such as
    // "messages:2024-05-02:0".
    const isConflict = conflicts.includes(`${chunk.streamType}:${chunk.date}:${chunk.seq}`)
    const kept = await withoutForgedGenesis(context, chatId, chunk.events)
    if (!kept.length) {
      console.warn(`[SyncCoordinator] Skipping chunk ${chunk.id} - all events were invalid`)
      continue
    }
    // A conflicting day is sealed again over the events of both sides; any other is stored with
    // the hash it came with.
    await saveChunk(context, isConflict ? await mergeWithLocal(context, chunk) : chunk, kept.length)
    news.push(...(await logEvents(context, chatId, kept)))
  }
  return news
}

/** Two members held different events of that day: both count from now on. */
async function mergeWithLocal({ storage }: SyncContext, chunk: WireChunk): Promise<WireChunk> {
  const local = await getChunkData(storage, parseChunkId(chunk.id)!)
  if (!local) return chunk
  const { listed: _, ...received } = chunk
  // Keyed by id, so an event that both sides hold appears once, in the received copy.
  const union = new Map([...local.events, ...chunk.events].map((event) => [event.id, event]))
  // The id breaks ties, so the order does not depend on who held what. Local (20, b) with received
  // (20, a) and (10, c) becomes c, a, b.
  const events = [...union.values()].sort((a, b) => a.ts - b.ts || (a.id < b.id ? -1 : 1))
  return sealChunk({ ...received, events })
}

async function saveChunk(
  { storage }: SyncContext,
  { id, streamType, date, seq, hash, merkleRoot, previousChunkHash }: WireChunk,
  eventCount: number,
): Promise<void> {
  const { chatId } = parseChunkId(id)!
  const now = new Date()
  await storage.saveChunk({
    id,
    chatId,
    streamType,
    date,
    seq,
    status: 'closed',
    hash,
    merkleRoot,
    eventCount,
    previousChunkId: previousChunkHash,
    createdAt: now,
    closedAt: now,
  })
}

// ── Events ──

async function takeEvents(
  context: SyncContext,
  chatId: string,
  events: readonly SyncEvent[],
  confirms = false,
): Promise<RawEventRow[]> {
  const kept = await withoutForgedGenesis(context, chatId, events)
  if (!kept.length) return []
  const news = await logEvents(context, chatId, kept)
  if (confirms) await touchConfirmed(context, chatId, kept, news)
  return news
}

async function logEvents(
  { storage, chunkHashCache }: SyncContext,
  chatId: string,
  events: readonly SyncEvent[],
): Promise<RawEventRow[]> {
  const news = await storage.logRawEvents(events.map((event) => rowOf(chatId, event)))
  // Goes by the chunk that each row was filed under, which may differ from the one it arrived in.
  // A cached hash of that day would no longer match its events.
  for (const { chunkId } of news) chunkHashCache.invalidate(chunkId)
  return news
}

/** Its place in the log follows from its kind and time, whatever chunk it came in. */
function rowOf(chatId: string, { id, ts, env, st, et }: SyncEvent): RawEventRow {
  const wallClockTime = microsToDate(ts)
  // A known event type decides the stream; what the sender states in `st` counts only for types
  // that the table lacks.
  const streamType = EVENT_TYPE_TO_STREAM.get(et) ?? st
  return {
    id,
    chatId,
    streamType,
    envelopeType: et,
    timestamp: ts,
    wallClockTime,
    envelope: env,
    chunkId: computeChunkId(chatId, streamType, wallClockTime),
    syncedAt: new Date(),
    materialized: false,
  }
}

/** Others hold these events too, so they need not be asked for again. */
async function touchConfirmed(
  { storage }: SyncContext,
  chatId: string,
  events: readonly SyncEvent[],
  news: readonly RawEventRow[],
): Promise<void> {
  // A returned row without `syncedAt` stays among the known ones, so that it is stamped below too.
  const received = new Set(news.filter(({ syncedAt }) => syncedAt).map(({ id }) => id))
  const known = events.map(({ id }) => id).filter((id) => !received.has(id))
  const rows = await storage.getRawEventsByIds(chatId, known)
  const syncedAt = new Date()
  // Rows that were confirmed earlier keep their first time.
  const unconfirmed = rows.filter((row) => !row.syncedAt)
  if (unconfirmed.length)
    await storage.updateRawEvents(unconfirmed.map(({ id }) => ({ id, syncedAt })))
}

// ── Genesis ──

async function withoutForgedGenesis(
  context: SyncContext,
  chatId: string,
  events: readonly SyncEvent[],
): Promise<SyncEvent[]> {
  const { options } = context
  if (!options.genesisVerifier) return [...events]
  const kept: SyncEvent[] = []
  for (const event of events) {
    const genesis = openGenesisIn(event)
    // Only a check that ran and failed drops an event. Events without an open genesis give null
    // here and are kept, and the rest of the batch is unaffected.
    const check = genesis && (await options.genesisVerifier(genesis, chatId))
    if (!check || check.valid) kept.push(event)
    else console.error(`[SyncCoordinator] Rejecting fake genesis for ${chatId}: ${check.error}`)
  }
  return kept
}

/** The genesis of a chat without encryption. Sealed ones are checked once they are open. */
function openGenesisIn({ env }: SyncEvent): ProtocolEvent | null {
  const { e } = safeJsonParse(env) as TransportEnvelope
  if (typeof e !== 'string' || !isOpenPayload(e)) return null
  const event = readEvent(decodePayload(e))
  return event?.T === 'G' ? event : null
}

// ── What follows from an answer ──

/** A listed event was asked for just now: its answer is on its way. */
async function requestListed(
  context: SyncContext,
  chatId: string,
  answers: readonly { st: StreamType; d: string; ids?: string[] }[],
): Promise<void> {
  const { storage, listedAsks } = context
  const now = Date.now()
  const earlier = listedAsks.get(chatId)
  // Ids asked for within the last `OPEN_REQUEST_TTL_MS` are skipped. After that the set starts
  // empty, so an id whose answer never came can be asked for again.
  const asked = earlier && now < earlier.until ? earlier.ids : new Set<string>()
  const asks: DrillDownAsk[] = []
  for (const { st, d, ids = [] } of answers) {
    if (!ids.length) continue
    const logged = await storage.getLoggedIds(ids)
    const missing = ids.filter((id) => !logged.has(id) && !asked.has(id))
    // Added inside the loop, so an id that a later entry lists again is not asked for twice.
    for (const id of missing) asked.add(id)
    asks.push(...inGroups(missing, MAX_EVENTS_PER_CRS).map((group) => ({ st, d, ids: group })))
  }
  if (!asks.length) return
  // Noted before anything is sent. The new deadline covers the ids asked for earlier as well; when
  // nothing is missing, the return above leaves the old deadline in place.
  listedAsks.set(chatId, { ids: asked, until: now + OPEN_REQUEST_TTL_MS })
  const head = await context.headFor(chatId)
  for (const ask of asks)
    await context.sendSync({ T: 'CRQ', ...head, rid: opaqueId(), need: [], dd: [ask] }, chatId)
}

/** Takes records in, and asks for those that are listed and missing here. */
async function acceptState(
  context: SyncContext,
  chatId: string,
  { spl = {}, srec = [] }: ChunkResponse,
): Promise<void> {
  const { stateSync } = context
  if (!stateSync) return
  // Records are taken in before the comparison below, so that those which just arrived can count
  // as held.
  if (srec.length) {
    countWork('sync.state.received', srec.length)
    await stateSync.receive(chatId, srec)
  }
  const partitions = Object.keys(spl)
  if (!partitions.length) return
  const own = await stateSync.partitions(chatId, partitions)
  // Both sides nest ids by partition and bucket. Only the ids matter here, so an id held in
  // another bucket is not missing.
  const held = new Set(Object.values(own).flatMap((buckets) => Object.values(buckets).flat()))
  const listed = Object.values(spl).flatMap((buckets) => Object.values(buckets).flat())
  const missing = [...new Set(listed)].filter((id) => !held.has(id))
  if (!missing.length) return
  const head = await context.headFor(chatId)
  for (const sids of inGroups(missing, MAX_STATE_RECORDS_PER_CRS))
    await context.sendSync({ T: 'CRQ', ...head, rid: opaqueId(), need: [], sids }, chatId)
}

/**
 * The last group takes the remainder: 5 items by 2 give groups of 2, 2 and 1. No items give no
 * group, and so no request.
 */
const inGroups = <Item>(items: readonly Item[], size: number): Item[][] =>
  Array.from({ length: Math.ceil(items.length / size) }, (_, at) =>
    items.slice(at * size, (at + 1) * size),
  )
