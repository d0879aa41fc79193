import { countWork } from '@/base/counters'
import { opaqueId, sha256Hex } from '@/protocol/encoding'
import {
  type PeerComparison,
  type PeerState,
  REANNOUNCE_DEBOUNCE_MS,
  RECONCILE_RETRY_MS,
  type SyncContext,
} from '../sync-context'
import { buildChunkStateFromCache, loadDayDigests } from '../chunks/day-digests'
import type { ChunkStateAnnounce, StateDigests } from '../wire/frames'
import { broadcastAnnounce } from './announcing'
import { chunkStatePrint, peerKey, statePairPrint } from './guards'
import { compareStates, countChunks } from './planning'
import { OPEN_REQUEST_TTL_MS } from './sessions'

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
  const isTailing = (options.relayBacklog?.(chatId) ?? 0) > 0 || options.relayReceiving?.(chatId)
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
