import { opaqueId } from '@/protocol/encoding'
import type { StreamType } from '@/protocol/types'
import { countWork } from '@/base/counters'
import type { PeerState, SyncContext, SyncFacts } from './context'
import { chunkStateOf, readDays, spanOfHourIn } from './days'
import type { DrillDownAsk } from './frames'
import { KEY_SEPARATOR } from './guards'
import {
  compareStates,
  missingHistoryIn,
  planSyncRequests,
  type StateComparison,
  type SyncPlan,
} from './planning'

/** A member that answers later than this counts as gone. */
export const REQUEST_TIMEOUT_MS = 30_000
/** Members can announce days without end. The rest is asked for when these requests are answered. */
export const PLANS_AT_ONCE = 32

/** Asks for what a peer announced and this device lacks. */
export async function requestFromPeer(
  context: SyncContext,
  chatId: string,
  peer: PeerState,
  streams: readonly StreamType[] = [],
): Promise<void> {
  const local = chunkStateOf(context, await readDays(context, chatId))
  const all = compareStates(local, peer.chunkState)
  const comparison = streams.length ? onlyStreams(all, streams) : all
  const localLatest = (await context.storage.getLatestEventTimestamp(chatId)) ?? 0
  if (!(await sendPlans(context, chatId, peer, { local, localLatest, comparison })))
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
  { comparison, localLatest }: SyncFacts,
): Promise<boolean> {
  const plans = planSyncRequests({
    peerState: peer.chunkState,
    peerDrillDown: peer.drillDown,
    comparison,
    localLatest,
    peerLatest: peer.latestTs,
    cutoff: context.cutoffOf(chatId),
  })
  context.options.onMissingHistory?.(chatId, missingHistoryIn(plans))
  // Days that are asked for in several requests are all that is newer. Nobody has to send it twice.
  const isBehind = plans.length === 1 && localLatest > 0 && localLatest < peer.latestTs
  const since = isBehind ? { since: localLatest } : {}
  if (plans.length > PLANS_AT_ONCE) context.followUps.set(chatId, peer.did)
  for (const plan of plans.slice(0, PLANS_AT_ONCE))
    await sendChunkRequest(context, chatId, peer, { ...since, ...plan })
  return plans.length > 0
}

/**
 * Asks a member for what is still missing, once all that it was asked for is answered or given up.
 * Stops when that has changed nothing: members can promise more than they have.
 */
export async function askForRest(context: SyncContext, chatId: string): Promise<void> {
  const { followUps, pendingRequests, askGuard } = context
  const did = followUps.get(chatId)
  const isWaiting = [...pendingRequests.values()].some((request) => request.chatId === chatId)
  if (did === undefined || isWaiting) return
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
  const asks = await Promise.all(dd.map((ask) => onlyNew(context, chatId, ask)))

  const timeout = setTimeout(() => giveUp(context, rid), REQUEST_TIMEOUT_MS)
  pendingRequests.set(rid, { chatId, peer: peer.key, timeout, conflicts })
  countWork('sync.crq')
  console.log(
    `[SyncCoordinator] Asking for ${need.length} days and ${conflicts.length} conflicts of ${chatId}`,
  )
  const head = { T: 'CRQ' as const, ...(await context.headFor(chatId)), rid, need }
  await context.sendSync(
    {
      ...head,
      ...(conflicts.length && { conf: conflicts }),
      ...(asks.length && { dd: asks }),
      ...(since !== undefined && { since }),
    },
    chatId,
  )
}

/** Of the hours that are asked for, only what comes after the newest event here. */
async function onlyNew(
  { storage }: SyncContext,
  chatId: string,
  ask: DrillDownAsk,
): Promise<DrillDownAsk> {
  if (!ask.hrs || ask.after !== undefined) return ask
  const hours = ask.hrs.map((hour) => spanOfHourIn(ask, hour))
  const newest = (await storage.readSpans(chatId, hours)).map((span) => span.newest)
  const after = Math.max(...newest) * 1000
  return after > 0 ? { ...ask, after } : ask
}

function giveUp(context: SyncContext, rid: string): void {
  const { pendingRequests, askGuard, waits } = context
  const request = pendingRequests.get(rid)
  if (!request) return
  console.log(`[SyncCoordinator] Request timeout: ${rid}`)
  pendingRequests.delete(rid)
  // The same announce may be asked about once more.
  askGuard.forget(request.peer)
  waits.resolve(request.chatId, 0)
  askForRest(context, request.chatId).catch((error: unknown) => {
    console.warn(`[SyncCoordinator] The rest of ${request.chatId} is not asked for:`, error)
  })
}

/** Asks everybody for what is newer, and for events that a relay threw away. */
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
      ...(await context.headFor(chatId)),
      rid,
      need: [],
      since: floorMs > 0 ? Math.min(floorMs, since) : since,
      ...(dd.length && { dd }),
    },
    chatId,
  )
}
