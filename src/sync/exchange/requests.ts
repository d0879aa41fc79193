import { opaqueId } from '@/protocol/encoding'
import type { StreamType } from '@/protocol/types'
import { countWork } from '@/base/counters'
import type { PeerState, SyncContext, PeerComparison } from '../sync-context'
import { buildChunkStateFromCache, loadDayDigests, loadDays } from '../chunks/day-digests'
import { KEY_SEPARATOR } from './guards'
import { noteMissingDays } from './older-history'
import {
  compareStates,
  earliestMissingDay,
  hasMoreIn,
  planSyncRequests,
  type StateComparison,
  type SyncPlan,
} from './planning'
import { ANNOUNCER_LEAD_MS } from './turn-order'

/** How long to wait for a response before abandoning a request. */
export const REQUEST_TIMEOUT_MS = 30_000
/**
 * The maximum number of requests sent at once, since a peer can announce any number of days. The
 * rest follow when these are answered.
 */
export const MAX_REQUESTS_AT_ONCE = 32
/** How long an answer may take if its sender has left it to others at first. */
const ANSWERED_AFTER_MS = ANNOUNCER_LEAD_MS + 5000

/** Requests the history that a peer announced and we lack, optionally for some streams only. */
export async function requestFromPeer(
  context: SyncContext,
  chatId: string,
  peer: PeerState,
  streams: readonly StreamType[] = [],
): Promise<void> {
  const days = await loadDayDigests(context, chatId)
  const local = buildChunkStateFromCache(context, days)
  const all = compareStates(local, peer.chunkState)
  const comparison = streams.length ? onlyStreams(all, streams) : all
  const localLatest = (await context.storage.getLatestEventTimestamp(chatId)) ?? 0
  if (!(await sendPlans(context, chatId, peer, { days, local, localLatest, comparison })))
    console.log(`[SyncCoordinator] Nothing is needed from ${peer.did} for ${chatId}`)
}

function onlyStreams(
  { needFromPeer, conflicts, haveExtra }: StateComparison,
  streams: readonly StreamType[],
): StateComparison {
  const wanted = (key: string) => streams.some((stream) => key.startsWith(`${stream}:`))
  return {
    needFromPeer: needFromPeer.filter(wanted),
    conflicts: conflicts.filter(wanted),
    haveExtra: haveExtra.filter(wanted),
  }
}

export async function sendPlans(
  context: SyncContext,
  chatId: string,
  peer: PeerState,
  { days, comparison, localLatest }: PeerComparison,
): Promise<boolean> {
  const plans = planSyncRequests({
    localDays: days,
    peerState: peer.chunkState,
    peerDrillDown: peer.drillDown,
    comparison,
    localLatest,
    peerLatest: peer.latestTs,
    cutoff: context.retentionCutoff(chatId),
  })
  context.options.onMissingHistory?.(chatId, earliestMissingDay(plans))
  // Add `since` only to a single request. Several requests already cover the newer days, which
  // would be sent twice.
  const isBehind = plans.length === 1 && localLatest > 0 && localLatest < peer.latestTs
  const since = isBehind ? { since: localLatest } : {}
  // What is requested by id once it is listed may get lost, so compare again afterwards.
  const isListing = plans.some(({ dd = [] }) => dd.some(({ want }) => want === 'ids'))
  if (plans.length > MAX_REQUESTS_AT_ONCE || isListing) context.followUps.set(chatId, peer.did)
  await noteMissingDays(context, chatId, comparison.needFromPeer)
  for (const plan of plans.slice(0, MAX_REQUESTS_AT_ONCE))
    await sendChunkRequest(context, chatId, peer, { ...since, ...plan })
  if (plans.length)
    context.fruitlessTimers.arm(chatId, ANSWERED_AFTER_MS, () =>
      repeatIfFruitless(context, chatId, peer, comparison),
    )
  return plans.length > 0
}

/**
 * Requests days once more if the answer has not brought them. Whoever announced them may have sent nothing, and
 * the others do not answer after that, unless a request is repeated.
 */
async function repeatIfFruitless(
  context: SyncContext,
  chatId: string,
  peer: PeerState,
  { needFromPeer, conflicts }: StateComparison,
): Promise<void> {
  const { askGuard, flow } = context
  if (flow.isArriving(chatId) || context.hasUnansweredRequests(chatId)) return
  const ids = [...needFromPeer, ...conflicts].map((key) => `${chatId}:${key}`)
  const days = await loadDays(context, chatId, ids)
  const local = buildChunkStateFromCache(context, days)
  const isLacking = hasMoreIn(peer.chunkState, local)
  const comparison = {
    needFromPeer: needFromPeer.filter(isLacking),
    conflicts: conflicts.filter(isLacking),
    haveExtra: [],
  }
  if (!comparison.needFromPeer.length && !comparison.conflicts.length) return
  const { events, latest } = await context.historyMark(chatId)
  const key = [peer.key, 'fruitless'].join(KEY_SEPARATOR)
  if (askGuard.alreadyAsked(key, [events, latest].join('|'))) return
  await sendPlans(context, chatId, peer, { days, local, localLatest: latest, comparison })
}

/**
 * Requests the remaining history from a peer once no request is pending. Stops if the last round
 * brought nothing, because a peer may announce more than it has.
 */
export async function requestRemaining(context: SyncContext, chatId: string): Promise<void> {
  const { followUps, askGuard } = context
  const did = followUps.get(chatId)
  if (did === undefined || context.hasUnansweredRequests(chatId)) return
  followUps.delete(chatId)
  const peer = latestPeerState(context, chatId, did)
  if (!peer) return
  const { events, latest } = await context.historyMark(chatId)
  const print = [events, latest, peer.receivedAt].join('|')
  if (askGuard.alreadyAsked([peer.key, 'rest'].join(KEY_SEPARATOR), print)) return
  await requestFromPeer(context, chatId, peer)
}

const latestPeerState = (
  { peers }: SyncContext,
  chatId: string,
  did: string,
): PeerState | undefined =>
  [...(peers.get(chatId)?.values() ?? [])]
    .filter((peer) => peer.did === did)
    .sort((a, b) => b.receivedAt - a.receivedAt)[0]

async function sendChunkRequest(
  context: SyncContext,
  chatId: string,
  peer: PeerState,
  { need, conflicts = [], dd = [], since }: SyncPlan,
): Promise<void> {
  const { pendingRequests } = context
  const rid = opaqueId()

  const timeout = setTimeout(() => void handleRequestTimeout(context, rid), REQUEST_TIMEOUT_MS)
  pendingRequests.set(rid, {
    chatId,
    peer: peer.key,
    did: peer.did,
    timeout,
    conflicts,
    missingDay: earliestMissingDay([{ need }]),
  })
  countWork('sync.crq')
  console.log(
    `[SyncCoordinator] Asking for ${need.length} days and ${conflicts.length} conflicts of ${chatId}`,
  )
  const head = { T: 'CRQ' as const, ...(await context.frameHeader(chatId)), rid, need }
  await context.sendSync(
    {
      ...head,
      ...(conflicts.length && { conf: conflicts }),
      ...(dd.length && { dd }),
      ...(since !== undefined && { since }),
    },
    chatId,
  )
}

async function handleRequestTimeout(context: SyncContext, rid: string): Promise<void> {
  const { allCompared, pendingRequests, askGuard, waits } = context
  const request = pendingRequests.get(rid)
  if (!request) return
  console.log(`[SyncCoordinator] Request timeout: ${rid}`)
  pendingRequests.delete(rid)
  allCompared.delete(request.chatId)
  // Allow the same announce to trigger another request.
  askGuard.forget(request.peer)
  // The request or its answer may have been lost, and the peer has no reason to announce again.
  context.followUps.set(request.chatId, request.did)
  waits.resolve(request.chatId, 0)
  await requestRemaining(context, request.chatId).catch((error: unknown) => {
    console.warn(`[SyncCoordinator] The rest of ${request.chatId} is not asked for:`, error)
  })
  // The member who announced the history may be offline.
  clearMissingHistory(context, request.chatId)
}

/** Clears the loading notice until somebody announces history again, unless we still wait for messages. */
export function clearMissingHistory(
  { flow, options, pendingRequests }: SyncContext,
  chatId: string,
): void {
  const requests = [...pendingRequests.values()].filter((request) => request.chatId === chatId)
  if (!flow.hasListedAsks(chatId) && !requests.some(({ missingDay }) => missingDay))
    options.onMissingHistory?.(chatId, null)
}

/** Asks all members for events after `since` (epoch ms) and for envelopes that a relay evicted. */
export async function requestSinceLastReceived(
  context: SyncContext,
  chatId: string,
  since: number,
): Promise<void> {
  const { sinceRequests, lostLedger, storage } = context
  const rid = opaqueId()
  sinceRequests.set(chatId, { rid, since })
  const { dd, floorMs } = await lostLedger.ask(chatId, (ids) => storage.getLoggedIds(ids))
  if (dd.length || floorMs) lostLedger.asked(chatId, rid)
  countWork('sync.crq.since')
  console.log(`[SyncCoordinator] Asking for what is new in ${chatId}`)
  await context.sendSync(
    {
      T: 'CRQ',
      ...(await context.frameHeader(chatId)),
      rid,
      need: [],
      since: floorMs > 0 ? Math.min(floorMs, since) : since,
      ...(dd.length && { dd }),
    },
    chatId,
  )
}
