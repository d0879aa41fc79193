import { SYNCED_STREAM_TYPES } from '@/protocol/codes'
import type { StreamType } from '@/protocol/types'
import type { ChunkCacheRow } from '@/storage/schema'
import { getUTCDateString } from '../chunks/chunks'
import { HOURS } from '../chunks/hours'
import {
  type AnnounceDrillDown,
  type ChunkState,
  type DrillDownAsk,
  type HourDigests,
  MAX_EVENTS_PER_CRS,
} from '../wire/frames'

// Decides what to request from a peer by comparing its state with ours. Days are keyed
// "stream:day:0".

export interface StateComparison {
  needFromPeer: string[]
  /** Days that both sides have, but with different events. */
  conflicts: string[]
  haveExtra: string[]
}

export function compareStates(local: ChunkState, peer: ChunkState): StateComparison {
  const found: StateComparison = { needFromPeer: [], conflicts: [], haveExtra: [] }
  for (const stream of SYNCED_STREAM_TYPES) {
    const [own = {}, theirs = {}] = [local[stream], peer[stream]]
    for (const [day, { h, n }] of Object.entries(theirs)) {
      const held = own[day]
      if (!held) found.needFromPeer.push(`${stream}:${day}`)
      else if (held.h !== h || held.n !== n) found.conflicts.push(`${stream}:${day}`)
    }
    for (const day of Object.keys(own)) if (!theirs[day]) found.haveExtra.push(`${stream}:${day}`)
  }
  return found
}

export const countChunks = (state: ChunkState): number =>
  Object.values(state).reduce((sum, days) => sum + Object.keys(days).length, 0)

// ── Retention horizon ──

/**
 * Raises `since` to the retention cutoff. Both are epoch milliseconds; a cutoff of 0 or less means
 * no limit.
 */
export const sinceWithHorizon = (since: number, cutoff: number): number =>
  cutoff <= 0 ? since : Math.max(since, cutoff)

export const horizonDay = (cutoff: number): string => getUTCDateString(new Date(cutoff))

export const chunkDateWithinHorizon = (date: string, cutoff: number): boolean =>
  cutoff <= 0 || !date || date >= horizonDay(cutoff)

// ── Plans ──

/** The contents of one planned request. */
export interface SyncPlan {
  need: string[]
  conflicts?: string[]
  dd?: DrillDownAsk[]
  /** Requests all events after this time (epoch ms). */
  since?: number
}

export interface PlanningInput {
  localDays: readonly Pick<ChunkCacheRow, 'streamType' | 'date' | 'hours'>[]
  peerState: ChunkState
  peerDrillDown?: readonly AnnounceDrillDown[] | undefined
  comparison: StateComparison
  /** The time of our newest event. This and the two fields below are epoch milliseconds. */
  localLatest: number
  peerLatest: number
  cutoff: number
}

/** Splits the missing history into requests that each fit in one response. */
export function planSyncRequests(facts: PlanningInput): SyncPlan[] {
  const { comparison, localLatest, peerLatest, cutoff } = facts
  // Retention never erases membership events: the others are checked against them.
  const isKept = (key: string) =>
    isMembership(key) || chunkDateWithinHorizon(placeOf(key).date, cutoff)
  const needs = comparison.needFromPeer.filter(isKept)
  const conflicts = comparison.conflicts.filter(isKept)
  const { length: all } = [...comparison.needFromPeer, ...comparison.conflicts]
  const tooOld = all - needs.length - conflicts.length
  if (tooOld) console.log(`[SyncCoordinator] ${tooOld} days lie before the chat's horizon`)

  // An invite brings a newcomer the first membership events, so their day differs instead of being missing. Until
  // the rest arrives, messages of members who are still unknown cannot be shown.
  const members = conflicts.filter(isMembership)
  const others = conflicts.filter((key) => !isMembership(key))
  const plans = [
    ...planConflicts(members, facts),
    ...planNeeds(needs, facts),
    ...planConflicts(others, facts),
  ]
  if (!plans.length && localLatest > 0 && localLatest < peerLatest)
    return [{ need: [], since: localLatest }]
  return plans
}

/** Returns the earliest day of messages that the plans request, or null. */
export const earliestMissingDay = (plans: readonly SyncPlan[]): string | null =>
  plans
    .flatMap(({ need }) => need)
    .filter((key) => key.startsWith('messages:'))
    .map((key) => placeOf(key).date)
    .sort()[0] ?? null

function planNeeds(keys: readonly string[], facts: PlanningInput): SyncPlan[] {
  const plans: SyncPlan[] = []
  const batch = new Batch((need) => plans.push({ need }))
  for (const key of keys) {
    const count = countAt(key, facts)
    if (count <= MAX_EVENTS_PER_CRS) {
      batch.add(key, count)
      continue
    }
    batch.close()
    const hours = hoursAt(key, facts)
    if (hours) plans.push(...planHourRequests(placeOf(key), hours))
    else plans.push({ need: [], dd: [listingOf(key)] })
  }
  batch.close()
  return plans
}

/**
 * A differing day with at most this many events is requested whole, and one with more by its ids. That takes
 * longer, so for a day of membership events only those count that we already have.
 */
const SMALL_DAY = 10

function planConflicts(keys: readonly string[], facts: PlanningInput): SyncPlan[] {
  const plans: SyncPlan[] = []
  const whole = new Batch((conflicts) => plans.push({ need: [], conflicts }))
  const listed = new Batch((days) => plans.push({ need: [], dd: days.map(listingOf) }))
  for (const key of keys) {
    const count = countAt(key, facts)
    const hours = count > MAX_EVENTS_PER_CRS && hoursAt(key, facts)
    const repeated = isMembership(key) ? ownCountAt(key, facts) : count
    if (hours) plans.push(...planHourRequests(placeOf(key), hours, ownHoursAt(key, facts)))
    else (repeated > SMALL_DAY ? listed : whole).add(key, count)
  }
  whole.close()
  listed.close()
  return plans
}

/** Asks for the ids of all events of a day. Those that we lack are then requested by id. */
function listingOf(key: string): DrillDownAsk {
  const { stream: st, date: d } = placeOf(key)
  return { st, d, hrs: HOURS, want: 'ids' }
}

/**
 * Plans a large day's requests by hour. For an hour too large for one response, or of which we have
 * a part, requests its ids first.
 */
function planHourRequests(
  { stream: st, date: d }: KeyPlace,
  hours: HourDigests,
  own: HourDigests = {},
): SyncPlan[] {
  const plans: SyncPlan[] = []
  const batch = new Batch((hrs) => plans.push({ need: [], dd: [{ st, d, hrs }] }))
  for (const hour of differingHours(hours, own)) {
    const { n } = hours[hour]!
    if (n <= MAX_EVENTS_PER_CRS && !own[hour]?.n) {
      batch.add(hour, n)
      continue
    }
    batch.close()
    plans.push({ need: [], dd: [{ st, d, hrs: [hour], want: 'ids' }] })
  }
  batch.close()
  return plans
}

/** Returns the hours of one side that the other side lacks or has with different events. */
export const differingHours = (one: HourDigests, other: HourDigests): string[] =>
  Object.keys(one)
    .filter((hour) => one[hour]!.n !== other[hour]?.n || one[hour]!.h !== other[hour]?.h)
    .sort()

/** Groups days or hours into batches whose events fit in one response. */
class Batch {
  #items: string[] = []
  #events = 0

  constructor(private readonly done: (items: string[]) => void) {}

  add(item: string, events: number): void {
    if (this.#events + events > MAX_EVENTS_PER_CRS) this.close()
    this.#items.push(item)
    this.#events += events
  }

  close(): void {
    if (this.#items.length) this.done(this.#items)
    this.#items = []
    this.#events = 0
  }
}

interface KeyPlace {
  stream: StreamType
  date: string
  /** The day's key in a chunk state, "YYYY-MM-DD:0". */
  day: string
}

/** Parses a "stream:day:0" key. The cast is safe because keys come from `compareStates`. */
function placeOf(key: string): KeyPlace {
  const [stream, date = ''] = key.split(':')
  return { stream: stream as StreamType, date, day: key.slice(key.indexOf(':') + 1) }
}

const isMembership = (key: string): boolean => placeOf(key).stream === 'membership'

function countAt(key: string, { peerState }: PlanningInput): number {
  const { stream, day } = placeOf(key)
  return peerState[stream]?.[day]?.n ?? 0
}

function hoursAt(key: string, { peerDrillDown }: PlanningInput): HourDigests | undefined {
  const { stream, date } = placeOf(key)
  const entry = peerDrillDown?.find(({ st, d, m }) => m === 'hours' && st === stream && d === date)
  return entry?.m === 'hours' ? entry.data.hrs : undefined
}

function ownHoursAt(key: string, { localDays }: PlanningInput): HourDigests | undefined {
  const { stream, date } = placeOf(key)
  return localDays.find((day) => day.streamType === stream && day.date === date)?.hours
}

const ownCountAt = (key: string, facts: PlanningInput): number =>
  Object.values(ownHoursAt(key, facts) ?? {}).reduce((sum, { n }) => sum + n, 0)

/** Returns a filter for the days, keyed "stream:day:0", on which one side has more events. */
export const hasMoreIn =
  (one: ChunkState, other: ChunkState) =>
  (key: string): boolean =>
    countIn(one, key) > countIn(other, key)

function countIn(state: ChunkState, key: string): number {
  const split = key.indexOf(':')
  return state[key.slice(0, split) as keyof ChunkState]?.[key.slice(split + 1)]?.n ?? 0
}
