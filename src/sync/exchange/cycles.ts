import { countWork } from '@/base/counters'
import { steadyNow } from '@/base/steady-now'
import type { StreamType } from '@/protocol/types'
import type { PeerState, Question, SyncContext } from '../sync-context'
import { NOTHING_RECEIVED, type SyncFrame } from '../wire/frames'
import { announceSoon } from './announcing'
import { FLOW_GAP_MS } from './history-flow'
import { countChunks } from './planning'
import { OPEN_REQUEST_TTL_MS } from './sessions'

export interface InitiateSyncOptions {
  /** Forces the sync even if members had nothing new last time. */
  byHand?: boolean
}

/**
 * Runs a sync cycle: requests what is new. What else differs comes out when the members who are
 * there announce their recent days. Calls made before the request share one cycle.
 */
export async function initiateSync(
  context: SyncContext,
  chatId: string,
  streams?: readonly StreamType[],
  { byHand }: InitiateSyncOptions = {},
): Promise<void> {
  if (!(await context.takesPart(chatId))) return countWork('sync.initiate.departed')
  if (byHand) {
    context.refusals.clear(chatId)
    const question = context.questions.get(chatId)
    if (question) question.attempts = 0
    // The responses to earlier requests may have been lost with the connection.
    for (const peer of context.peers.get(chatId)?.keys() ?? []) context.askGuard.forget(peer)
  }
  if (await isNothingToFetch(context, chatId)) return countWork('sync.initiate.nothing')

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

/** Whether a member has replied that we lack nothing, and our history has not changed since. */
async function isNothingToFetch(context: SyncContext, chatId: string): Promise<boolean> {
  const { refusals, lostLedger } = context
  if (!refusals.hasNothing(chatId)) return false
  const isLosing = lostLedger.pending(chatId) > 0 || lostLedger.floorOf(chatId) > 0
  return refusals.nothingToFetch(chatId, await context.historyMark(chatId)) && !isLosing
}

/**
 * A request is not repeated within this time of an unanswered one. Opening a chat right after joining it
 * would otherwise make the members send the whole history twice.
 */
const JUST_ASKED_MS = 1000

/** The maximum age of an announce whose sender a cycle requests from directly. */
const LEADER_AGE_MS = 5000

async function runSyncCycle(
  context: SyncContext,
  chatId: string,
  streams?: readonly StreamType[],
): Promise<void> {
  const { questions } = context
  context.reportProgress({ chatId, phase: 'announce', progress: 10 })
  if (context.flow.isArriving(chatId))
    return context.heldSyncs.arm(chatId, FLOW_GAP_MS, () => initiateSync(context, chatId, streams))
  const since = await historyEnd(context, chatId)
  const earlier = questions.get(chatId)
  if (earlier && !earlier.isAnswered && steadyNow() - earlier.askedAt < JUST_ASKED_MS) {
    // The request may have been lost with a connection that has just come back, or answered under a chat key
    // that we have got only now. So repeat it after the shortest pause, whatever the timer was set to.
    context.askTimers.clear(chatId)
    return askAgain(context, chatId, 0)
  }
  const { attempts = 0 } = earlier ?? {}
  const question: Question = {
    askedAt: steadyNow(),
    isAnswered: false,
    isCompared: false,
    attempts: attempts + 1,
    heard: new Set(),
  }
  questions.set(chatId, question)
  await context.requestSinceLastReceived(chatId, since)
  const pause = context.refusals.longestPause(chatId)
  // The request or its answer may have been lost.
  if (context.company.has(chatId) && !attempts) askAgain(context, chatId, OPEN_REQUEST_TTL_MS)
  // A member who has refused stays silent until the pause is over, and nobody else may be there.
  else if (pause) askAgain(context, chatId, pause)
  const leader = findLeader(context, chatId)
  if (leader) {
    context.reportProgress({ chatId, phase: 'request', progress: 30 })
    await context.requestFromPeer(chatId, leader, streams)
  }
  context.reportProgress({ chatId, phase: 'complete', progress: 100 })
}

/**
 * Returns the time (epoch ms) up to which we have the chat's history. An account file and an invite bring
 * membership events, which may be newer than messages that have never arrived.
 */
async function historyEnd({ storage }: SyncContext, chatId: string): Promise<number> {
  const received = await storage.getLatestReceivedEventTimestamp(chatId)
  if (received === null) return NOTHING_RECEIVED
  if (!(await storage.lacksHistory(chatId))) return received
  const newest = await storage.getLatestEventTimestamp(chatId, 'messages')
  return Math.min(received, newest ?? NOTHING_RECEIVED)
}

/** Returns the recently announced peer that has the most days of history. */
function findLeader({ peers }: SyncContext, chatId: string): PeerState | undefined {
  const since = steadyNow() - LEADER_AGE_MS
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

// ── Signs of other members ──

/** The pause before an unanswered request is repeated once somebody is heard. Later ones double. */
export const ASK_AGAIN_MS = 3000
const ASK_AGAIN_MAX_MS = 1_200_000
/** How long to wait for the announce of a member who has answered us. Older clients send none. */
export const ANNOUNCE_WAIT_MS = 5000

/**
 * Call for each sync frame of another device: it shows that somebody is there to answer us. One that we
 * cannot decrypt has no `frame`.
 */
export function noteHeard(context: SyncContext, chatId: string, frame?: SyncFrame): void {
  context.company.add(chatId)
  const question = context.questions.get(chatId)
  if (!question || question.isAnswered) return
  if (!frame || !isAnswer(frame)) {
    // A member who may be sending us the missed key right now would refuse a request that comes too soon.
    const firstPause = frame ? ASK_AGAIN_MS : OPEN_REQUEST_TTL_MS
    const pause = Math.min(firstPause * 2 ** (question.attempts - 1), ASK_AGAIN_MAX_MS)
    const delay = Math.max(0, question.askedAt + pause - steadyNow())
    context.askTimers.clear(chatId)
    return askAgain(context, chatId, delay)
  }
  question.isAnswered = true
  question.attempts = 0
  context.announceWaits.clear(chatId)
  context.announceWaits.arm(chatId, ANNOUNCE_WAIT_MS, async () => {
    if (!question.isCompared) announceSoon(context, chatId, { first: '' })
  })
}

/**
 * Repeats the latest request after `delayMs` if it is still unanswered. Members refuse one that comes
 * again too soon.
 */
const askAgain = (context: SyncContext, chatId: string, delayMs: number): void =>
  context.askTimers.arm(chatId, delayMs, async () => {
    const question = context.questions.get(chatId)
    if (!question || question.isAnswered) return
    const rest = question.askedAt + ASK_AGAIN_MS - steadyNow()
    if (rest > 0) askAgain(context, chatId, rest)
    else await initiateSync(context, chatId)
  })

/**
 * Whether a frame answers our request for new events. A "cool" refusal does not, and neither does a response that
 * only introduces its sender or brings collections.
 */
const isAnswer = (frame: SyncFrame): boolean =>
  frame.T === 'CRS' &&
  frame.why !== 'cool' &&
  (Boolean(frame.rid) || !frame.rt) &&
  !frame.spl &&
  !frame.srec
