import { isNonEmptyString } from '@/base/values'
import type { CallFacts, MessageView, ProtocolEvent } from '../types'
import { type MeshSignal, readMeshSignal } from './mesh-signal'

/** The accumulated state of one call, built from its events. */
export type CallRecord = CallFacts

export type CallState = 'ongoing' | 'finished' | 'declined' | 'missed'

/** A call without an end event counts as ongoing for this long. */
export const CALL_ABANDONED_AFTER_MS = 86_400_000
/** How long a call rings. */
export const RING_EXPIRY_MS = 45_000

/** Returns the id of a "spot": one member's device in a call. */
export const spotOf = (did: string, device?: string): string => (device ? `${did}#${device}` : did)

export const didOfSpot = (spot: string): string => spot.split('#', 1)[0]!

export const deviceOfSpot = (spot: string): string | undefined =>
  spot.slice(didOfSpot(spot).length + 1) || undefined

/** The result of applying an event to a call record: no change, or a new record to write. */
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

/** Creates the initial record for a call from the first event seen. */
const newCallRecord = ({ cid, chatId, ts }: CallEvent): CallRecord => ({
  cid,
  chatId,
  initiator: '',
  startedAt: ts,
  media: 'audio',
  participants: [],
})

/**
 * How many people are listed for one call, ten times as many as can talk. One event can name
 * thousands, and the lists of all events are joined anew whenever the timeline changes.
 */
export const MAX_PARTICIPANTS = 100

const union = (list: readonly string[], more: readonly string[]): string[] => [
  ...new Set([...list, ...more]),
]

// Call events can arrive in any order and more than once; the functions below tolerate both.

export function applyOffer(
  record: CallRecord | undefined,
  offer: CallEvent & Pick<CallRecord, 'initiator' | 'media'>,
): CallRecordStep {
  if (record?.initiator) return SKIP
  const { initiator, media, ts: startedAt } = offer
  return write({ ...(record ?? newCallRecord(offer)), initiator, media, startedAt })
}

export function applyEnter(record: CallRecord | undefined, event: SpotEvent): CallRecordStep {
  const { spots = [], leftSpots = [] } = record ?? {}
  const spot = spotOf(event.did, event.device)
  return spots.includes(spot) ? SKIP : writeSpots(record, event, [...spots, spot], leftSpots)
}

/**
 * Records that a device left. It also counts as having entered, in case that event has not arrived
 * yet.
 */
export function applyExit(record: CallRecord | undefined, event: SpotEvent): CallRecordStep {
  const { spots = [], leftSpots = [] } = record ?? {}
  const spot = spotOf(event.did, event.device)
  return leftSpots.includes(spot)
    ? SKIP
    : writeSpots(record, event, union(spots, [spot]), [...leftSpots, spot])
}

function writeSpots(
  record: CallRecord | undefined,
  event: SpotEvent,
  spots: string[],
  leftSpots: string[],
): CallRecordStep {
  const { leftDeliberately: _, ...call } = record ?? newCallRecord(event)
  const leftDeliberately = leftDeliberatelyOf(spots, leftSpots)
  return write({
    ...call,
    participants: union(call.participants, [event.did]),
    spots,
    ...(leftSpots.length > 0 && { leftSpots }),
    ...(leftDeliberately.length > 0 && { leftDeliberately }),
  })
}

/** Returns the members whose devices have all left the call. */
function leftDeliberatelyOf(spots: readonly string[], leftSpots: readonly string[]): string[] {
  const present = new Set(spots.filter((spot) => !leftSpots.includes(spot)).map(didOfSpot))
  return union(spots.map(didOfSpot), []).filter((did) => !present.has(did))
}

export function applyReject(
  record: CallRecord | undefined,
  event: CallEvent & { did: string },
): CallRecordStep {
  const { rejectedBy = [] } = record ?? {}
  if (rejectedBy.includes(event.did)) return SKIP
  return write({ ...(record ?? newCallRecord(event)), rejectedBy: [...rejectedBy, event.did] })
}

/**
 * Applies an end event. The earliest one with a length sets the duration; the others only add participants. An end
 * without a length can come from somebody who joined as the others hung up, and found nobody.
 */
export function applyEnd(
  record: CallRecord | undefined,
  end: CallEvent & { startedAt: number; durationSec: number; participants: readonly string[] },
): CallRecordStep {
  const { startedAt, durationSec, ts: endedTs } = end
  const call = record ?? newCallRecord({ ...end, ts: startedAt })
  const named = end.participants.slice(0, MAX_PARTICIPANTS)
  const participants = union(call.participants, named).slice(0, MAX_PARTICIPANTS)
  const knownEnd = { durationSec: call.durationSec, at: call.endedTs ?? Infinity }
  if (!isBetterEnd({ durationSec, at: endedTs }, knownEnd))
    return participants.length > call.participants.length ? write({ ...call, participants }) : SKIP
  const known = call.startedAt || startedAt
  return write({ ...call, startedAt: known, durationSec, participants, endedTs })
}

interface LoggedEnd {
  durationSec?: number | undefined
  /** When it was logged, on any scale that both share. */
  at: number
}

/**
 * Whether one event tells the end of a call better than another. Somebody who answers just as the others hang up logs a
 * later end without a length.
 */
export function isBetterEnd(end: LoggedEnd, other: LoggedEnd): boolean {
  const hasLength = ({ durationSec = 0 }: LoggedEnd) => durationSec > 0
  return hasLength(end) === hasLength(other) ? end.at < other.at : hasLength(end)
}

/** How long a slow device may take to log the end of a call. */
const LOGGING_MS = 5000

/**
 * Returns when a call ended, at the latest, given the time (ms) at which a member logs that. They may do so
 * much later: they wait for somebody who has dropped out, or had closed the app.
 */
export function callEndedBy(
  { startedAt, durationSec = 0 }: Pick<CallRecord, 'startedAt' | 'durationSec'>,
  loggedAt: number,
): number {
  // Lengths are rounded. A call that connected nobody has none, however long it rang.
  const longest = durationSec ? (durationSec + 1) * 1000 : 2 * RING_EXPIRY_MS
  const endedBy = startedAt + longest
  return loggedAt - endedBy > LOGGING_MS ? endedBy : loggedAt
}

/**
 * Whether an event makes its call unread: its beginning, a refusal, or its end. The end of a call that has long been over,
 * such as one whose caller had closed the app, does not, since readers who have seen the call would find it unread again.
 */
export function makesCallUnread({ type, call, ts }: Pick<MessageView, 'type' | 'call' | 'ts'>) {
  // Both times are by the sender's clock.
  const isLateEnd = call?.endedTs !== undefined && callEndedBy(call, ts / 1000) < ts / 1000
  return type === 'call' && !isLateEnd
}

/** Somebody entering a call. */
export interface CallEntry {
  cid: string
  did: string
  /** On the same scale as the times of the call with which it is compared. */
  at: number
}

/**
 * Whether people have left a call for another one of the chat before anybody had talked in it, such as one that a member
 * had started at the same moment. Only the other one is then shown, and counts as unread.
 */
export function hasMovedOn(
  { cid, participants, startedAt, durationSec, endedTs = 0 }: CallRecord,
  entries: readonly CallEntry[],
): boolean {
  // An unanswered call stays a missed one, whatever the caller did before its end was logged.
  if (durationSec !== 0 || participants.length < 2) return false
  const own = entries.filter((entry) => entry.cid === cid)
  // Others may have entered before they heard of the end, and talk in it.
  if (own.some(({ at }) => at > endedTs)) return false
  return entries.some(({ cid: other, did, at }) => {
    if (other === cid || at > endedTs || !participants.includes(did)) return false
    // They may also have come from the other call.
    const before = own.filter((entry) => entry.did === did)
    return before.length ? before.some((entry) => entry.at <= at) : startedAt <= at
  })
}

export function callState(call: CallRecord, now: number): CallState {
  const ended = call.durationSec !== undefined
  if (ended && callWasConnected(call)) return 'finished'
  if (!ended && now - call.startedAt <= CALL_ABANDONED_AFTER_MS) return 'ongoing'
  return unansweredState(call)
}

/**
 * Returns the state of a call for somebody who was not in it. They have also missed it if somebody answered just as the
 * caller hung up, so that nobody talked.
 */
export function callStateForOthers(call: CallRecord, now: number): CallState {
  const state = callState(call, now)
  return state === 'finished' && call.durationSec === 0 ? unansweredState(call) : state
}

const unansweredState = ({ rejectedBy }: CallRecord): CallState =>
  rejectedBy?.length ? 'declined' : 'missed'

/**
 * Whether a decline concerns the user, because they have declined the call themselves, or are its caller and everybody
 * else has declined it. Others who did not answer have missed the call.
 */
export const isDeclineFor = (
  isUser: (did: string) => boolean,
  {
    callers,
    members,
    rejectedBy = [],
  }: {
    callers: readonly string[]
    /** Who was in the group. Empty for other chats, in which one decline is enough. */
    members: readonly string[]
    rejectedBy?: readonly string[] | undefined
  },
): boolean =>
  rejectedBy.some(isUser) ||
  (rejectedBy.length > 0 &&
    callers.some(isUser) &&
    members.every((did) => isUser(did) || rejectedBy.includes(did)))

export function callWasConnected(call: CallRecord): boolean {
  const { initiator, participants, spots, durationSec } = call
  if (initiator ? participants.some((did) => did !== initiator) : new Set(participants).size > 1)
    return true
  // One person's devices talk to each other only in a chat of their own. Elsewhere they have waited for others, and
  // the call has no length.
  return new Set(spots).size > 1 && durationSec !== 0
}

// ── Reading call events from other members ──

interface CallEventBase {
  from: string
  device: string | undefined
  cid: string
}

interface AddressedCallEvent extends CallEventBase {
  /** The DIDs of those whom a call is meant to bring back after it was cut off. Undefined for any other call. */
  addressees: readonly string[] | undefined
}

/** A validated call event. Times are in milliseconds. */
export type IncomingCallEvent =
  | (AddressedCallEvent & { kind: 'offer'; media: CallRecord['media'] })
  | (CallEventBase & { kind: 'enter' })
  | (CallEventBase & { kind: 'leave' })
  | (CallEventBase & { kind: 'exit' })
  | (AddressedCallEvent & { kind: 'end'; hasLength: boolean })
  | (AddressedCallEvent & {
      kind: 'heartbeat'
      startedAt: number | undefined
      /** How long people have talked in the call. Older clients do not tell. */
      secondsTalked: number | undefined
      muted: boolean
      listenOnly: boolean
      /** Greater than 0 if the sender has moved the call to this device. See `CallSession.turn`. */
      turn: number
    })
  | (CallEventBase & { kind: 'decline'; reason: string })
  /** Addressed to one device of one member. */
  | (CallEventBase & {
      kind: 'signal'
      to: string
      toDevice: string | undefined
      signal: MeshSignal
    })
  | { kind: 'query'; from: string; device: string | undefined }

const CALL_ID = /^[\da-f]{32}$/
export const isCallId = (value: unknown): value is string =>
  typeof value === 'string' && CALL_ID.test(value)

/** Returns undefined if the event is not a call event, or a field is malformed. */
export function readCallEvent(event: ProtocolEvent): IncomingCallEvent | undefined {
  const { T: type, S: from, D, cid } = event
  const device = isNonEmptyString(D) ? D : undefined
  if (type === 'CQ') return { kind: 'query', from, device }
  if (!isCallId(cid)) return undefined
  const base = { from, device, cid }
  const addressees = Array.isArray(event.pd) ? event.pd.filter(isNonEmptyString) : undefined
  switch (type) {
    case 'CO':
      return { ...base, addressees, kind: 'offer', media: event.md === 'video' ? 'video' : 'audio' }
    case 'CN':
      return { ...base, kind: 'enter' }
    case 'CL':
      return { ...base, kind: 'leave' }
    case 'CX':
      return { ...base, kind: 'exit' }
    case 'CE':
      return { ...base, addressees, kind: 'end', hasLength: Number(event.dur) > 0 }
    case 'CD':
      return {
        ...base,
        kind: 'decline',
        reason: isNonEmptyString(event.dr) ? event.dr : 'declined',
      }
    case 'CJ': {
      const startedAt = Number.isFinite(event.st) ? Number(event.st) : undefined
      const secondsTalked = Number.isFinite(event.dur) ? Math.max(0, Number(event.dur)) : undefined
      const [muted, listenOnly] = [event.mute === true, event.recv === true]
      const turn = Number.isSafeInteger(event.turn) ? Number(event.turn) : 0
      const facts = { startedAt, secondsTalked, muted, listenOnly, turn }
      return { ...base, addressees, kind: 'heartbeat', ...facts }
    }
    case 'CS': {
      const signal = readMeshSignal(event.sd)
      if (!signal || !isNonEmptyString(event.pd)) return undefined
      const toDevice = isNonEmptyString(event.pv) ? event.pv : undefined
      return { ...base, kind: 'signal', to: event.pd, toDevice, signal }
    }
  }
}
