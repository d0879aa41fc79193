import { sha256Hex } from '@/protocol/encoding'
import { requiresMemberGate } from '@/protocol/events/genesis'
import { envelopeSigner } from '@/protocol/crypto/signatures'
import { buildChunkId, type ChunkIdParts } from '@/protocol/time'
import { countWork } from '@/base/counters'
import type { RawEventRow } from '@/storage/schema'
import type { PeerState, SyncContext } from '../sync-context'
import { getUTCDateString } from '../chunks/chunks'
import { HOURS } from '../chunks/hours'
import {
  buildChunkStateFromCache,
  buildDrillDown,
  loadDayDigests,
  loadDays,
  streamDaySpan,
  streamHourSpan,
} from '../chunks/day-digests'
import {
  type AnnounceDrillDown,
  type ChunkRequest,
  type ChunkResponse,
  type DrillDownAnswer,
  type DrillDownAsk,
  MAX_EVENTS_PER_CRS,
  MAX_STATE_RECORDS_PER_CRS,
  NOTHING_RECEIVED,
  type PartitionLists,
  type RefusalReason,
  type StreamDay,
  type SyncEvent,
  type SyncFrame,
} from '../wire/frames'
import { announceSoon, firstRecentDay } from './announcing'
import { KEY_SEPARATOR, peerKey, requestPrint } from './guards'
import { REQUEST_TIMEOUT_MS } from './requests'
import { ANNOUNCER_LEAD_MS, findAnnouncer, turnDelay } from './turn-order'
import { type Turn, turnKey } from './turns'
import { differingHours } from './planning'
import { parseRequestedChunk, getChunkData, toSyncEvent } from '../wire/wire-chunks'

// ── Access to a chat's history ──

export type HistoryClaim =
  | 'serve'
  | 'person_blocked'
  | 'chat_class_unknown'
  | 'signature_unverified'
  | 'seat_unknown'
  | 'seat_without_key'
  | 'excluded'
  | 'exit_reason_unnamed'

export async function historyClaim(
  context: SyncContext,
  chatId: string,
  { S: did, signed }: SyncFrame,
): Promise<HistoryClaim> {
  const { storage, options } = context
  if (did && (await options.isPersonBlocked?.(did, chatId))) return 'person_blocked'
  const access = await storage.getChatAccessState(chatId)
  if (!access) return 'chat_class_unknown'
  if (await isNewSinceRemoval(context, chatId, did)) return 'excluded'
  if (!requiresMemberGate(access)) return 'serve'

  if (!did || !signed?.sig) return 'signature_unverified'
  const seat = await storage.getChatIntroduction(chatId, did)
  if (!seat) return 'seat_unknown'
  if (!seat.hotPublicKey) return 'seat_without_key'
  if (!seat.isActive && seat.leftReason === 'removed') return 'excluded'
  if (!seat.isActive && seat.leftReason !== 'left') return 'exit_reason_unnamed'
  try {
    const { valid } = await envelopeSigner.verify(signed, seat.hotPublicKey)
    return valid ? 'serve' : 'signature_unverified'
  } catch (error) {
    console.warn('[SyncCoordinator] History gate signature check failed:', error)
    return 'signature_unverified'
  }
}

/**
 * Whether we have been removed, and the given person was no member by then. We do not learn whether the
 * chat was closed since, and with our history a guest would see themselves among members who have not
 * let them in. Earlier members may need it: if two of them have replaced the chat's key at once, only we
 * may hold both keys.
 */
async function isNewSinceRemoval(
  context: SyncContext,
  chatId: string,
  did: string,
): Promise<boolean> {
  const { S: ownDid } = await context.frameHeader(chatId)
  const own = await context.storage.getChatIntroduction(chatId, ownDid)
  if (own?.isActive !== false || own.leftReason !== 'removed' || !own.leftAt) return false
  const seat = await context.storage.getChatIntroduction(chatId, did)
  return !seat || seat.introducedAt > own.leftAt
}

/**
 * Whether a frame's sender may receive the chat's history. A refusal is recorded, but not sent to
 * them.
 */
export async function mayServeHistory(
  context: SyncContext,
  chatId: string,
  frame: SyncFrame,
): Promise<boolean> {
  const claim = await historyClaim(context, chatId, frame)
  if (claim === 'serve') return true
  context.gateRefusals.add(chatId)
  const who = frame.S || '<no sender>'
  console.warn(`[SyncCoordinator] No history of ${chatId} for ${who}: ${claim}`)
  if (frame.T === 'CRQ' && frame.signed?.sig) await identifySelf(context, chatId, frame, claim)
  return false
}

const UNKNOWN_TO_NEWCOMERS: ReadonlySet<HistoryClaim> = new Set([
  'chat_class_unknown',
  'seat_unknown',
  'seat_without_key',
])

/**
 * Sends the events that prove our own key to a requester whom we cannot verify. They may be unable
 * to verify us either, and then neither side would ever give the other the events that it lacks.
 */
async function identifySelf(
  context: SyncContext,
  chatId: string,
  { S: did, mt }: ChunkRequest,
  claim: HistoryClaim,
): Promise<void> {
  const { storage, options, serveGuard } = context
  const isKeyUnknown = claim === 'signature_unverified'
  if (!isKeyUnknown && !UNKNOWN_TO_NEWCOMERS.has(claim)) return
  // Until we have received the chat's history, our join event may never have left this device.
  const isNewcomer =
    claim === 'chat_class_unknown' ||
    (await storage.getLatestReceivedEventTimestamp(chatId)) === null
  if (!isKeyUnknown && !isNewcomer) return

  const rows = (await options.ownEvents?.(chatId, isNewcomer ? ['J', 'K'] : ['K'])) ?? []
  const print = rows.map(({ id }) => id).join()
  if (!print || serveGuard.holdFor([chatId, did, '', 'self'].join(KEY_SEPARATOR), print)) return
  const head = { T: 'CRS' as const, ...(await context.frameHeader(chatId)), ...(mt && { rt: mt }) }
  await send(context, chatId, { ...head, chunks: [], events: rows.map(toSyncEvent) })
}

// ── Answering a request ──

/**
 * Answers a request when our turn comes, unless another member does so before that. Whoever asks what
 * is new has been away, and also gets to know our recent days.
 */
export async function handleChunkRequest(
  context: SyncContext,
  chatId: string,
  request: ChunkRequest,
): Promise<void> {
  if ((await context.participation(chatId)) === 'gone') return
  const gateKey = peerKey(chatId, request.S, request.D) + KEY_SEPARATOR + request.rid
  if (!(await context.mayServeHistory(chatId, request))) {
    context.gatedRequests.set(gateKey, { chatId, request, at: Date.now() })
    // The sender may have become a member just before that.
    const isServed =
      (await historyClaim(context, chatId, request)) === 'serve' &&
      context.gatedRequests.delete(gateKey)
    if (!isServed) return announceToStranger(context, chatId, request)
  }
  const days = requestedDays(chatId, request)
  const announcer = findAnnouncer(context, chatId, request, days)
  const order = { seed: request.mt ?? request.rid, asker: request.S }
  const wait = announcer === 'own' ? 0 : await turnDelay(context, chatId, order)
  const isSpare = announcer === 'others'
  const delayMs = isSpare ? ANNOUNCER_LEAD_MS + wait : wait
  // If a request comes again, the response that spared us ours did not help.
  const isRepeated = noteRequest(context, chatId, request)
  const key = isRepeated ? request.rid : turnKey(chatId, request.mt)
  const work = { request, days, askedAt: Date.now() }
  await context.turns.take(key, { delayMs, isSpare }, (turn) =>
    answerRequest(context, chatId, work, turn),
  )
}

/** The maximum number of requests kept that have not passed the history gate. */
export const KEPT_GATED = 64

/**
 * Answers the refused requests of those who have meanwhile become members. A newcomer's first requests
 * often overtake the join event, and the newcomer would wait for an answer until they time out.
 */
export async function answerGated(context: SyncContext, chatId: string): Promise<void> {
  const { gatedRequests } = context
  for (const [key, { chatId: ofChat, request, at }] of gatedRequests) {
    if (ofChat !== chatId) continue
    if (Date.now() - at >= REQUEST_TIMEOUT_MS) gatedRequests.delete(key)
    else if (
      (await historyClaim(context, chatId, request)) === 'serve' &&
      gatedRequests.delete(key)
    )
      await handleChunkRequest(context, chatId, request)
  }
}

/** How long an announce waits for the response before it to leave. */
const AFTER_ANSWER_MS = 50

/**
 * Announces our recent days to a requester who may not have history. The events that would entitle
 * them to it may exist only on their device, which then announces them in turn.
 */
async function announceToStranger(
  context: SyncContext,
  chatId: string,
  { S: did }: ChunkRequest,
): Promise<void> {
  const key = [chatId, did, '', 'stranger'].join(KEY_SEPARATOR)
  if (context.serveGuard.holdFor(key, 'announce')) return
  const delay = await turnDelay(context, chatId, { seed: did, asker: did })
  announceSoon(context, chatId, { first: firstRecentDay() }, delay)
}

interface RequestWork {
  request: ChunkRequest
  /** The chunk ids of the requested days. */
  days: readonly string[]
  askedAt: number
}

/** The time within which an identical request counts as a repetition. */
const REPETITION_MS = 60_000

/** Remembers a request. Returns whether the same device has already sent it just before. */
function noteRequest(
  { lastRequests }: SyncContext,
  chatId: string,
  request: ChunkRequest,
): boolean {
  const print = peerKey(chatId, request.S, request.D) + requestPrint({}, 0, request)
  const isRepeated = Date.now() - (lastRequests.get(print) ?? -Infinity) < REPETITION_MS
  lastRequests.set(print, Date.now())
  return isRepeated
}

function requestedDays(chatId: string, { need, conf = [], dd = [] }: ChunkRequest): string[] {
  const places = [...need, ...conf].flatMap((key) => parseRequestedChunk(chatId, key) ?? [])
  const days = [
    ...places.map(({ streamType, date }) => buildChunkId(chatId, streamType, date, 0)),
    ...dd.map(({ st, d }) => buildChunkId(chatId, st, d, 0)),
  ]
  return [...new Set(days)]
}

async function answerRequest(
  context: SyncContext,
  chatId: string,
  { request, days, askedAt }: RequestWork,
  turn: Turn,
): Promise<void> {
  const { rid, need, conf = [], dd = [], since, mt } = request
  if (request.sneed?.length || request.sids?.length) {
    await context.serveState(chatId, request)
    if (!need.length && !conf.length && !dd.length && since === undefined) return
  }

  const { serveGuard, coolTeller, storage } = context
  const requested = await loadDays(context, chatId, days)
  const latest = (await storage.getLatestEventTimestamp(chatId)) ?? 0
  const key = peerKey(chatId, request.S, request.D)
  const hold = Math.max(
    await holdForTotal(context, chatId, request.S),
    serveGuard.holdFor(
      key,
      requestPrint(buildChunkStateFromCache(context, requested), latest, request),
    ),
  )
  if (hold > 0) {
    countWork('sync.crs.cooled')
    console.log(`[SyncCoordinator] ${request.S} waits ${Math.ceil(hold / 1000)} s for ${chatId}`)
    if (coolTeller.shouldTell(key, hold)) await refuse(context, chatId, request, 'cool', hold)
    return
  }

  // An older client takes the response for everything that it lacks.
  const isOlderClient = context.peers.get(chatId)?.get(key)?.isOlderClient
  const isReturning = since !== undefined && !need.length && !conf.length && !isOlderClient
  const counts = new Map(requested.map(({ id, count }) => [id, count]))
  // If the member lacks more events than fit into a response, we send only the first few. Do not read
  // the others.
  const isLong =
    isReturning && (await storage.countEvents(chatId, new Date(since))) > MAX_EVENTS_PER_CRS
  const limit = isLong ? QUICK_EVENTS : MAX_EVENTS_PER_CRS
  const answer = await gather(context, chatId, request, counts, limit)
  const isTooLong = isReturning && answer?.more === true
  if (isReturning) {
    const isNewcomer = since <= NOTHING_RECEIVED
    const first = isNewcomer ? '' : isTooLong ? dayOf(since) : firstRecentDay()
    const wish = {
      days: await daysChangedSince(context, chatId, since),
      first,
      withMembership: !context.acquaintances.has(key),
      since: askedAt,
      isAwaited: isTooLong,
    }
    context.acquaintances.set(key, askedAt)
    announceSoon(context, chatId, wish, AFTER_ANSWER_MS)
  }
  if (answer) {
    const head = { T: 'CRS' as const, ...(await context.frameHeader(chatId)), rid }
    const response = { ...head, ...(mt && { rt: mt }), ...answer }
    context.served.add(peerKey(chatId, request.S), countResponseEvents(response))
    // The requester gets the other events by the days that we announce.
    return isTooLong
      ? send(context, chatId, await beginningOf(context, response))
      : sendQuickly(context, chatId, response)
  }
  // A "nothing" response is cheap and new events may arrive, so it does not count as a repeat.
  serveGuard.forget(key)
  console.log(`[SyncCoordinator] Nothing to serve for ${rid}`)
  if (!turn.isRefused) await refuse(context, chatId, request, 'nothing')
}

/** More changed days than this come from a history that arrived as a whole. */
const MAX_CHANGED_DAYS = 100

/** Returns the days that changed in a member's absence, also while our page was closed. */
async function daysChangedSince(
  { ledger, storage }: SyncContext,
  chatId: string,
  since: number,
): Promise<string[]> {
  const days = await storage.getDaysChangedSince(chatId, since, MAX_CHANGED_DAYS + 1)
  return days.length > MAX_CHANGED_DAYS ? ledger.changedDays(chatId, since) : days
}

/** What anybody may get within an hour: this many events, or so many times the whole chat. */
const FREE_EVENTS = 10_000
const FREE_COPIES = 10

/**
 * Returns how long (ms) a member has to wait who has got too much lately. Nobody needs that, but one
 * small request can bring megabytes, which all members receive.
 */
async function holdForTotal(
  { served, storage }: SyncContext,
  chatId: string,
  did: string,
): Promise<number> {
  const member = peerKey(chatId, did)
  const { events } = served.of(member)
  const isTooMuch =
    events > FREE_EVENTS && events > FREE_COPIES * (await storage.countEvents(chatId))
  return isTooMuch ? served.msLeft(member) : 0
}

const dayOf = (time: number): string => getUTCDateString(new Date(Math.min(time, Date.now())))

/** The number of events that fit in a frame which even a slow line delivers at once. */
const QUICK_EVENTS = 8

/**
 * Keeps the first events, up to a message that was edited or deleted: until the change arrived, the
 * requester would read it as it was before.
 */
async function beginningOf(
  { storage }: SyncContext,
  response: ChunkResponse,
): Promise<ChunkResponse & { events: SyncEvent[] }> {
  const first = response.events?.slice(0, QUICK_EVENTS) ?? []
  const changed = await storage.getChangedMessages(first.map(({ id }) => id))
  const end = first.findIndex(({ id }) => changed.has(id))
  const beginning = { ...response, events: end < 0 ? first : first.slice(0, end) }
  delete beginning.more
  return beginning
}

/** Sends the first events ahead, so that the other members soon see that the request is answered. */
async function sendQuickly(
  context: SyncContext,
  chatId: string,
  response: ChunkResponse,
): Promise<void> {
  const { events = [], chunks, dd } = response
  if (chunks.length || dd || events.length <= 4 * QUICK_EVENTS)
    return send(context, chatId, response)
  const beginning = await beginningOf(context, response)
  const { length } = beginning.events
  if (length) await send(context, chatId, beginning)
  await send(context, chatId, { ...response, events: events.slice(length) })
}

/**
 * Collects as much of the requested history as fits in one response of at most `limit` events. Returns
 * null if we have none of it.
 */
async function gather(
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

export async function refuse(
  context: SyncContext,
  chatId: string,
  { rid, mt }: ChunkRequest,
  why: RefusalReason,
  pauseMs = 0,
): Promise<void> {
  // Without a session tag, the requester could not tell that the refusal is meant for it.
  if (!mt) return
  countWork(`sync.crs.refused.${why}`)
  const pause = Math.ceil(pauseMs)
  const head = { T: 'CRS' as const, ...(await context.frameHeader(chatId)), rid, rt: mt }
  await context.sendSync({ ...head, chunks: [], why, ...(pause > 0 && { wait_ms: pause }) }, chatId)
}

function send(context: SyncContext, chatId: string, response: ChunkResponse): Promise<void> {
  const count = countResponseEvents(response)
  countWork('sync.crs.sent')
  countWork('sync.crs.events.sent', count)
  console.log(`[SyncCoordinator] Sending ${count} events of ${chatId}`)
  return context.sendSync(response, chatId)
}

export const countResponseEvents = ({ chunks, events = [], dd = [] }: ChunkResponse): number =>
  [...chunks, ...dd].reduce((sum, part) => sum + part.events.length, events.length)

// ── Collections ──

export async function serveState(
  context: SyncContext,
  chatId: string,
  { rid, mt, sneed = [], sids = [] }: Pick<ChunkRequest, 'rid' | 'mt' | 'sneed' | 'sids'>,
): Promise<void> {
  const { stateSync } = context
  if (!stateSync || !(await context.takesPart(chatId))) return
  const records = sids.slice(0, MAX_STATE_RECORDS_PER_CRS)
  const [lists, srec, head] = await Promise.all([
    sneed.length ? stateSync.partitions(chatId, sneed) : undefined,
    records.length ? stateSync.envelopes(chatId, records) : undefined,
    context.frameHeader(chatId),
  ])
  countWork('sync.state.served', srec?.length ?? 0)
  const response: ChunkResponse = {
    T: 'CRS',
    ...head,
    rid,
    ...(mt && { rt: mt }),
    chunks: [],
    ...(lists && { spl: filledOf(lists) }),
    ...(srec && { srec }),
    ...(sids.length > records.length && { more: true }),
  }
  await context.sendSync(response, chatId)
}

const filledOf = (lists: PartitionLists): PartitionLists =>
  Object.fromEntries(Object.entries(lists).filter(([, buckets]) => Object.keys(buckets).length))

// ── Pushing to a peer that is behind ──

/**
 * Pushes the events that a peer's announce lacks, without waiting for a request. The peer may not
 * want old days, so repeated offers back off.
 */
export async function sendDirectCRSWithDrillDown(
  context: SyncContext,
  chatId: string,
  { key, did, chunkState }: Pick<PeerState, 'key' | 'did' | 'chunkState'>,
  drillDown: readonly AnnounceDrillDown[],
): Promise<void> {
  const { storage, serveGuard } = context
  const theirs = new Map(drillDown.map((day) => [`${day.st}:${day.d}`, day]))
  const direct = new DirectAnswers(context, chatId)
  const differing = (await loadDayDigests(context, chatId)).filter(
    ({ streamType, date, hash }) => chunkState[streamType]?.[`${date}:0`]?.h !== hash,
  )
  const first = firstKeptDay(drillDown)
  const days = differing.filter(
    ({ streamType, date }) => streamType === 'membership' || date >= first,
  )
  // The peer may have erased the older days. It can request those that it wants.
  if (days.length < differing.length) announceSoon(context, chatId, { first: '' })
  const isOffered = ({ st, d }: StreamDay, missing: readonly string[]) =>
    missing.length > 0 &&
    serveGuard.holdFor([key, st, d].join(KEY_SEPARATOR), sha256Hex(missing.join())) === 0

  for (const entry of inPushOrder(await buildDrillDown(context, chatId, days))) {
    const { st, d } = entry
    const peerDay = theirs.get(`${st}:${d}`)
    if (peerDay?.m === 'hours' || (!peerDay && entry.m === 'hours')) {
      const own = days.find(({ streamType, date }) => streamType === st && date === d)!.hours
      const hours = differingHours(own, peerDay?.m === 'hours' ? peerDay.data.hrs : {})
      const digests = hours.map((hour) => own[hour]!.h)
      if (st !== 'membership') hours.reverse()
      for (const hour of isOffered(entry, digests) ? hours : [])
        await direct.add(entry, await storage.getRawEventsIn(chatId, streamHourSpan(entry, hour)))
      continue
    }
    const held = new Set(peerDay?.data.ids)
    const [logged] =
      entry.m === 'ids'
        ? [entry.data]
        : await storage.readSpans(chatId, [streamDaySpan({ streamType: st, date: d })])
    const missing = logged!.ids.filter((id) => !held.has(id))
    if (isOffered(entry, missing))
      await direct.add(entry, await storage.getRawEventsByIds(chatId, missing))
  }
  if (!(await direct.finish())) console.log(`[SyncCoordinator] No missing events to send to ${did}`)
}

/** Returns the first day of which a peer has any event but those on the members. */
const firstKeptDay = (drillDown: readonly AnnounceDrillDown[]): string =>
  drillDown.reduce((first, { st, d }) => (st !== 'membership' && d < first ? d : first), '~')

/**
 * Membership goes first, because the rest is checked against it. Then come the newest days, which
 * the user is waiting for.
 */
const inPushOrder = (days: readonly AnnounceDrillDown[]): AnnounceDrillDown[] => [
  ...days.filter(({ st }) => st === 'membership'),
  ...days.filter(({ st }) => st !== 'membership').sort((a, b) => b.d.localeCompare(a.d)),
]

/** Batches unsolicited events into responses and sends each one when it is full. */
class DirectAnswers {
  #answers: DrillDownAnswer[] = []
  #events = 0
  #sent = 0

  constructor(
    private readonly context: SyncContext,
    private readonly chatId: string,
  ) {}

  async add({ st, d }: StreamDay, rows: readonly RawEventRow[]): Promise<void> {
    if (this.#events + rows.length > MAX_EVENTS_PER_CRS) await this.#flush()
    // Rows that fill several responses are sent from the newest end.
    for (let end = rows.length; end > 0; end -= MAX_EVENTS_PER_CRS) {
      if (end < rows.length) await this.#flush()
      const events = rows.slice(Math.max(0, end - MAX_EVENTS_PER_CRS), end).map(toSyncEvent)
      this.#answers.push({ st, d, events })
      this.#events += events.length
    }
  }

  /** Sends the remaining events. Returns true if any response was sent. */
  async finish(): Promise<boolean> {
    await this.#flush()
    return this.#sent > 0
  }

  async #flush(): Promise<void> {
    if (!this.#answers.length) return
    const { context, chatId } = this
    const dd = this.#answers
    this.#answers = []
    this.#events = 0
    this.#sent++
    await send(context, chatId, {
      T: 'CRS',
      ...(await context.frameHeader(chatId)),
      chunks: [],
      dd,
    })
  }
}
