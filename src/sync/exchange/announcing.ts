import { countWork } from '@/base/counters'
import { steadyNow } from '@/base/steady-now'
import { sha256Hex } from '@/protocol/encoding'
import { parseChunkId } from '@/protocol/time'
import type { ChunkCacheRow } from '@/storage/schema'
import { type PlannedAnnounce, REANNOUNCE_DEBOUNCE_MS, type SyncContext } from '../sync-context'
import { getUTCDateString } from '../chunks/chunks'
import {
  buildChunkStateFromCache,
  loadDayDigests,
  loadDays,
  loadDaysFrom,
} from '../chunks/day-digests'
import type { ChunkStateAnnounce, StateDigests } from '../wire/frames'
import { isNamedSince } from './day-ledger'
import { peerKey } from './guards'
import { FLOW_GAP_MS } from './history-flow'
import { turnDelay } from './turn-order'

/** The maximum number of days in one announce, which keeps it below 64 KB. */
export const MAX_ANNOUNCED_DAYS = 600

const DAY_MS = 24 * 3600 * 1000
const RECENT_DAYS = 7

/** Returns the first of the days that members announce to one who was away. */
export const firstRecentDay = (): string =>
  getUTCDateString(new Date(Date.now() - RECENT_DAYS * DAY_MS))

export interface AnnounceWish {
  /** The chunk ids of days to announce. */
  days?: readonly string[]
  /** Announces all days from this one on. An empty string stands for the whole history. */
  first?: string
  /** Includes all days of the membership stream, without which a newcomer can check nothing. */
  withMembership?: boolean
  /**
   * Leaves out what a member has announced with the same digest since this time (epoch ms). Defaults
   * to now.
   */
  since?: number
  /** Whose request or announce has led to this one, as named by `limitKeyOf`. */
  asker?: string
  /** Set if a member is waiting for this announce, because it stands in for an answer. */
  isAwaited?: boolean
}

/** How long an announce waits for the answers to our requests, which may never come. */
const ANSWER_WAIT_MS = 1000
/** The longest time that an announce waits until everything that has arrived is handled. */
const QUEUE_WAIT_MS = 30_000
const QUEUE_CHECK_MS = 250

/**
 * Announces days after a short delay, unless another member says the same in the meantime. Wishes made
 * before that share one announce.
 */
export function announceSoon(
  context: SyncContext,
  chatId: string,
  { days = [], first, withMembership = false, since = steadyNow(), asker, isAwaited }: AnnounceWish,
  delayMs = context.backoff.delayFor(chatId),
): void {
  const { plannedAnnounces, announceTimers } = context
  const planned = plannedAnnounces.get(chatId) ?? {
    days: new Set<string>(),
    withMembership,
    since,
    askers: new Set<string>(),
    hasWaited: false,
    queueWaitEnds: steadyNow() + QUEUE_WAIT_MS,
  }
  for (const day of days) planned.days.add(day)
  if (first !== undefined && first < (planned.first ?? '~')) planned.first = first
  planned.withMembership ||= withMembership
  planned.since = Math.max(planned.since, since)
  if (asker) planned.askers.add(asker)
  plannedAnnounces.set(chatId, planned)
  if (isAwaited) {
    planned.hasWaited = true
    planned.queueWaitEnds = 0
    announceTimers.clear(chatId)
  }
  announceTimers.arm(chatId, delayMs, () => sendPlanned(context, chatId))
}

async function sendPlanned(context: SyncContext, chatId: string): Promise<void> {
  const { plannedAnnounces, announceTimers, ledger, options } = context
  const planned = plannedAnnounces.get(chatId)
  if (!planned) return
  const wait = (delayMs: number) =>
    announceTimers.arm(chatId, delayMs, () => sendPlanned(context, chatId))
  if (context.flow.isArriving(chatId)) return wait(FLOW_GAP_MS)
  // The queued frames may add to this announce or make it needless. Slow devices that responded to each
  // of them on its own would send one another more than they can handle, without end.
  if (steadyNow() < planned.queueWaitEnds && options.receiveLoad?.()) return wait(QUEUE_CHECK_MS)
  if (!planned.hasWaited && context.hasUnansweredRequests(chatId)) {
    planned.hasWaited = true
    return wait(ANSWER_WAIT_MS)
  }
  plannedAnnounces.delete(chatId)
  if (!(await context.takesPart(chatId))) return

  const { since } = planned
  const [days, state] = await Promise.all([
    loadPlanned(context, chatId, planned),
    context.stateSync?.announce(chatId),
  ])
  const unsaid = days.filter(
    ({ id, hash }) => !isNamedSince(ledger.namingsOf(chatId, id), hash, since),
  )
  const areCollectionsSaid =
    !hasAny(state) || isNamedSince(ledger.collectionNamings(chatId), digestOfState(state), since)
  if (!unsaid.length && (areCollectionsSaid || !days.length)) return countWork('sync.csa.spared')
  for (const did of planned.askers) context.served.add(peerKey(chatId, did), unsaid.length)
  // An older client takes a day that is not named for one that we lack.
  if (hasOlderClient(context, chatId)) return broadcastAnnounce(context, chatId)
  const isWhole = planned.first === '' && (await hasWholeHistory(context, chatId))
  await sendAnnounces(context, chatId, unsaid.length ? unsaid : days.slice(0, 1), state, isWhole)
}

const hasWholeHistory = async (
  { retentionCutoff, storage }: SyncContext,
  chatId: string,
): Promise<boolean> => retentionCutoff(chatId) <= 0 && !(await storage.lacksHistory(chatId))

async function loadPlanned(
  context: SyncContext,
  chatId: string,
  { days: ids, first, withMembership }: PlannedAnnounce,
): Promise<ChunkCacheRow[]> {
  const loadedDays = first === undefined ? [] : await loadDaysFrom(context, chatId, first)
  const since = withMembership ? loadedDays : withoutOldMembership(loadedDays, first ?? '')
  const loaded = new Set(since.map(({ id }) => id))
  const others = [...ids].filter((id) => !loaded.has(id))
  const days = [...since, ...(await loadDays(context, chatId, others))]
  return days.filter(({ streamType }) => streamType !== 'threads')
}

/** Leaves out the days of the membership stream before `first`, except the newest day of all. */
function withoutOldMembership(days: readonly ChunkCacheRow[], first: string): ChunkCacheRow[] {
  const newest = days.reduce((latest, { date }) => (date > latest ? date : latest), '')
  return days.filter(
    ({ streamType, date }) => streamType !== 'membership' || date >= first || date === newest,
  )
}

/** Announces all days from `first` on, by default the whole history, without waiting. */
export async function broadcastAnnounce(
  context: SyncContext,
  chatId: string,
  first = '',
): Promise<void> {
  const isMember = await context.takesPart(chatId)
  const [days, state] = await Promise.all([
    first && !hasOlderClient(context, chatId)
      ? loadDaysFrom(context, chatId, first)
      : loadDayDigests(context, chatId),
    isMember ? context.stateSync?.announce(chatId) : undefined,
  ])
  const isWhole = first === '' && (await hasWholeHistory(context, chatId))
  await sendAnnounces(context, chatId, days, state, isWhole)
}

/** Announces an empty history, so that one of the members announces all days. */
export const announceNothing = async (context: SyncContext, chatId: string): Promise<void> =>
  sendAnnounces(context, chatId, [], await context.stateSync?.announce(chatId))

async function sendAnnounces(
  context: SyncContext,
  chatId: string,
  days: readonly ChunkCacheRow[],
  state: StateDigests | undefined,
  isWhole = false,
): Promise<void> {
  const [latest, head] = await Promise.all([
    context.storage.getLatestEventTimestamp(chatId),
    context.frameHeader(chatId),
  ])
  // The newest days come first, because members request them in this order.
  const inOrder = [...days].sort((a, b) => (a.date < b.date ? 1 : -1))
  const size = hasOlderClient(context, chatId) ? Infinity : MAX_ANNOUNCED_DAYS
  for (let start = 0; start === 0 || start < inOrder.length; start += size) {
    const named = inOrder.slice(start, start + size)
    const announce: ChunkStateAnnounce = {
      T: 'CSA',
      ...head,
      cst: buildChunkStateFromCache(context, named),
      lt: latest ?? 0,
      pv: 1,
      ...(isWhole && start + size >= inOrder.length && { all: true }),
      ...(hasAny(state) && { sst: state }),
    }
    countWork('sync.csa.sent')
    console.log(`[SyncCoordinator] Announcing ${named.length} days of ${chatId}`)
    noteNamed(context, chatId, announce, true)
    await context.sendSync(announce, chatId)
  }
}

/** Remembers what an announce says, so that nobody repeats it. */
export function noteNamed(
  { ledger }: SyncContext,
  chatId: string,
  { cst, sst }: ChunkStateAnnounce,
  isOwn: boolean,
): void {
  for (const [id, { h }] of announcedDays(chatId, cst)) ledger.noteNamed(chatId, id, h, isOwn)
  if (sst) ledger.noteCollections(chatId, digestOfState(sst), isOwn)
}

/** Returns the chunk ids of the days that a chunk state names, with their digests. */
export const announcedDays = (chatId: string, state: ChunkStateAnnounce['cst']) =>
  Object.entries(state).flatMap(([stream, days]) =>
    Object.entries(days).map(([day, digest]) => [`${chatId}:${stream}:${day}`, digest] as const),
  )

const hasAny = (state: StateDigests | undefined): state is StateDigests =>
  state !== undefined && Object.keys(state).length > 0

const digestOfState = (state: StateDigests): string =>
  sha256Hex(
    Object.entries(state)
      .map(([partition, digest]) => `${partition}=${digest}`)
      .sort()
      .join(),
  )

/** Whether we have heard a client in the chat that describes every day of its history in detail. */
export const hasOlderClient = ({ peers }: SyncContext, chatId: string): boolean =>
  [...(peers.get(chatId)?.values() ?? [])].some(({ isOlderClient }) => isOlderClient)

// ── Changes while connected ──

/** How long after a change the members compare the day. */
export const COMPARE_AFTER_MS = 30_000
/** The shortest time between two such comparisons in one chat. */
export const COMPARE_INTERVAL_MS = 120_000

/**
 * Call with the chunk ids of the days whose events have changed. They are announced a little later if
 * others are here, because a relay may have acknowledged an event without delivering it.
 */
export function noteChangedDays(context: SyncContext, dayIds: readonly string[]): void {
  const { ledger, comparedLast, changeTimers } = context
  for (const dayId of dayIds) {
    const chatId = parseChunkId(dayId)?.chatId
    // The members from whom history arrives have it already.
    if (!chatId || context.flow.isArriving(chatId)) continue
    ledger.noteChanged(chatId, dayId)
    const elapsed = steadyNow() - (comparedLast.get(chatId) ?? -Infinity)
    const delay = Math.max(COMPARE_AFTER_MS, COMPARE_INTERVAL_MS - elapsed)
    changeTimers.arm(chatId, delay, () => announceChanges(context, chatId))
  }
}

/**
 * Announces the changed days, and once more after the interval: the relay may have dropped the first
 * announce too, and members who have the same history stay silent.
 */
async function announceChanges(context: SyncContext, chatId: string): Promise<void> {
  const { ledger, comparedLast, changeTimers, company, storage } = context
  if (!company.has(chatId)) return
  const now = steadyNow()
  const isRepeat = !ledger.changedDays(chatId, comparedLast.get(chatId)).length
  comparedLast.set(chatId, now)
  if (!isRepeat)
    changeTimers.arm(chatId, COMPARE_INTERVAL_MS, () => announceChanges(context, chatId))
  // Members with the same history draw the same order.
  const seed = String(await storage.getLatestEventTimestamp(chatId))
  const delay = await turnDelay(context, chatId, { seed })
  announceSoon(
    context,
    chatId,
    { days: ledger.changedDays(chatId), since: isRepeat ? now : 0 },
    delay,
  )
}

// ── Changes of the members ──

/**
 * Announces again after a membership change if we refused someone history, since they may now be
 * entitled to it.
 */
export async function notifyMembershipChanged(context: SyncContext, chatId: string): Promise<void> {
  const { gateRefusals, lastMembershipReannounce, reannounces } = context
  if (!(await context.takesPart(chatId))) return
  if (!gateRefusals.has(chatId)) return countWork('sync.reannounce.skipped')
  const elapsed = steadyNow() - (lastMembershipReannounce.get(chatId) ?? -Infinity)
  // Members would answer an announce by sending again what is already on its way.
  const awaitsHistory = context.flow.isArriving(chatId) || context.hasUnansweredRequests(chatId)
  const delay = awaitsHistory ? FLOW_GAP_MS : REANNOUNCE_DEBOUNCE_MS - elapsed
  if (delay > 0)
    return reannounces.arm(chatId, delay, () => notifyMembershipChanged(context, chatId))
  lastMembershipReannounce.set(chatId, steadyNow())
  gateRefusals.delete(chatId)
  await broadcastAnnounce(context, chatId, firstRecentDay()).catch((error: unknown) => {
    const what = 'Re-announce after membership change failed for'
    console.warn(`[SyncCoordinator] ${what} ${chatId}`, error)
  })
}
