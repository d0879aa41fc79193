import { SYNCED_STREAM_TYPES } from '@/protocol/codes'
import type { StreamType } from '@/protocol/types'
import { getUTCDateString } from './chunks'
import {
  type AnnounceDrillDown,
  type ChunkState,
  type DrillDownAsk,
  type HourDigests,
  MAX_EVENTS_PER_CRS,
} from './frames'

// What to ask a member for, once it is known what both hold. Days stand as "stream:day:0".

export interface StateComparison {
  needFromPeer: string[]
  /** Days that both hold, and differently. */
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

// ── How far back a chat's history is kept ──

/** @param cutoff milliseconds; 0 or less keeps all */
export const sinceWithHorizon = (since: number, cutoff: number): number =>
  cutoff <= 0 ? since : Math.max(since, cutoff)

export const horizonDay = (cutoff: number): string => getUTCDateString(new Date(cutoff))

export const chunkDateWithinHorizon = (date: string, cutoff: number): boolean =>
  cutoff <= 0 || !date || date >= horizonDay(cutoff)

// ── Plans ──

/** One request to come. */
export interface SyncPlan {
  need: string[]
  conflicts?: string[]
  dd?: DrillDownAsk[]
  /** Milliseconds. */
  since?: number
}

export interface PlanningFacts {
  peerState: ChunkState
  peerDrillDown?: readonly AnnounceDrillDown[] | undefined
  comparison: StateComparison
  /** Milliseconds, as are the two below. */
  localLatest: number
  peerLatest: number
  cutoff: number
}

/** Cuts what is missing into requests that one answer can satisfy each. */
export function planSyncRequests(facts: PlanningFacts): SyncPlan[] {
  const { comparison, localLatest, peerLatest, cutoff } = facts
  const isKept = (key: string) => chunkDateWithinHorizon(placeOf(key).date, cutoff)
  const needs = comparison.needFromPeer.filter(isKept)
  const conflicts = comparison.conflicts.filter(isKept)
  const { length: all } = [...comparison.needFromPeer, ...comparison.conflicts]
  const tooOld = all - needs.length - conflicts.length
  if (tooOld) console.log(`[SyncCoordinator] ${tooOld} days lie before the chat's horizon`)

  const plans = [...planNeeds(needs, facts), ...planConflicts(conflicts, facts)]
  if (!plans.length && localLatest > 0 && localLatest < peerLatest)
    return [{ need: [], since: localLatest }]
  return plans
}

/** The earliest day of messages that members are asked for, or null. */
export const missingHistoryIn = (plans: readonly SyncPlan[]): string | null =>
  plans
    .flatMap(({ need }) => need)
    .filter((key) => key.startsWith('messages:'))
    .map((key) => placeOf(key).date)
    .sort()[0] ?? null

function planNeeds(keys: readonly string[], facts: PlanningFacts): SyncPlan[] {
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
    else plans.push({ need: [key] })
  }
  batch.close()
  return plans
}

function planConflicts(keys: readonly string[], facts: PlanningFacts): SyncPlan[] {
  const plans: SyncPlan[] = []
  const conflicts: string[] = []
  for (const key of keys) {
    const hours = countAt(key, facts) > MAX_EVENTS_PER_CRS && hoursAt(key, facts)
    if (hours) plans.push(...planHourRequests(placeOf(key), hours))
    else conflicts.push(key)
  }
  return conflicts.length ? [...plans, { need: [], conflicts }] : plans
}

/** An hour that is too large for one answer is listed first, and then asked for by id. */
function planHourRequests({ stream: st, date: d }: KeyPlace, hours: HourDigests): SyncPlan[] {
  const plans: SyncPlan[] = []
  const batch = new Batch((hrs) => plans.push({ need: [], dd: [{ st, d, hrs }] }))
  for (const hour of Object.keys(hours).sort()) {
    const { n } = hours[hour]!
    if (n <= MAX_EVENTS_PER_CRS) {
      batch.add(hour, n)
      continue
    }
    batch.close()
    plans.push({ need: [], dd: [{ st, d, hrs: [hour], want: 'ids' }] })
  }
  batch.close()
  return plans
}

/** Gathers what one answer can carry. */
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
  /** The day as it stands in a chunk state. */
  day: string
}

/** Keys come from a comparison, so their stream is a known one. */
function placeOf(key: string): KeyPlace {
  const [stream, date = ''] = key.split(':')
  return { stream: stream as StreamType, date, day: key.slice(key.indexOf(':') + 1) }
}

function countAt(key: string, { peerState }: PlanningFacts): number {
  const { stream, day } = placeOf(key)
  return peerState[stream]?.[day]?.n ?? 0
}

function hoursAt(key: string, { peerDrillDown }: PlanningFacts): HourDigests | undefined {
  const { stream, date } = placeOf(key)
  const entry = peerDrillDown?.find(({ st, d, m }) => m === 'hours' && st === stream && d === date)
  return entry?.m === 'hours' ? entry.data.hrs : undefined
}
