import { sleep } from '@/base/sleep'
import { countWork } from '@/base/counters'
import type { StreamType } from '@/protocol/types'
import type { PeerState, SyncContext } from '../sync-context'
import { broadcastAnnounce } from './announcing'
import { FLOW_GAP_MS } from './history-flow'
import { countChunks } from './planning'

export interface InitiateSyncOptions {
  /** Forces the sync even if members had nothing new last time. */
  byHand?: boolean
}

/**
 * Runs a sync cycle: announces what we have and requests what is new. Calls made before the
 * announce share one cycle.
 */
export async function initiateSync(
  context: SyncContext,
  chatId: string,
  streams?: readonly StreamType[],
  { byHand }: InitiateSyncOptions = {},
): Promise<void> {
  if (!(await context.takesPart(chatId))) return countWork('sync.initiate.departed')
  if (byHand) {
    context.refusals.forgetNothing(chatId)
    // The responses to earlier requests may have been lost with the connection.
    for (const peer of context.peers.get(chatId)?.keys() ?? []) context.askGuard.forget(peer)
  }
  if (await isHeldByRefusal(context, chatId, streams)) return

  countWork('sync.initiate')
  const { cycles, heldSyncs } = context
  const running = cycles.get(chatId)
  if (running) {
    countWork('sync.initiate.joined')
    return running
  }
  countWork('sync.cycle')
  heldSyncs.clear(chatId)
  const cycle = runSyncCycle(context, chatId, streams).finally(() => {
    if (cycles.get(chatId) === cycle) cycles.delete(chatId)
  })
  cycles.set(chatId, cycle)
  return cycle
}

/**
 * Whether to skip a sync because a peer asked us to wait or had nothing, and our history has not
 * changed since. After a wait, the sync is rescheduled.
 */
async function isHeldByRefusal(
  context: SyncContext,
  chatId: string,
  streams?: readonly StreamType[],
): Promise<boolean> {
  const { refusals, lostLedger, heldSyncs } = context
  const mark = await context.historyMark(chatId)
  const pause = refusals.coolingOff(chatId, mark)
  if (pause > 0) {
    countWork('sync.initiate.cooled')
    console.log(`[SyncCoordinator] ${chatId} may be asked about in ${Math.ceil(pause / 1000)} s`)
    heldSyncs.arm(chatId, pause, () => initiateSync(context, chatId, streams))
    return true
  }
  const isLosing = lostLedger.pending(chatId) > 0 || lostLedger.floorOf(chatId) > 0
  if (!refusals.nothingToFetch(chatId, mark) || isLosing) return false
  countWork('sync.initiate.nothing')
  return true
}

/** The maximum age of an announce whose sender a cycle requests from directly. */
const LEADER_AGE_MS = 5000

async function runSyncCycle(
  context: SyncContext,
  chatId: string,
  streams?: readonly StreamType[],
): Promise<void> {
  const { storage, backoff } = context
  context.reportProgress({ chatId, phase: 'announce', progress: 10 })
  const since = (await storage.getLatestReceivedEventTimestamp(chatId)) ?? 1
  await sleep(backoff.delayFor(chatId))
  if (context.flow.isArriving(chatId))
    return context.heldSyncs.arm(chatId, FLOW_GAP_MS, () => initiateSync(context, chatId, streams))
  await broadcastAnnounce(context, chatId)
  // The announce may have been lost, so a sync that is requested from now on, for example because
  // the relay has just come back, starts a new cycle.
  context.cycles.delete(chatId)
  const leader = findLeader(context, chatId)
  if (leader) {
    context.reportProgress({ chatId, phase: 'request', progress: 30 })
    await context.requestFromPeer(chatId, leader, streams)
  }
  await context.requestSinceLastReceived(chatId, since)
  context.reportProgress({ chatId, phase: 'complete', progress: 100 })
}

/** Returns the recently announced peer that has the most days of history. */
function findLeader({ peers }: SyncContext, chatId: string): PeerState | undefined {
  const since = Date.now() - LEADER_AGE_MS
  let leader: PeerState | undefined
  let most = 0
  for (const peer of peers.get(chatId)?.values() ?? []) {
    const days = countChunks(peer.chunkState)
    if (peer.receivedAt < since || days <= most) continue
    leader = peer
    most = days
  }
  return leader
}
