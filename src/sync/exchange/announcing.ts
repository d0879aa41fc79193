import { countWork } from '@/base/counters'
import { REANNOUNCE_DEBOUNCE_MS, type SyncContext } from '../sync-context'
import { buildChunkStateFromCache, buildDrillDown, loadDayDigests } from '../chunks/day-digests'
import type { ChunkStateAnnounce } from '../wire/frames'
import { FLOW_GAP_MS } from './history-flow'

export async function broadcastAnnounce(context: SyncContext, chatId: string): Promise<void> {
  const { storage, stateSync } = context
  const [days, isMember] = await Promise.all([
    loadDayDigests(context, chatId),
    context.takesPart(chatId),
  ])
  const [dd, latest, sst, head] = await Promise.all([
    buildDrillDown(context, chatId, days),
    storage.getLatestEventTimestamp(chatId),
    isMember ? stateSync?.announce(chatId) : undefined,
    context.frameHeader(chatId),
  ])
  const announce: ChunkStateAnnounce = {
    T: 'CSA',
    ...head,
    cst: buildChunkStateFromCache(context, days),
    lt: latest ?? 0,
    pv: 1,
    ...(dd.length && { dd }),
    ...(sst && Object.keys(sst).length && { sst }),
  }
  countWork('sync.csa.sent')
  console.log(`[SyncCoordinator] Announcing ${days.length} days of ${chatId}`)
  await context.sendSync(announce, chatId)
}

/**
 * Re-announces after a membership change if we refused someone history, since they may now be
 * entitled to it.
 */
export async function notifyMembershipChanged(context: SyncContext, chatId: string): Promise<void> {
  const { gateRefusals, lastMembershipReannounce, reannounces } = context
  if (!(await context.takesPart(chatId))) return
  if (!gateRefusals.has(chatId)) return countWork('sync.reannounce.skipped')
  const elapsed = Date.now() - (lastMembershipReannounce.get(chatId) ?? -Infinity)
  // Members would answer an announce by sending again what is already on its way.
  const awaitsHistory = context.flow.isArriving(chatId) || context.hasUnansweredRequests(chatId)
  const delay = awaitsHistory ? FLOW_GAP_MS : REANNOUNCE_DEBOUNCE_MS - elapsed
  if (delay > 0)
    return reannounces.arm(chatId, delay, () => notifyMembershipChanged(context, chatId))
  lastMembershipReannounce.set(chatId, Date.now())
  gateRefusals.delete(chatId)
  await broadcastAnnounce(context, chatId).catch((error: unknown) => {
    const what = 'Re-announce after membership change failed for'
    console.warn(`[SyncCoordinator] ${what} ${chatId}`, error)
  })
}
