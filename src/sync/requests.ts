import { opaqueId } from '../protocol/encoding'
import type { StreamType } from '../protocol/types'
import { countWork } from '../storage/counters'
import type { PeerState, SyncContext, SyncFacts } from './context'
import { chunkStateOf, readDays, spanOfHourIn } from './days'
import type { DrillDownAsk } from './frames'
import {
  compareStates,
  missingHistoryIn,
  planSyncRequests,
  type StateComparison,
  type SyncPlan,
} from './planning'

/** A member that answers later than this counts as gone. */
export const REQUEST_TIMEOUT_MS = 30_000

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
  for (const plan of plans) await sendChunkRequest(context, chatId, peer, plan, localLatest)
  return plans.length > 0
}

async function sendChunkRequest(
  context: SyncContext,
  chatId: string,
  peer: PeerState,
  { need, conflicts = [], dd = [], since }: SyncPlan,
  localLatest: number,
): Promise<void> {
  const { pendingRequests } = context
  const rid = opaqueId()
  const asks = await Promise.all(dd.map((ask) => onlyNew(context, chatId, ask)))
  const isBehind = localLatest > 0 && localLatest < peer.latestTs
  const from = since ?? (isBehind ? localLatest : undefined)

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
      ...(from !== undefined && { since: from }),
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

function giveUp({ pendingRequests, askGuard, waits }: SyncContext, rid: string): void {
  const request = pendingRequests.get(rid)
  if (!request) return
  console.log(`[SyncCoordinator] Request timeout: ${rid}`)
  pendingRequests.delete(rid)
  // The same announce may be asked about once more.
  askGuard.forget(request.peer)
  waits.resolve(request.chatId, 0)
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
