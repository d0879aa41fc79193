import { inGroups } from '@/base/in-groups'
import { logError } from '@/base/errors'
import { opaqueId, safeJsonParse } from '@/protocol/encoding'
import { EVENT_TYPE_TO_STREAM, STREAM_PRIORITY } from '@/protocol/codes'
import { decodePayload, isOpenPayload, readEvent } from '@/protocol/events/envelope'
import { parseChunkId } from '@/protocol/time'
import type { ProtocolEvent, StreamType, TransportEnvelope } from '@/protocol/types'
import { countWork } from '@/base/counters'
import { steadyNow } from '@/base/steady-now'
import { newEventRow } from '@/storage/log/new-event-row'
import type { RawEventRow } from '@/storage/schema'
import type { NewerEventsRequest, PendingRequest, SyncContext } from '../sync-context'
import {
  type ChunkResponse,
  type DrillDownAsk,
  MAX_STATE_RECORDS_PER_CRS,
  type SyncEvent,
  type WireChunk,
} from '../wire/frames'
import { spanOfDays } from '../storage/sync-storage'
import { broadcastAnnounce } from './announcing'
import { initiateSync } from './cycles'
import { dropUnverified, standingOfResponder } from './answer-trust'
import { peerKey } from './guards'
import { clearMissingHistory } from './requests'
import { countResponseEvents } from './responses'
import { OPEN_REQUEST_TTL_MS } from './sessions'
import { findChunkError, getChunkData, withChunkHashes } from '../wire/wire-chunks'

/**
 * Handles a sync response: logs and applies its events, then requests whatever is still missing.
 */
export async function handleChunkResponse(
  context: SyncContext,
  chatId: string,
  response: ChunkResponse,
): Promise<void> {
  if (await context.isSelfEnvelope(response)) return
  const standing = await standingOfResponder(context, chatId, response)
  if (standing === 'excluded') return countWork('sync.crs.excluded')
  const request = closeRequest(context, chatId, response)
  const { rid = '', why, dd = [] } = response
  if (why) {
    // Any member could otherwise keep us from asking another one.
    if (standing === 'trusted') await noteRefusal(context, chatId, response)
    if (request) clearMissingHistory(context, chatId)
    return context.requestRemaining(chatId)
  }
  if (!(await context.takesPart(chatId))) return countWork('sync.crs.departed')

  const count = countResponseEvents(response)
  if (response.spl || response.srec) {
    await acceptState(context, chatId, response)
    if (!count && !dd.length) return
  }
  countWork('sync.crs.received')
  countWork('sync.crs.events.received', count)
  console.log(`[SyncCoordinator] ${count} events of ${chatId} from ${response.S}`)

  const asked = context.sinceRequests.get(chatId)
  if (asked && !rid && dd.length) asked.isOvertaken = true
  const answered = rid !== '' && asked?.rid === rid ? asked : undefined
  const unapplied = await storeResponse(context, chatId, response, {
    conflicts: request?.conflicts ?? [],
    confirms: answered !== undefined,
  })
  await applyStored(context, chatId, unapplied, rid)
  await dropUnverified(context, chatId, unapplied, standing)

  await askForBetterCopies(context, chatId, unapplied)
  if (unapplied.length && isIntroduction(response))
    context.heldSyncs.arm(chatId, 0, () => initiateSync(context, chatId))
  await requestListed(context, chatId, dd).catch(
    logError('[SyncCoordinator] Listing follow-up failed:'),
  )
  const isCovered = asked?.isOvertaken && !unapplied.length
  const isChained = !isCovered && (await requestNewer(context, chatId, response, answered))
  const hasBroughtHours = request && dd.some(({ events }) => events.length) && unapplied.length
  if (hasBroughtHours || (response.more && !isChained)) context.followUps.set(chatId, response.S)
  // If the requested messages arrived live in the meantime, the answer brings nothing new.
  if (request) clearMissingHistory(context, chatId)
  await context.requestRemaining(chatId)
}

/** Returns the request that a response names, and stops waiting for it if this is its answer. */
function closeRequest(
  { flow, lostLedger, pendingRequests }: SyncContext,
  chatId: string,
  { S: did, D: deviceId, rid = '', why }: ChunkResponse,
): PendingRequest | undefined {
  lostLedger.answered(chatId, rid, why)
  if (!why) flow.noteAnswer(rid)
  const request = pendingRequests.get(rid)
  // A refusal ends the request only if it comes from the peer that announced the history.
  const isAnswered = !why || request?.peer === peerKey(chatId, did, deviceId)
  if (request?.chatId === chatId && isAnswered) {
    clearTimeout(request.timeout)
    pendingRequests.delete(rid)
  }
  return request
}

/** Stores a response's events and returns those that still need to be applied. */
async function storeResponse(
  context: SyncContext,
  chatId: string,
  { chunks, events = [], dd = [] }: ChunkResponse,
  { conflicts, confirms }: { conflicts: readonly string[]; confirms: boolean },
): Promise<RawEventRow[]> {
  const listed = dd.flatMap((day) => day.events)
  const loose = await filterSyncEventsForGenesis(context, chatId, events)
  const received = [
    ...(await storeChunks(context, chatId, chunks, conflicts)),
    ...loose,
    ...(await filterSyncEventsForGenesis(context, chatId, listed)),
  ]
  if (!received.length) return []
  // An event may be in both a chunk and the list of recent events.
  const rows = new Map<string, RawEventRow>()
  for (const event of received)
    if (!rows.has(event.id)) rows.set(event.id, syncRawEventToStoredRawEvent(chatId, event))
  const unapplied = await context.storage.receiveRawEvents([...rows.values()])
  if (confirms)
    await touchConfirmed(context, chatId, loose, unapplied).catch(
      logError('[SyncCoordinator] Confirmed events were not marked:'),
    )
  return unapplied
}

async function applyStored(
  { lostLedger, options, waits }: SyncContext,
  chatId: string,
  unapplied: readonly RawEventRow[],
  rid: string,
): Promise<void> {
  const ids = unapplied.map(({ id }) => id)
  lostLedger.close(chatId, ids, `the answer ${rid}`)
  if (ids.length) {
    countWork('sync.crs.events.new', ids.length)
    await options.onSyncEventsReceived?.(chatId, unapplied)
    options.onMissingHistory?.(chatId, null)
  }
  waits.resolve(chatId, ids.length)
}

/**
 * Requests the events that follow a truncated answer to `asked`. Returns false if there are none, or
 * if requests that are still open will bring them.
 */
async function requestNewer(
  context: SyncContext,
  chatId: string,
  { events, more }: ChunkResponse,
  asked: NewerEventsRequest | undefined,
): Promise<boolean> {
  // Step back one millisecond, because the response may have been cut between events with the same
  // time.
  const next = newestIn(events) - 1
  if (!more || !asked || next <= asked.since || context.hasUnansweredRequests(chatId)) return false
  await context.requestSinceLastReceived(chatId, next)
  return true
}

/**
 * Whether the response only introduces a member who has refused our request, because one of us did
 * not know the other's key. It answers us, but names no request.
 */
const isIntroduction = ({ rid, rt }: ChunkResponse): boolean => !rid && Boolean(rt)

async function noteRefusal(
  context: SyncContext,
  chatId: string,
  { S: sender, D: device, rid, why, wait_ms: pause = 0 }: ChunkResponse,
): Promise<void> {
  countWork(`sync.crs.refusal.${why}`)
  console.log(`[SyncCoordinator] ${sender} refuses ${rid} for ${chatId}: ${why} ${pause}`)
  const mark = await context.historyMark(chatId)
  if (why === 'cool') context.refusals.noteCool(peerKey(chatId, sender, device), pause, mark)
  else context.refusals.noteNothing(chatId, mark)
}

/** Returns the time of the newest event in epoch milliseconds. */
const newestIn = (events: readonly SyncEvent[] = []): number =>
  Math.floor(events.reduce((newest, { ts }) => Math.max(newest, ts), 0) / 1000)

// ── Chunks ──

/** Verifies chunks, stores their hashes and returns their events. */
async function storeChunks(
  context: SyncContext,
  chatId: string,
  chunks: readonly WireChunk[],
  conflicts: readonly string[],
): Promise<SyncEvent[]> {
  const inOrder = [...chunks].sort(
    (a, b) => STREAM_PRIORITY[a.streamType] - STREAM_PRIORITY[b.streamType],
  )
  const events: SyncEvent[] = []
  for (const chunk of inOrder) {
    const flaw = await findChunkError(chunk)
    if (flaw) {
      console.warn(`[SyncCoordinator] Chunk verification failed: ${chunk.id}: ${flaw}`)
      continue
    }
    const isConflict = conflicts.includes(`${chunk.streamType}:${chunk.date}:${chunk.seq}`)
    const kept = await filterSyncEventsForGenesis(context, chatId, chunk.events)
    if (!kept.length) {
      console.warn(`[SyncCoordinator] Skipping chunk ${chunk.id} - all events were invalid`)
      continue
    }
    await saveChunk(
      context,
      isConflict ? await mergeWithLocalChunk(context, chunk) : chunk,
      kept.length,
    )
    events.push(...kept)
  }
  return events
}

/** Returns the union of a received chunk and our own events for that day, with new hashes. */
async function mergeWithLocalChunk({ storage }: SyncContext, chunk: WireChunk): Promise<WireChunk> {
  const local = await getChunkData(storage, parseChunkId(chunk.id)!)
  if (!local) return chunk
  const { listed: _, ...received } = chunk
  const union = new Map([...local.events, ...chunk.events].map((event) => [event.id, event]))
  const events = [...union.values()].sort((a, b) => a.ts - b.ts || (a.id < b.id ? -1 : 1))
  return withChunkHashes({ ...received, events })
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

/**
 * Builds a synced event's log row. Its stream and chunk follow from its type and time, not from the
 * chunk it arrived in.
 */
function syncRawEventToStoredRawEvent(
  chatId: string,
  { id, ts, env, st, et }: SyncEvent,
): RawEventRow {
  return newEventRow({
    id,
    chatId,
    streamType: EVENT_TYPE_TO_STREAM.get(et) ?? st,
    envelopeType: et,
    timestamp: ts,
    envelope: env,
    syncedAt: new Date(),
  })
}

/**
 * Marks our events as synced when a peer turns out to have them, so that they are not requested
 * again.
 */
async function touchConfirmed(
  { storage }: SyncContext,
  chatId: string,
  events: readonly SyncEvent[],
  unapplied: readonly RawEventRow[],
): Promise<void> {
  const received = new Set(unapplied.filter(({ syncedAt }) => syncedAt).map(({ id }) => id))
  const known = events.map(({ id }) => id).filter((id) => !received.has(id))
  const rows = await storage.getRawEventsByIds(chatId, known)
  const syncedAt = new Date()
  const unconfirmed = rows.filter((row) => !row.syncedAt)
  if (unconfirmed.length)
    await storage.updateRawEvents(unconfirmed.map(({ id }) => ({ id, syncedAt, isOwn: true })))
}

// ── Genesis ──

async function filterSyncEventsForGenesis(
  context: SyncContext,
  chatId: string,
  events: readonly SyncEvent[],
): Promise<SyncEvent[]> {
  const { options } = context
  if (!options.genesisVerifier) return [...events]
  const kept: SyncEvent[] = []
  for (const event of events) {
    const genesis = openGenesisIn(event)
    const check = genesis && (await options.genesisVerifier(genesis, chatId))
    if (!check || check.valid) kept.push(event)
    else console.error(`[SyncCoordinator] Rejecting fake genesis for ${chatId}: ${check.error}`)
  }
  return kept
}

/**
 * Returns the event if it is an unencrypted genesis. An encrypted one is verified later, after
 * decryption.
 */
function openGenesisIn({ env }: SyncEvent): ProtocolEvent | null {
  const { e } = safeJsonParse(env) as TransportEnvelope
  if (typeof e !== 'string' || !isOpenPayload(e)) return null
  const event = readEvent(decodePayload(e))
  return event?.T === 'G' ? event : null
}

// ── Follow-up requests ──

/**
 * Announces our history without the rows that just failed verification, so that a member who has
 * the real events sends them.
 */
async function askForBetterCopies(
  context: SyncContext,
  chatId: string,
  received: readonly RawEventRow[],
): Promise<void> {
  const { unverified } = context.storage
  const ids = received.map(({ id }) => id).filter(unverified.isMissing)
  if (!ids.length) return
  // Responses to an announce carry no session tag, and untagged responses are accepted only while
  // a request is pending, so record one.
  context.sessions.noteRequest(chatId)
  await broadcastAnnounce(context, chatId)
  for (const id of ids) unverified.noteAsked(id)
}

/**
 * The number of listed events that one request asks for. In smaller frames, the first messages arrive
 * sooner, and the page is not blocked while a frame is decrypted and read.
 */
const LISTED_AT_ONCE = 500

/**
 * Requests the events in a response's id lists that we lack, skipping ids that were requested
 * recently.
 */
async function requestListed(
  context: SyncContext,
  chatId: string,
  answers: readonly { st: StreamType; d: string; ids?: string[] }[],
): Promise<void> {
  const { storage, listedAsks, listedTimeouts } = context
  const now = steadyNow()
  const earlier = listedAsks.get(chatId)
  const asked = earlier && now < earlier.until ? earlier.ids : new Set<string>()
  const asks: DrillDownAsk[] = []
  for (const { st, d, ids = [] } of answers) {
    if (!ids.length) continue
    const logged = await storage.getLoggedIds(ids, { chatId, streamType: st, ...spanOfDays(d) })
    const missing = ids.filter((id) => !logged.has(id) && !asked.has(id))
    for (const id of missing) asked.add(id)
    // Lists are oldest first, but the newest messages are the ones that the user is waiting for.
    const groups = inGroups(st === 'membership' ? missing : missing.reverse(), LISTED_AT_ONCE)
    asks.push(...groups.map((group) => ({ st, d, ids: group })))
  }
  if (!asks.length) return
  listedAsks.set(chatId, { ids: asked, until: now + OPEN_REQUEST_TTL_MS })
  const head = await context.frameHeader(chatId)
  for (const ask of asks) {
    const rid = opaqueId()
    context.flow.noteListedAsk(chatId, rid)
    await context.sendSync({ T: 'CRQ', ...head, rid, need: [], dd: [ask] }, chatId)
  }
  listedTimeouts.clear(chatId)
  listedTimeouts.arm(chatId, OPEN_REQUEST_TTL_MS + 1, () => context.requestRemaining(chatId))
}

/** Stores received collection records and requests the listed ones that we lack. */
async function acceptState(
  context: SyncContext,
  chatId: string,
  { spl = {}, srec = [] }: ChunkResponse,
): Promise<void> {
  const { stateSync } = context
  if (!stateSync) return
  if (srec.length) {
    countWork('sync.state.received', srec.length)
    await stateSync.receive(chatId, srec)
  }
  const partitions = Object.keys(spl)
  if (!partitions.length) return
  const own = await stateSync.partitions(chatId, partitions)
  const held = new Set(Object.values(own).flatMap((buckets) => Object.values(buckets).flat()))
  const listed = Object.values(spl).flatMap((buckets) => Object.values(buckets).flat())
  const lacking = [...new Set(listed)].filter((id) => !held.has(id))
  const missing = (await stateSync.wanted?.(chatId, lacking)) ?? lacking
  if (!missing.length) return
  const head = await context.frameHeader(chatId)
  for (const sids of inGroups(missing, MAX_STATE_RECORDS_PER_CRS))
    await context.sendSync({ T: 'CRQ', ...head, rid: opaqueId(), need: [], sids }, chatId)
}
