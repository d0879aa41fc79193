import { buildChunkId } from '@/protocol/time'
import { countWork } from '@/base/counters'
import { steadyNow } from '@/base/steady-now'
import type { SyncContext } from '../sync-context'
import { getUTCDateString } from '../chunks/chunks'
import { buildChunkStateFromCache, loadDays } from '../chunks/day-digests'
import {
  type ChunkRequest,
  type ChunkResponse,
  MAX_EVENTS_PER_CRS,
  MAX_STATE_RECORDS_PER_CRS,
  NOTHING_RECEIVED,
  type PartitionLists,
} from '../wire/frames'
import { announceSoon, firstRecentDay } from './announcing'
import { KEY_SEPARATOR, peerKey, requestPrint } from './guards'
import { REQUEST_TIMEOUT_MS } from './requests'
import { ANNOUNCER_LEAD_MS, findAnnouncer, turnDelay } from './turn-order'
import { type Turn, turnKey } from './turns'
import { parseRequestedChunk } from '../wire/wire-chunks'
import {
  beginningOf,
  countResponseEvents,
  QUICK_EVENTS,
  refuse,
  send,
  sendQuickly,
} from './responses'
import { gather } from './gathering'
import { historyClaim, holdForTotal, limitKeyOf } from './history-access'

// ── Answering a request ──

/**
 * Answers a request when our turn comes, unless another member does so before that. A member who
 * asks for what is new has been away, so we also announce our recent days.
 */
export async function handleChunkRequest(
  context: SyncContext,
  chatId: string,
  request: ChunkRequest,
): Promise<void> {
  if ((await context.participation(chatId)) === 'gone') return
  const gateKey = peerKey(chatId, request.S, request.D) + KEY_SEPARATOR + request.rid
  if (!(await context.mayServeHistory(chatId, request))) {
    context.gatedRequests.set(gateKey, { chatId, request, at: steadyNow() })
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
  // If the request is repeated, another member's response did not reach the requester, and must not
  // cancel ours again.
  const isRepeated = noteRequest(context, chatId, request)
  const isOnOurOwn = isRepeated || (await isOwnAfterExit(context, chatId, request))
  const key = isOnOurOwn ? request.rid : turnKey(chatId, request.mt)
  const work = { request, days, askedAt: steadyNow() }
  await context.turns.take(key, { delayMs, isSpare }, (turn) =>
    answerRequest(context, chatId, work, turn),
  )
}

/**
 * Whether another device of the user asks although the user is no member any more. The members respond under a newer
 * key, which only they have.
 */
async function isOwnAfterExit(
  context: SyncContext,
  chatId: string,
  { S: did }: ChunkRequest,
): Promise<boolean> {
  if (did !== (await context.frameHeader(chatId)).S) return false
  return (await context.storage.getChatIntroduction(chatId, did))?.isActive === false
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
    if (steadyNow() - at >= REQUEST_TIMEOUT_MS) gatedRequests.delete(key)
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
  const isRepeated = steadyNow() - (lastRequests.get(print) ?? -Infinity) < REPETITION_MS
  lastRequests.set(print, steadyNow())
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
  const sender = await limitKeyOf(context, chatId, request)
  const key = peerKey(chatId, sender, request.D)
  const hold = Math.max(
    await holdForTotal(context, chatId, sender),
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
  const isOlderClient = context.peers
    .get(chatId)
    ?.get(peerKey(chatId, request.S, request.D))?.isOlderClient
  const isReturning = since !== undefined && !need.length && !conf.length && !isOlderClient
  const isNewcomer = isReturning && since <= NOTHING_RECEIVED
  const counts = new Map(requested.map(({ id, count }) => [id, count]))
  // If the member lacks more events than fit into a response, we send only the first few. Do not read
  // the others.
  const isLong =
    isReturning && (await storage.countEvents(chatId, new Date(since))) > MAX_EVENTS_PER_CRS
  const limit = isLong ? QUICK_EVENTS : MAX_EVENTS_PER_CRS
  const answer = await gather(context, chatId, request, counts, limit)
  const isTooLong = isReturning && answer?.more === true
  if (isReturning) {
    const first = isNewcomer ? '' : isTooLong ? dayOf(since) : firstRecentDay()
    const wish = {
      days: await daysChangedSince(context, chatId, since),
      first,
      withMembership: !context.acquaintances.has(key),
      since: askedAt,
      asker: sender,
      isAwaited: isTooLong,
    }
    context.acquaintances.set(key, askedAt)
    announceSoon(context, chatId, wish, AFTER_ANSWER_MS)
  }
  if (answer) {
    const head = { T: 'CRS' as const, ...(await context.frameHeader(chatId)), rid }
    const response = { ...head, ...(mt && { rt: mt }), ...answer }
    context.served.add(peerKey(chatId, sender), countResponseEvents(response))
    // The requester gets the other events by the days that we announce.
    return isTooLong
      ? send(context, chatId, await beginningOf(context, response, isNewcomer))
      : sendQuickly(context, chatId, response, isNewcomer)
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

const dayOf = (time: number): string => getUTCDateString(new Date(Math.min(time, Date.now())))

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
