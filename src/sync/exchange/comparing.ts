import { countWork } from '@/base/counters'
import { steadyNow } from '@/base/steady-now'
import { opaqueId, sha256Hex } from '@/protocol/encoding'
import {
  type PeerComparison,
  type PeerState,
  RECONCILE_RETRY_MS,
  type SyncContext,
} from '../sync-context'
import { buildChunkStateFromCache, loadDayDigests, loadDays } from '../chunks/day-digests'
import type { ChunkState, ChunkStateAnnounce, StateDigests } from '../wire/frames'
import { announcedDays, announceSoon, firstRecentDay, noteNamed } from './announcing'
import { chunkStatePrint, peerKey, statePairPrint } from './guards'
import { holdForTotal, limitKeyOf } from './history-access'
import { compareStates, countChunks, hasMoreIn } from './planning'
import { OPEN_REQUEST_TTL_MS } from './sessions'
import { CATCHING_UP_MS, turnDelay } from './turn-order'
import { turnKey } from './turns'

/**
 * Handles a peer's announce: requests what we lack, and announces the days on which we have more. An
 * announce says nothing about days that it does not name, except one from an older client.
 */
export async function handleChunkStateAnnounce(
  context: SyncContext,
  chatId: string,
  announce: ChunkStateAnnounce,
): Promise<void> {
  const participation = await context.participation(chatId)
  if (participation === 'gone') return
  const isMember = participation !== 'departed'
  countWork('sync.csa.received')
  context.backoff.note(chatId)
  noteNamed(context, chatId, announce, false)
  const peer = notePeer(context, chatId, announce)
  if (isMember) await compareCollections(context, chatId, announce)
  if (announce.all || peer.isOlderClient) context.allCompared.add(chatId)

  const facts = await compareWithPeer(context, chatId, announce, peer)
  const { smaller } = facts
  if (!hasMore(peer, facts)) dropDeferred(context, chatId, peer)
  else if (isMember) await askOrDefer(context, chatId, announce, peer, facts)
  if (peer.isOlderClient) {
    if (lacksSome(peer, facts)) await servePeer(context, chatId, announce, peer, isMember)
  } else if (isMember) await tellDifferences(context, chatId, announce, peer, smaller)
}

interface AnnounceComparison extends PeerComparison {
  /** The differing days, keyed "stream:day:0", on which we have more events than the peer. */
  smaller: readonly string[]
  /** Whether we are already asking for all that the peer has and we lack. */
  isAsked: boolean
}

/** Compares the days that a peer has announced, and no others unless it is an older client. */
async function compareWithPeer(
  context: SyncContext,
  chatId: string,
  { cst }: ChunkStateAnnounce,
  { isOlderClient }: PeerState,
): Promise<AnnounceComparison> {
  const { ledger, storage } = context
  const named = announcedDays(chatId, cst)
  const days = isOlderClient
    ? await loadDayDigests(context, chatId)
    : await loadDays(
        context,
        chatId,
        named.map(([id]) => id),
      )
  const local = buildChunkStateFromCache(context, days)
  const { needFromPeer, conflicts, haveExtra } = compareStates(local, cst)
  // The peer will request these days, and announce them if it then has more than we do. Those of the
  // members we request too: they may prove that we can answer the peer at all.
  const smaller = isOlderClient ? [] : conflicts.filter(hasMoreIn(local, cst))
  const larger = conflicts.filter((day) => !smaller.includes(day) || day.startsWith('membership:'))
  const digests = new Map<string, string>(named.map(([id, { h }]) => [id, h]))
  const isNew = (day: string) => {
    const id = `${chatId}:${day}`
    return !ledger.isAsked(chatId, id, digests.get(id)!)
  }
  const comparison = {
    needFromPeer: needFromPeer.filter(isNew),
    conflicts: larger.filter(isNew),
    haveExtra,
  }
  const lacking = needFromPeer.length + larger.length
  const isAsked = lacking > 0 && !comparison.needFromPeer.length && !comparison.conflicts.length
  const localLatest = (await storage.getLatestEventTimestamp(chatId)) ?? 0
  return { days, local, localLatest, comparison, smaller, isAsked }
}

/**
 * Announces the days on which we have more than the peer. After a request of our own, also those
 * recent ones that nobody has named, since we may have been the only one to write.
 */
async function tellDifferences(
  context: SyncContext,
  chatId: string,
  announce: ChunkStateAnnounce,
  peer: PeerState,
  smaller: readonly string[],
): Promise<void> {
  const days = smaller.map((key) => `${chatId}:${key}`)
  const question = context.questions.get(chatId)
  if (question && !question.isCompared && !isEmpty(peer)) {
    question.isCompared = true
    return announceSoon(context, chatId, { days, first: firstRecentDay(), since: question.askedAt })
  }
  if (!days.length && !isEmpty(peer)) return
  const asker = await limitKeyOf(context, chatId, announce)
  if ((await holdForTotal(context, chatId, asker)) > 0) return
  const heardAt = steadyNow()
  const delay = await turnDelay(context, chatId, { seed: String(peer.latestTs), asker: peer.did })
  if (!isEmpty(peer)) return announceSoon(context, chatId, { days, since: heardAt, asker }, delay)
  // Members who have the whole history go first, because the peer asks until one of them answers.
  const lead = (await context.storage.lacksHistory(chatId)) ? CATCHING_UP_MS : 0
  announceSoon(context, chatId, { first: '', since: heardAt, asker }, delay + lead)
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
  const earlier = ofChat.get(key)
  const isOlderClient = dd.length > 0
  const peer: PeerState = {
    key,
    did,
    isOlderClient,
    chunkState: isOlderClient ? cst : withNamedDays(earlier?.chunkState, cst),
    drillDown: dd.filter(({ m }) => m === 'hours'),
    latestTs: lt,
    receivedAt: steadyNow(),
    answered: earlier?.answered,
  }
  ofChat.delete(key)
  peers.set(chatId, ofChat.set(key, peer))
  const [oldest] = ofChat.keys()
  if (ofChat.size > MAX_PEERS_PER_CHAT) ofChat.delete(oldest!)
  return peer
}

/** Adds newly announced days to a peer's state. An empty announce means that the peer has none. */
function withNamedDays(known: ChunkState | undefined, named: ChunkState): ChunkState {
  if (!known || !countChunks(named)) return named
  const state = { ...known }
  for (const stream of Object.keys(named) as (keyof ChunkState)[])
    state[stream] = { ...known[stream], ...named[stream] }
  return state
}

const isEmpty = ({ chunkState }: PeerState): boolean => countChunks(chunkState) === 0

const hasMore = (
  peer: PeerState,
  { localLatest, comparison, isAsked }: AnnounceComparison,
): boolean =>
  comparison.needFromPeer.length > 0 ||
  comparison.conflicts.length > 0 ||
  (peer.latestTs > localLatest && !isEmpty(peer) && !isAsked)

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
  const now = steadyNow()
  const since = deferredAsks.get(peer.key)?.since ?? now
  const defer = (delayMs: number) => {
    deferredAsks.set(peer.key, { chatId, announce, since })
    deferrals.arm(chatId, delayMs, () => retryDeferredAsks(context, chatId))
  }

  // While the relay is still delivering its backlog, the missing events may already be on their
  // way.
  const isTailing = (options.relayBacklog?.(chatId) ?? 0) > 0
  if (isTailing && askedChats.has(chatId) && now - since <= OPEN_REQUEST_TTL_MS) {
    countWork('sync.crq.deferredByRelayTail')
    console.log(`[SyncCoordinator] ${chatId} waits until the relay has delivered what it holds`)
    options.wakeWhenQuiet?.()
    return defer(Math.max(0, since + OPEN_REQUEST_TTL_MS - now) + 1)
  }
  const pause = context.refusals.coolingOff(peer.key, await context.historyMark(chatId))
  if (pause > 0) {
    countWork('sync.crq.cooled')
    console.log(`[SyncCoordinator] ${peer.did} may be asked in ${Math.ceil(pause / 1000)} s`)
    return defer(pause)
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
  for (const day of [...facts.comparison.needFromPeer, ...facts.comparison.conflicts]) {
    const id = `${chatId}:${day}`
    context.ledger.noteAsked(chatId, id, context.ledger.namingsOf(chatId, id)?.others?.hash ?? '')
  }
  if (await context.sendPlans(chatId, peer, facts)) askedChats.add(chatId)
}

/** Whether another peer may be asked now. If so, this uses up one of the few turns in each second. */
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

// ── Serving an older client that is behind ──

async function servePeer(
  context: SyncContext,
  chatId: string,
  announce: ChunkStateAnnounce,
  peer: PeerState,
  isMember: boolean,
): Promise<void> {
  const { dd = [], lt, cst } = announce
  if (!(await context.mayServeHistory(chatId, announce))) return
  const now = steadyNow()
  const print = sha256Hex(`${lt}|${chunkStatePrint(cst)}`)
  // Respond to an identical announce again only after a delay, in case our response was lost.
  const isRepeated = peer.answered?.print === print
  if (isRepeated && now - peer.answered!.at < OPEN_REQUEST_TTL_MS) {
    countWork('sync.push.skipped')
    // The peer may have missed our response. Let it request the events instead.
    return isMember ? announceSoon(context, chatId, { first: '' }) : undefined
  }
  peer.answered = { print, at: now }
  const delayMs = await turnDelay(context, chatId, { seed: print, asker: peer.did })
  await context.turns.take(turnKey(chatId), { delayMs }, () =>
    context.sendDirectCRSWithDrillDown(chatId, peer, dd),
  )
}
