import { sleep } from '@/base/sleep'
import { opaqueId, sha256Hex } from '@/protocol/encoding'
import type { StreamType } from '@/protocol/types'
import { countWork } from '@/base/counters'
import {
  type PeerState,
  REANNOUNCE_DEBOUNCE_MS,
  RECONCILE_RETRY_MS,
  type SyncContext,
  type PeerComparison,
} from '../sync-context'
import { buildChunkStateFromCache, buildDrillDown, loadDayDigests } from '../chunks/day-digests'
import type { ChunkStateAnnounce, StateDigests } from '../wire/frames'
import { chunkStatePrint, peerKey, statePairPrint } from './guards'
import { FLOW_GAP_MS } from './history-flow'
import { compareStates, countChunks } from './planning'
import { OPEN_REQUEST_TTL_MS } from './sessions'

// ── Our own sync cycles ──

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

// ── Incoming announces ──

/** Handles a peer's announce: requests what we lack and sends what the peer lacks. */
export async function handleChunkStateAnnounce(
  context: SyncContext,
  chatId: string,
  announce: ChunkStateAnnounce,
): Promise<void> {
  if (await context.isSelfEnvelope(announce)) return
  const participation = await context.participation(chatId)
  if (participation === 'gone') return
  const isMember = participation !== 'departed'
  countWork('sync.csa.received')
  context.backoff.note(chatId)
  const peer = notePeer(context, chatId, announce)
  if (isMember) await compareCollections(context, chatId, announce)

  const days = await loadDayDigests(context, chatId)
  const local = buildChunkStateFromCache(context, days)
  const facts: PeerComparison = {
    days,
    local,
    localLatest: (await context.storage.getLatestEventTimestamp(chatId)) ?? 0,
    comparison: compareStates(local, announce.cst),
  }
  if (!hasMore(peer, facts)) dropDeferred(context, chatId, peer)
  else if (isMember) await askOrDefer(context, chatId, announce, peer, facts)
  if (lacksSome(peer, facts)) await servePeer(context, chatId, announce, peer, isMember)
}

/**
 * The maximum number of peer states kept per chat. Each lists all of the peer's days, so they are
 * large.
 */
export const MAX_PEERS_PER_CHAT = 64

function notePeer(
  { peers }: SyncContext,
  chatId: string,
  { S: did, D: deviceId, cst, lt, dd = [] }: ChunkStateAnnounce,
): PeerState {
  const ofChat = peers.get(chatId) ?? new Map<string, PeerState>()
  const key = peerKey(chatId, did, deviceId)
  const peer: PeerState = {
    key,
    did,
    chunkState: cst,
    drillDown: dd.filter(({ m }) => m === 'hours'),
    latestTs: lt,
    receivedAt: Date.now(),
    answered: ofChat.get(key)?.answered,
  }
  ofChat.delete(key)
  peers.set(chatId, ofChat.set(key, peer))
  const [oldest] = ofChat.keys()
  if (ofChat.size > MAX_PEERS_PER_CHAT) ofChat.delete(oldest!)
  return peer
}

const isEmpty = ({ chunkState }: PeerState): boolean => countChunks(chunkState) === 0

const hasMore = (peer: PeerState, { localLatest, comparison }: PeerComparison): boolean =>
  comparison.needFromPeer.length > 0 ||
  comparison.conflicts.length > 0 ||
  (peer.latestTs > localLatest && !isEmpty(peer))

const lacksSome = (peer: PeerState, { localLatest, comparison }: PeerComparison): boolean =>
  comparison.haveExtra.length > 0 || comparison.conflicts.length > 0 || localLatest > peer.latestTs

async function compareCollections(
  context: SyncContext,
  chatId: string,
  announce: ChunkStateAnnounce,
): Promise<void> {
  const { stateSync } = context
  if (!stateSync) return
  const [own, theirs] = [await stateSync.announce(chatId), announce.sst ?? {}]
  const sneed = differing(theirs, own)
  if (sneed.length) {
    countWork('sync.state.pull', sneed.length)
    const head = await context.frameHeader(chatId)
    await context.sendSync({ T: 'CRQ', ...head, rid: opaqueId(), need: [], sneed }, chatId)
  } else if (Object.keys(theirs).length) {
    // A peer without any record may be as new as we are, so it does not show that we lack nothing.
    await stateSync.wanted?.(chatId, [])
  }
  const offered = differing(own, theirs)
  if (offered.length && (await context.mayServeHistory(chatId, announce)))
    await context.serveState(chatId, { rid: '', sneed: offered })
}

const differing = (one: StateDigests, other: StateDigests): string[] =>
  Object.keys(one).filter((partition) => one[partition] !== other[partition])

// ── Requesting from a peer ──

async function askOrDefer(
  context: SyncContext,
  chatId: string,
  announce: ChunkStateAnnounce,
  peer: PeerState,
  facts: PeerComparison,
): Promise<void> {
  const { askedChats, deferredAsks, deferrals, askGuard, options } = context
  const now = Date.now()
  const since = deferredAsks.get(peer.key)?.since ?? now
  const defer = (delayMs: number) => {
    deferredAsks.set(peer.key, { chatId, announce, since })
    deferrals.arm(chatId, delayMs, () => retryDeferredAsks(context, chatId))
  }

  // While the relay is still delivering its backlog, the missing events may already be on their
  // way.
  const isTailing = (options.relayBacklog?.() ?? 0) > 0 || options.relayReceiving?.()
  if (isTailing && askedChats.has(chatId) && now - since <= OPEN_REQUEST_TTL_MS) {
    countWork('sync.crq.deferredByRelayTail')
    console.log(`[SyncCoordinator] ${chatId} waits until the relay has delivered what it holds`)
    options.wakeWhenQuiet?.()
    return defer(Math.max(0, since + OPEN_REQUEST_TTL_MS - now) + 1)
  }
  if (!mayReconcile(context)) {
    countWork('sync.crq.deferredByLoad')
    console.log(`[SyncCoordinator] ${chatId} waits for its turn to be asked about`)
    return defer(RECONCILE_RETRY_MS)
  }
  const { local, localLatest } = facts
  const print = statePairPrint(local, localLatest, peer.chunkState, peer.latestTs)
  if (askGuard.alreadyAsked(peer.key, print)) {
    countWork('sync.crq.skippedAsked')
    return console.log(`[SyncCoordinator] ${peer.did} was asked about ${chatId} as it stands`)
  }
  dropDeferred(context, chatId, peer)
  if (await context.sendPlans(chatId, peer, facts)) askedChats.add(chatId)
}

function mayReconcile(context: SyncContext): boolean {
  const { reconciling } = context
  const isBusy = context.busyReceiving()
  if (!isBusy && reconciling.take()) return true
  reconciling.refused++
  countWork(isBusy ? 'sync.reconcile.skippedByLoad' : 'sync.reconcile.skippedByBudget')
  return false
}

/** Retries the announces whose requests were deferred, for one chat or for all. */
export async function retryDeferredAsks(context: SyncContext, chatId?: string): Promise<void> {
  const { deferredAsks } = context
  const waiting = [...deferredAsks].filter(([, each]) => !chatId || each.chatId === chatId)
  if (waiting.length) console.log(`[SyncCoordinator] ${waiting.length} peers are asked now`)
  for (const [peer, deferred] of waiting) {
    const { chatId: id } = deferred
    await handleChunkStateAnnounce(context, id, deferred.announce).catch((error: unknown) => {
      console.warn(`[SyncCoordinator] The questions about ${id} failed:`, error)
    })
    // Keep the entry if the retry deferred the announce again.
    if (deferredAsks.get(peer) === deferred) deferredAsks.delete(peer)
  }
}

function dropDeferred(
  { deferredAsks, deferrals }: SyncContext,
  chatId: string,
  peer: PeerState,
): void {
  deferredAsks.delete(peer.key)
  if (![...deferredAsks.values()].some((each) => each.chatId === chatId)) deferrals.clear(chatId)
}

// ── Serving a peer that is behind ──

async function servePeer(
  context: SyncContext,
  chatId: string,
  announce: ChunkStateAnnounce,
  peer: PeerState,
  isMember: boolean,
): Promise<void> {
  if (!(await context.mayServeHistory(chatId, announce))) return
  if (!announce.dd?.length) {
    if (isMember) await reannounce(context, chatId, peer)
    return
  }

  const now = Date.now()
  const print = sha256Hex(`${announce.lt}|${chunkStatePrint(announce.cst)}`)
  // Respond to an identical announce again only after a delay, in case our response was lost.
  const isRepeated = peer.answered?.print === print
  if (isRepeated && now - peer.answered!.at < OPEN_REQUEST_TTL_MS) {
    countWork('sync.push.skipped')
    return isMember ? reannounceSoon(context, chatId, peer) : undefined
  }
  peer.answered = { print, at: now }
  await context.sendDirectCRSWithDrillDown(chatId, peer, announce.dd)
}

/**
 * Lets a peer that may have missed our response request the events instead. This cannot loop: it
 * only happens within `OPEN_REQUEST_TTL_MS` of that response.
 */
async function reannounceSoon(
  context: SyncContext,
  chatId: string,
  peer: PeerState,
): Promise<void> {
  if (await reannounce(context, chatId, peer)) return
  context.lateAnnounces.arm(chatId, REANNOUNCE_DEBOUNCE_MS, () =>
    broadcastAnnounce(context, chatId),
  )
}

/**
 * Announces our state again, so that the peer can request what it lacks. Returns false if the rate
 * limit prevents it.
 */
async function reannounce(context: SyncContext, chatId: string, peer: PeerState): Promise<boolean> {
  const { lastReannounce } = context
  const elapsed = Date.now() - (lastReannounce.get(chatId) ?? -Infinity)
  if (!isEmpty(peer) && (elapsed <= REANNOUNCE_DEBOUNCE_MS || !mayReconcile(context))) {
    const rest = Math.max(0, Math.ceil((REANNOUNCE_DEBOUNCE_MS - elapsed) / 1000))
    console.log(`[SyncCoordinator] ${chatId} was announced just now, again in ${rest} s`)
    return false
  }
  lastReannounce.set(chatId, Date.now())
  await broadcastAnnounce(context, chatId)
  return true
}
