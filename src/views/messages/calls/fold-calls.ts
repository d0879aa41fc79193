import { isDeepEqual } from '@/base/is-deep-equal'
import {
  PARTICIPANT_EXPIRY_MS,
  PEER_RECOVERY_MS,
  RECONNECT_WINDOW_MS,
} from '@/calls/service/call-timing'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import type { PeriodEntry } from '@/client/contract/types'
import {
  applyEnd,
  applyEnter,
  applyExit,
  applyOffer,
  applyReject,
  CALL_ABANDONED_AFTER_MS,
  callEndedBy,
  type CallRecord,
  type CallRecordStep,
  callWasConnected,
  deviceOfSpot,
  didOfSpot,
  hasMovedOn,
  makesCallUnread,
  RING_EXPIRY_MS,
} from '@/protocol/events/calls'
import { applyClockOffset, orderKeyOf, sentAtOf } from '@/storage/messages/order'

/** Somebody joining, leaving or declining a call, or dropping out of it. */
export interface CallMove {
  did: string
  kind: 'entered' | 'left' | 'declined' | 'dropped'
  /** In milliseconds. Nobody logs when somebody dropped out. */
  at?: number
}

/** What the timeline's card shows of one call. */
export interface CallWidget {
  cid: string
  record: CallRecord
  /** How far the caller's clock was ahead of the relay's when the call began, in microseconds. */
  clockOffset?: number
  moves: readonly CallMove[]
  /**
   * Set if this call was an attempt to restore one that had been cut off: the people in that one.
   */
  redialled?: readonly string[]
  /**
   * From this time on (ms), the call counts as an ordinary one, unless the end of the other call is
   * known by then. All people in that call may have closed the app, and one of them calls again
   * later.
   */
  redialledUntil?: number
  /**
   * Set if somebody has tried to restore this call after it was cut off: who, and until when (ms) the call counts as
   * running if no further attempt follows.
   */
  restored?: { by: string; until: number }
  /** Set if the call is over, but nobody has told when it ended, or only those who could read it. */
  isEndUnknown?: true
}

export interface FoldedCalls {
  /** The rows to show, with one row for each call. */
  rows: readonly MessageRow[]
  /** The calls' cards, by row id. */
  widgets: ReadonlyMap<string, CallWidget>
  /** All rows of each call, by the id of the row that is shown. */
  foldedRows: ReadonlyMap<string, readonly MessageRow[]>
}

type CallRow = MessageRow & { call: CallRecord }

const isCallRow = (row: MessageRow): row is CallRow =>
  (row.type === 'call' || row.type === 'call_participation') && Boolean(row.call?.cid)

const isOffer = ({ type, call }: CallRow): boolean =>
  type === 'call' && call.durationSec === undefined && !call.rejectedBy?.length

const isEntry = (row: CallRow): boolean =>
  row.type === 'call_participation' && !participationOf(row).isLeave

const NOTHING: FoldedCalls = { rows: [], widgets: new Map(), foldedRows: new Map() }

/**
 * Reduces the rows of each call to one. It stands where the call ended or, until then, where it
 * began, which may be among the calls' rows that are not loaded, `beyond`. Rows and widgets that did
 * not change are taken from `before`, so that they don't re-render.
 */
export function foldCallRows(
  rows: readonly MessageRow[],
  beyond: readonly MessageRow[] = [],
  before = NOTHING,
): FoldedCalls {
  const groups = new Map<string, CallRow[]>()
  const events = [...beyond, ...rows].filter(isCallRow)
  for (const row of events.sort((a, b) => orderKeyOf(a) - orderKeyOf(b)))
    groups.set(row.call.cid, [...(groups.get(row.call.cid) ?? []), row])
  if (!groups.size) return { ...NOTHING, rows }

  const known = new Map(before.rows.filter(isCallRow).map((row) => [row.id, row]))
  const shown = new Map<string, MessageRow>()
  const widgets = new Map<string, CallWidget>()
  const foldedRows = new Map<string, readonly MessageRow[]>()
  const records = [...groups.values()].flatMap((group) => {
    const record = foldCallRecord(group)
    return record ? endWithMembership(record, group, rows) : []
  })
  // An attempt to restore a call has no card until somebody answers it.
  const isAttempt = ({ cid }: CallRecord) => groups.get(cid)!.every(({ call }) => call.isRedial)
  const candidates = records.filter((record) => !isAttempt(record))
  const timed = new Map(
    candidates.map((record) => [record.cid, withRelayTimes(record, groups.get(record.cid)!)]),
  )
  const others = [...timed.values()]
  const lastAttempt = records.findLast(isAttempt)
  const attempt = lastAttempt && withRelayTimes(lastAttempt, groups.get(lastAttempt.cid)!)
  const restoredCall = attempt && others.findLast((call) => wasCutOff(call, attempt))
  const entries = events
    .filter(isEntry)
    .map((row) => ({ ...participationOf(row), cid: row.call.cid, at: sentAtOf(row).getTime() }))
  for (const record of candidates) {
    const { cid } = record
    const group = groups.get(cid)!
    if (isGivenUp(timed.get(cid)!, others) || hasMovedOn(timed.get(cid)!, entries)) continue
    const row = record.durationSec === undefined ? group[0]! : group.at(-1)!
    const unreadKey = Math.max(0, ...group.filter(makesCallUnread).map(orderKeyOf))
    const next: MessageRow = { ...row, type: 'call', call: record, unreadKey }
    const cutOff = others.find((other) => wasCutOff(other, timed.get(cid)!))
    const redialledUntil =
      cutOff && cutOff.endedTs === undefined
        ? timed.get(cid)!.startedAt + RECONNECT_WINDOW_MS
        : undefined
    const moves = callMoves(group, record.initiator)
    const isEndUnknown =
      isAbandoned(record, group, records) || isEndUnreadable(record, group) || undefined
    const restored = attempt &&
      restoredCall?.cid === cid && {
        by: attempt.initiator,
        until: attempt.startedAt + ATTEMPT_MS,
      }
    const clockOffset = group.find(isOffer)?.clockOffset
    const widget = {
      cid,
      record,
      moves,
      ...(clockOffset && { clockOffset }),
      ...(cutOff && { redialled: cutOff.participants }),
      ...(redialledUntil && { redialledUntil }),
      ...(restored && { restored }),
      ...(isEndUnknown && { isEndUnknown }),
    }
    shown.set(row.id, reuse(known.get(row.id), next))
    widgets.set(row.id, reuse(before.widgets.get(row.id), widget))
    foldedRows.set(row.id, group)
  }
  return {
    rows: rows.flatMap((row) => (isCallRow(row) ? (shown.get(row.id) ?? []) : row)),
    widgets,
    foldedRows,
  }
}

/**
 * Ends a call whose last people have left the chat or were removed from it. Their devices hang up, but
 * nobody hears of that any more.
 */
function endWithMembership(
  record: CallRecord,
  group: readonly CallRow[],
  rows: readonly MessageRow[],
): CallRecord {
  const { durationSec, startedAt } = record
  if (durationSec !== undefined) return record
  const exits = [...peopleIn(record)].map(
    (did) => rows.findLast((row) => lostMemberOf(row) === did)?.createdAt.getTime() ?? 0,
  )
  if (!exits.length || exits.some((at) => at < startedAt)) return record
  const endedTs = Math.max(...exits)
  const talkMs = Math.max(0, endedTs - startedAt - ringTimeOf(record, group))
  return { ...record, durationSec: Math.round(talkMs / 1000), endedTs }
}

/** Returns for how long a call rang until somebody answered it, in milliseconds. */
function ringTimeOf({ initiator }: CallRecord, rows: readonly CallRow[]): number {
  const offer = rows.find(isOffer)
  const answer = rows.find(
    (row) => row.type === 'call_participation' && participationOf(row).did !== initiator,
  )
  // An answer can be dated before the offer if a clock is wrong.
  return offer && answer ? Math.max(0, Number(sentAtOf(answer)) - Number(sentAtOf(offer))) : 0
}

/** Returns the DIDs of those who have entered the call and have not said that they left. */
export const peopleIn = ({
  initiator,
  spots = [initiator],
  leftSpots = [],
}: CallRecord): Set<string> =>
  new Set(spots.filter((spot) => !leftSpots.includes(spot)).map(didOfSpot))

/**
 * Whether the call is over although its end was not logged, because fewer than two people can still
 * be in it. Somebody who has started another call is no longer in this one. The end is logged only
 * once the members stop trying to restore the call, and never if all of them close the app.
 */
function isAbandoned(
  record: CallRecord,
  rows: readonly CallRow[],
  records: readonly CallRecord[],
): boolean {
  if (record.durationSec !== undefined || !callWasConnected(record)) return false
  const people = peopleIn(record)
  const before = people.size
  for (const { initiator, startedAt } of records) {
    const hasReturned = rows.some(
      ({ call, createdAt }) =>
        call.participants.includes(initiator) && createdAt.getTime() >= startedAt,
    )
    if (!hasReturned) people.delete(initiator)
  }
  return people.size < Math.min(before, 2)
}

/**
 * Whether the call's length was encrypted for its members of that time only. An unanswered call is told
 * by the missing entries.
 */
const isEndUnreadable = (record: CallRecord, rows: readonly CallRow[]): boolean =>
  callWasConnected(record) &&
  rows.some(
    ({ call, undecrypted }) =>
      undecrypted && call.endedTs !== undefined && call.endedTs === record.endedTs,
  )

function lostMemberOf({ type, technicalData, senderAvatarId }: MessageRow): string | undefined {
  if (type === 'leave') return technicalData?.participantDid ?? senderAvatarId
  return type === 'participant_removed' ? technicalData?.participantDid : undefined
}

/** Returns the call with its times by the relay's clock. Different callers' own clocks can't be compared. */
function withRelayTimes(record: CallRecord, rows: readonly CallRow[]): CallRecord {
  const { startedAt, endedTs } = record
  const correct = (at: number, row?: CallRow) =>
    applyClockOffset(at * 1000, row?.clockOffset) / 1000
  const end = rows.find(({ call }) => call.endedTs !== undefined && call.endedTs === endedTs)
  return {
    ...record,
    startedAt: correct(startedAt, rows.find(isOffer) ?? end ?? rows[0]),
    ...(endedTs !== undefined && { endedTs: correct(endedTs, end) }),
  }
}

/**
 * Whether the caller has left for another call: one that a member had started at the same moment,
 * or one that was cut off and that others had continued. The end of this call then names a member
 * of the other one, although nobody else has entered.
 */
const isGivenUp = (record: CallRecord, records: readonly CallRecord[]): boolean =>
  record.durationSec === undefined
    ? records.some((other) => isAboutToYield(record, other))
    : record.durationSec === 0 &&
      new Set(record.spots).size < 2 &&
      callWasConnected(record) &&
      records.some(
        (other) =>
          wasCutOff(other, record) ||
          (record.participants.includes(other.initiator) && isCrossing(record, other)),
      )

/**
 * Whether the caller is about to leave for the other call, by the rule that their device follows: whoever
 * is still alone goes where people are talking, or else to the call with the smaller id.
 */
const isAboutToYield = (record: CallRecord, other: CallRecord): boolean =>
  isCrossing(record, other) &&
  other.durationSec === undefined &&
  !callWasConnected(record) &&
  (callWasConnected(other) || other.cid < record.cid)

/** The longest time between the beginnings of two attempts to restore a call: it rings, and then there is a pause. */
const ATTEMPT_MS = RING_EXPIRY_MS + PARTICIPANT_EXPIRY_MS

/** Whether two members called at the same moment. */
const isCrossing = (one: CallRecord, other: CallRecord): boolean =>
  one.initiator !== other.initiator && Math.abs(one.startedAt - other.startedAt) < RING_EXPIRY_MS

/**
 * A call's length leaves out how long it rang, and how long its members waited before they noticed that it
 * was cut off. This is the most that both can take.
 */
const UNCOUNTED_MS = RING_EXPIRY_MS + 2 * PEER_RECOVERY_MS

/**
 * Whether the second call was an attempt to restore the first, because its caller was still in that
 * one when it was cut off. The end of the first call is logged only once its members stop these
 * attempts, or much later if they had closed the app.
 */
const wasCutOff = (call: CallRecord, { initiator, startedAt }: CallRecord): boolean =>
  call.startedAt < startedAt &&
  startedAt <=
    call.startedAt + (call.durationSec ?? Infinity) * 1000 + UNCOUNTED_MS + RECONNECT_WINDOW_MS &&
  startedAt < (call.endedTs ?? call.startedAt + CALL_ABANDONED_AFTER_MS) &&
  call.participants.includes(initiator) &&
  !call.leftDeliberately?.includes(initiator) &&
  callWasConnected(call)

const reuse = <Value>(before: Value | undefined, next: Value): Value =>
  before !== undefined && isDeepEqual(before, next) ? before : next

/** Combines the rows of one call into its record. */
export function foldCallRecord(rows: readonly MessageRow[]): CallRecord | undefined {
  const calls = rows.filter(isCallRow)
  const events = calls.filter(
    ({ call }, index) => call.endedTs === undefined || !wentOn(calls.slice(index + 1)),
  )
  const record = foldEvents(events)
  if (!record?.durationSec || events.length === calls.length) return record
  return { ...record, durationSec: secondsTalked(record, calls) }
}

/** Adds up the talk of a call that went on after its end was logged. Several members can log the same talk. */
function secondsTalked({ initiator }: CallRecord, rows: readonly CallRow[]): number {
  const talks = rows.flatMap(({ call, clockOffset }) => {
    // A caller whom nobody has answered logs how long the call rang.
    const hasTalked = call.durationSec && call.participants.some((did) => did !== initiator)
    if (!hasTalked) return []
    const from = applyClockOffset(call.startedAt * 1000, clockOffset) / 1000
    return { from, to: from + call.durationSec! * 1000 }
  })
  let [total, until] = [0, -Infinity]
  for (const { from, to } of talks.toSorted((a, b) => a.from - b.from)) {
    total += Math.max(0, to - Math.max(from, until))
    until = Math.max(until, to)
  }
  return Math.round(total / 1000)
}

function foldEvents(events: readonly CallRow[]): CallRecord | undefined {
  let record: CallRecord | undefined
  for (const row of withoutBreaks(events))
    for (const apply of stepsOf(row)) {
      const step = apply(record)
      if (step.kind === 'write') record = step.record
    }
  // If the call's first rows are not loaded, take its start from its end event, and its caller too
  // if nobody answered.
  const end = events.find(({ call }) => call.endedTs !== undefined)?.call
  if (!record || !end) return record
  if (record.initiator) return withoutRinging(record, events)
  const startedAt = Math.min(record.startedAt, end.startedAt)
  const [initiator = '', ...others] = record.participants
  return { ...record, startedAt, ...(!others.length && { initiator }) }
}

/** Leaves out the exits of devices that have entered the call again. In a call's record, each exit is final. */
function withoutBreaks(events: readonly CallRow[]): CallRow[] {
  const enteredLater = new Set<string>()
  const isKept = (row: CallRow) => {
    if (row.type !== 'call_participation') return true
    const { isLeave, spots } = participationOf(row)
    if (isLeave) return spots.some((spot) => !enteredLater.has(spot))
    for (const spot of spots) enteredLater.add(spot)
    return true
  }
  return events.toReversed().filter(isKept).toReversed()
}

/**
 * A caller whom nobody has answered logs how long the call rang. If others joined nevertheless, just as the caller hung
 * up or while the caller was offline, only their own end can tell how long they talked.
 */
function withoutRinging(record: CallRecord, rows: readonly CallRow[]): CallRecord {
  const { initiator, participants } = record
  const isAlone = (people: readonly string[]) => people.every((did) => did === initiator)
  const ends = rows.filter(({ call }) => call.endedTs !== undefined).map(({ call }) => call)
  const end = ends.find(({ endedTs }) => endedTs === record.endedTs)
  if (!end || !isAlone(end.participants) || isAlone(participants)) return record
  const { durationSec = 0, endedTs: othersEndedAt = record.startedAt } =
    ends.find((other) => other.durationSec && !isAlone(other.participants)) ?? {}
  const { startedAt, endedTs } = withRelayTimes({ ...record, endedTs: othersEndedAt }, rows)
  const longestMs = Math.max(0, Number(endedTs) - startedAt - ringTimeOf(record, rows))
  return { ...record, durationSec: Math.min(durationSec, Math.round(longestMs / 1000)) }
}

/**
 * Whether a call went on after its end was logged, because others joined before they heard of that. Somebody who found
 * nobody in it any more logs an end without a length, or they alone have logged anything since.
 */
function wentOn(later: readonly CallRow[]): boolean {
  const hasTalkedAgain = later.some(({ call }) => call.durationSec)
  return (
    later.some(isEntry) &&
    hasTalkedAgain &&
    new Set(later.map((row) => row.senderAvatarId)).size > 1
  )
}

function stepsOf(row: CallRow): ((record: CallRecord | undefined) => CallRecordStep)[] {
  const { call } = row
  const { cid, chatId, initiator, media, startedAt, durationSec, participants } = call
  if (row.type === 'call_participation') {
    const { isLeave, spots } = participationOf(row)
    const apply = isLeave ? applyExit : applyEnter
    const ts = row.createdAt.getTime()
    return spots.map((spot) => (record) => {
      const event = { cid, chatId, did: didOfSpot(spot), device: deviceOfSpot(spot), ts }
      return apply(record, event)
    })
  }
  const event = { cid, chatId, ts: startedAt }
  const [did] = call.rejectedBy ?? []
  if (did) return [(record) => applyReject(record, { ...event, did })]
  if (durationSec === undefined)
    return [(record) => applyOffer(record, { ...event, initiator, media })]
  const ts = call.endedTs ?? startedAt
  return [(record) => applyEnd(record, { cid, chatId, startedAt, durationSec, participants, ts })]
}

function participationOf({ senderAvatarId, call }: CallRow) {
  const { spots, leftSpots, leftDeliberately, participants } = call
  const did = senderAvatarId || participants[0] || ''
  const isLeave = Boolean(leftSpots?.length || leftDeliberately?.includes(did))
  return { did, isLeave, spots: (isLeave ? leftSpots : undefined) ?? spots ?? [did] }
}

/**
 * Lists who joined, left or declined, oldest first, and then who dropped out. A person counts as one,
 * however many devices they use. The initiator's first entry is left out, because the call's start already
 * shows it.
 */
export function callMoves(rows: readonly MessageRow[], initiator: string): CallMove[] {
  const moves: Required<CallMove>[] = []
  const present = new Map<string, Set<string>>()
  let hasStarted = false
  for (const row of rows.filter(isCallRow)) {
    const at = sentAtOf(row).getTime()
    if (row.type === 'call') {
      const [did] = row.call.rejectedBy ?? []
      if (did) moves.push({ did, kind: 'declined', at })
      continue
    }
    const { did, isLeave, spots } = participationOf(row)
    const devices = present.get(did) ?? new Set()
    present.set(did, devices)
    const wasPresent = devices.size > 0
    // Members who joined the chat later cannot decrypt which device joined or left the call. For them, each entry
    // counts as another device.
    const isUnnamed = spots[0] === did
    if (isUnnamed && isLeave) devices.delete([...devices].at(-1) ?? '')
    else if (isUnnamed) devices.add(`${did} ${devices.size}`)
    else for (const spot of spots) devices[isLeave ? 'delete' : 'add'](spot)
    if (isLeave) {
      if (!devices.size) moves.push({ did, kind: 'left', at })
    } else if (!wasPresent && devices.size) {
      if (did === initiator && !hasStarted) hasStarted = true
      else moves.push({ did, kind: 'entered', at })
    }
  }
  return [...moves.toSorted((a, b) => a.at - b.at), ...dropOuts(rows, present)]
}

const isLoggedLate = (call: CallRecord): boolean =>
  Boolean(call.durationSec) && callEndedBy(call, call.endedTs!) < call.endedTs!

/**
 * Lists who dropped out. Those who were there to log the end do not also log that they leave. Whoever had closed the app
 * logs the end as well, but late.
 */
function dropOuts(
  rows: readonly MessageRow[],
  present: ReadonlyMap<string, ReadonlySet<string>>,
): CallMove[] {
  const allEnds = rows.filter(({ call }) => call?.endedTs !== undefined)
  if (!allEnds.length) return []
  const timely = allEnds.filter(({ call }) => !isLoggedLate(call!))
  const ends = timely.length ? timely : allEnds
  return [...present]
    .filter(([did, { size }]) => size && !ends.some((end) => end.senderAvatarId === did))
    .map(([did]) => ({ did, kind: 'dropped' }))
}

/**
 * Gives those who left the chat during the call, or were removed from it, as having left the call then. Their devices
 * hang up, but nobody hears of that any more, so they would seem to have dropped out.
 */
export function withChatExits(
  moves: readonly CallMove[],
  periods: readonly Pick<PeriodEntry, 'did' | 'to'>[],
  { startedAt, endedAt = Infinity }: { startedAt: number; endedAt?: number | undefined },
): CallMove[] {
  const placed = moves.map((move): CallMove => {
    const { did, kind } = move
    if (kind !== 'dropped') return move
    const entry = moves.findLast((other) => other.did === did && other.kind === 'entered')
    const isDuringCall = (at: number) => (entry?.at ?? startedAt) <= at && at <= endedAt
    const exit = periods.find(({ did: member, to }) => member === did && to && isDuringCall(+to))
    return exit?.to ? { did, kind: 'left', at: exit.to.getTime() } : move
  })
  const orderOf = ({ at = Number.MAX_VALUE }: CallMove) => at
  return placed.toSorted((a, b) => orderOf(a) - orderOf(b))
}
