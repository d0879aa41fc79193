import type { CallFacts } from '../types'

/** All that is known of one call, folded from its events. */
export type CallRecord = CallFacts

export type CallState = 'ongoing' | 'finished' | 'declined' | 'missed'

/** A call whose end never came counts as ongoing for one day. */
export const CALL_ABANDONED_AFTER_MS = 86_400_000

/** One device of one member in a call. */
export const spotOf = (did: string, device?: string): string => (device ? `${did}#${device}` : did)

export const didOfSpot = (spot: string): string => spot.split('#', 1)[0]!

/** What one more event does to the record of its call. */
export type CallRecordStep = { kind: 'skip' } | { kind: 'write'; record: CallRecord }

interface CallEvent {
  cid: string
  chatId: string
  /** Milliseconds. */
  ts: number
}

interface SpotEvent extends CallEvent {
  did: string
  device?: string | undefined
}

const SKIP: CallRecordStep = { kind: 'skip' }
const write = (record: CallRecord): CallRecordStep => ({ kind: 'write', record })

/** A call of which nothing but this event is known yet. */
const begun = ({ cid, chatId, ts }: CallEvent): CallRecord => ({
  cid,
  chatId,
  initiator: '',
  startedAt: ts,
  media: 'audio',
  participants: [],
})

const together = (list: readonly string[], more: readonly string[]): string[] => [
  ...new Set([...list, ...more]),
]

// The events of a call come in any order, and more than once.

export function applyOffer(
  record: CallRecord | undefined,
  offer: CallEvent & Pick<CallRecord, 'initiator' | 'media'>,
): CallRecordStep {
  if (record?.initiator) return SKIP
  const { initiator, media, ts: startedAt } = offer
  return write({ ...(record ?? begun(offer)), initiator, media, startedAt })
}

export function applyEnter(record: CallRecord | undefined, event: SpotEvent): CallRecordStep {
  const { spots = [], leftSpots = [] } = record ?? {}
  const spot = spotOf(event.did, event.device)
  return spots.includes(spot) ? SKIP : writeSpots(record, event, [...spots, spot], leftSpots)
}

/** Also counts a device as having been in the call whose entry is not here yet. */
export function applyExit(record: CallRecord | undefined, event: SpotEvent): CallRecordStep {
  const { spots = [], leftSpots = [] } = record ?? {}
  const spot = spotOf(event.did, event.device)
  return leftSpots.includes(spot)
    ? SKIP
    : writeSpots(record, event, together(spots, [spot]), [...leftSpots, spot])
}

function writeSpots(
  record: CallRecord | undefined,
  event: SpotEvent,
  spots: string[],
  leftSpots: string[],
): CallRecordStep {
  const { leftDeliberately: _, ...call } = record ?? begun(event)
  const leftDeliberately = leftDeliberatelyOf(spots, leftSpots)
  return write({
    ...call,
    participants: together(call.participants, [event.did]),
    spots,
    ...(leftSpots.length > 0 && { leftSpots }),
    ...(leftDeliberately.length > 0 && { leftDeliberately }),
  })
}

/** Members who left with all their devices. */
function leftDeliberatelyOf(spots: readonly string[], leftSpots: readonly string[]): string[] {
  const present = new Set(spots.filter((spot) => !leftSpots.includes(spot)).map(didOfSpot))
  return together(spots.map(didOfSpot), []).filter((did) => !present.has(did))
}

export function applyReject(
  record: CallRecord | undefined,
  event: CallEvent & { did: string },
): CallRecordStep {
  const { rejectedBy = [] } = record ?? {}
  if (rejectedBy.includes(event.did)) return SKIP
  return write({ ...(record ?? begun(event)), rejectedBy: [...rejectedBy, event.did] })
}

/** The earliest end holds. Whoever a later one names took part all the same. */
export function applyEnd(
  record: CallRecord | undefined,
  end: CallEvent & { startedAt: number; durationSec: number; participants: readonly string[] },
): CallRecordStep {
  const { startedAt, durationSec, ts: endedTs } = end
  const call = record ?? begun({ ...end, ts: startedAt })
  const participants = together(call.participants, end.participants)
  if (call.endedTs !== undefined && call.endedTs <= endedTs)
    return participants.length > call.participants.length ? write({ ...call, participants }) : SKIP
  const known = call.startedAt || startedAt
  return write({ ...call, startedAt: known, durationSec, participants, endedTs })
}

export function callState(call: CallRecord, now: number): CallState {
  const ended = call.durationSec !== undefined
  if (ended && callWasConnected(call)) return 'finished'
  if (!ended && now - call.startedAt <= CALL_ABANDONED_AFTER_MS) return 'ongoing'
  return call.rejectedBy?.length ? 'declined' : 'missed'
}

export function callWasConnected({ initiator, participants, spots }: CallRecord): boolean {
  if (new Set(spots).size > 1) return true
  return initiator ? participants.some((did) => did !== initiator) : new Set(participants).size > 1
}
