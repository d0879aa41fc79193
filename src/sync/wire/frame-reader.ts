/*
 * Turns an untyped protocol event into a typed sync frame that holds checked fields.
 * `readSyncFrame` picks a reader by the event's type; that reader passes lists and records to
 * `listOf` and `recordOf`, which drop the entries that a given check or reader refuses. Required
 * fields get a default, while optional ones are left out when invalid. Events and chunks are also
 * compared with the chat id. Hashes and signatures are not verified here, so the frame keeps what
 * those checks need in `signed` and `listed`.
 */
import { isNonEmptyString } from '@/base/values'
import { STREAM_TYPES, SYNCED_STREAM_TYPES } from '@/protocol/codes'
import { isRecord, safeJsonParse } from '@/protocol/encoding'
import { readTransport } from '@/protocol/events/envelope'
import { isOverlongId } from '@/protocol/events/event-id'
import { limitTime, parseChunkId } from '@/protocol/time'
import type { ProtocolEvent, StreamType } from '@/protocol/types'
import type {
  AnnounceDrillDown,
  ChunkState,
  DayDigest,
  DrillDownAnswer,
  DrillDownAsk,
  RefusalReason,
  StreamDay,
  SyncEvent,
  SyncFrame,
  WireChunk,
} from './frames'

/**
 * Parses and validates a sync frame, dropping any malformed parts. Returns null for other event
 * types.
 */
export function readSyncFrame(event: ProtocolEvent, chatId: string): SyncFrame | null {
  // `signed` must stay the untouched event: the frame built around it has defaults filled in and
  // entries removed, so a signature could not be verified against it.
  const head = { S: event.S, D: stringOrEmpty(event.D), signed: event }
  if (event.T === 'CSA') return { ...head, ...readAnnounce(event) }
  if (event.T === 'CRQ') return { ...head, ...readRequest(event) }
  if (event.T === 'CRS') return { ...head, ...readResponse(event, chatId) }
  return null
}

/**
 * Spreading `false` adds nothing, so an invalid optional field leaves no key at all, whereas an
 * empty list stays an empty list. Callers can therefore tell "not sent" from "sent, but empty".
 */
const readAnnounce = ({ cst, lt, all, dd, sst }: ProtocolEvent) => ({
  T: 'CSA' as const,
  cst: readChunkState(cst),
  lt: isCount(lt) ? lt : 0,
  pv: 1 as const,
  ...(all === true && { all: true as const }),
  ...(Array.isArray(dd) && { dd: listOf(dd, readAnnouncedDay) }),
  ...(isRecord(sst) && { sst: recordOf(sst, (digest) => digest, isString) }),
})

/**
 * `since` and the other counts are tested with `isCount` rather than for truthiness, so a 0 is
 * kept.
 */
const readRequest = ({ rid, need, conf, dd, since, sneed, sids, mt }: ProtocolEvent) => ({
  T: 'CRQ' as const,
  rid: stringOrEmpty(rid),
  need: stringsIn(need),
  ...(Array.isArray(conf) && { conf: stringsIn(conf) }),
  ...(Array.isArray(dd) && { dd: listOf(dd, readAsk) }),
  ...(isCount(since) && { since }),
  ...(Array.isArray(sneed) && { sneed: stringsIn(sneed) }),
  ...(Array.isArray(sids) && { sids: stringsIn(sids) }),
  ...(isNonEmptyString(mt) && { mt }),
})

function readResponse(event: ProtocolEvent, chatId: string) {
  const { rid, rt, chunks, events, dd, more, why, wait_ms, spl, srec } = event
  // Looking the value up gives it the type `RefusalReason`. Any other reason, such as `REOPENED`,
  // is missing from `why` and can be read only from `signed`.
  const reason = REASONS.find((known) => known === why)
  const ofChat = (value: unknown) => {
    const envelope = readTransport(value)
    return envelope?.c === chatId ? envelope : undefined
  }
  return {
    T: 'CRS' as const,
    chunks: listOf(chunks, (chunk) => readChunk(chunk, chatId)),
    ...(isNonEmptyString(rid) && { rid }),
    ...(isNonEmptyString(rt) && { rt }),
    ...(Array.isArray(events) && { events: readEvents(events, chatId) }),
    ...(Array.isArray(dd) && { dd: listOf(dd, (answer) => readAnswer(answer, chatId)) }),
    ...(more === true && { more: true as const }),
    ...(reason && { why: reason }),
    ...(isCount(wait_ms) && { wait_ms }),
    ...(isRecord(spl) && { spl: recordOf(spl, readBuckets, isRecord) }),
    ...(Array.isArray(srec) && { srec: listOf(srec, ofChat) }),
  }
}

const REASONS: readonly RefusalReason[] = ['cool', 'nothing']

const readBuckets = (buckets: Record<string, unknown>) =>
  recordOf(buckets, stringsIn, Array.isArray)

// ── Days and hours ──

const DAY = /^\d{4}-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])$/
/**
 * Neither this pattern nor the ones beside it has the `g` flag, with which `test` would remember a
 * position between calls and could refuse a valid name.
 */
const DAY_KEY = /^\d{4}-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01]):\d+$/
const HOUR = /^([01]\d|2[0-3])$/

function readChunkState(value: unknown): ChunkState {
  const state: ChunkState = {}
  if (!isRecord(value)) return state
  // Walks the known streams, not the sender's keys, so an unknown stream cannot get into the
  // state. A stream whose days are all invalid still gets an empty record.
  for (const stream of SYNCED_STREAM_TYPES) {
    const days = value[stream]
    if (isRecord(days)) state[stream] = recordOf(newestDays(days), digestOf, isDigest, DAY_KEY)
  }
  return state
}

/** The most days of one stream that an announce may name, which is enough for 13 years. */
const MAX_DAYS = 5000

/**
 * Zero-padded dates sort by time when sorted as text, so the last `MAX_DAYS` names are the newest:
 * of 5001 valid days, the oldest one goes. This runs before `recordOf`, which then has at most
 * 5000 entries to check.
 */
function newestDays(days: Record<string, unknown>): Record<string, unknown> {
  const names = Object.keys(days)
  if (names.length <= MAX_DAYS) return days
  return Object.fromEntries(
    names
      .sort()
      .slice(-MAX_DAYS)
      .map((name) => [name, days[name]]),
  )
}

const isDigest = (value: unknown): value is DayDigest =>
  isRecord(value) && isString(value.h) && isCount(value.n)

/**
 * Copies the two checked fields, so that anything else the sender put into the digest is left
 * behind.
 */
const digestOf = ({ h, n }: DayDigest): DayDigest => ({ h, n })

const readStreamDay = ({ st, d }: Record<string, unknown>): StreamDay | undefined =>
  isStream(st) && isString(d) && DAY.test(d) ? { st, d } : undefined

function readAnnouncedDay(value: unknown): AnnounceDrillDown | undefined {
  const day = isRecord(value) && readStreamDay(value)
  if (!day) return undefined
  const { m, n, t, data } = value
  if (!isRecord(data) || !isCount(n)) return undefined
  // A missing time becomes 0, but a missing count has already dropped the entry above.
  const about = { ...day, n, t: isCount(t) ? t : 0 }
  if (m === 'ids') return { ...about, m, data: { ids: stringsIn(data.ids) } }
  if (m === 'hours' && isRecord(data.hrs))
    return { ...about, m, data: { hrs: recordOf(data.hrs, digestOf, isDigest, HOUR) } }
  // Also reached by the mode `hours` when its `hrs` is no record.
  console.log(`[SyncCoordinator] Skipping drill-down mode ${String(m)}`)
  return undefined
}

function readAsk(value: unknown): DrillDownAsk | undefined {
  const day = isRecord(value) && readStreamDay(value)
  if (!day) return undefined
  const { hrs, ids, after, want } = value
  // Invalid hours are filtered out singly: ["09", "99"] becomes ["09"], and ["99"] becomes an
  // empty list, not a missing one.
  return {
    ...day,
    ...(Array.isArray(hrs) && { hrs: stringsIn(hrs).filter((hour) => HOUR.test(hour)) }),
    ...(Array.isArray(ids) && { ids: stringsIn(ids) }),
    ...(isCount(after) && { after }),
    ...(want === 'ids' && { want }),
  }
}

function readAnswer(value: unknown, chatId: string): DrillDownAnswer | undefined {
  const day = isRecord(value) && readStreamDay(value)
  if (!day) return undefined
  const { events, ids } = value
  // Events in an answer may omit their stream; they then take the stream of the day that they are
  // listed under.
  return {
    ...day,
    events: readEvents(events, chatId, day.st),
    ...(Array.isArray(ids) && { ids: stringsIn(ids) }),
  }
}

// ── Events ──

function readChunk(value: unknown, chatId: string): WireChunk | undefined {
  if (!isRecord(value)) return undefined
  const { id, streamType, date, seq, events, merkleRoot, hash, previousChunkHash } = value
  const place = isString(id) ? parseChunkId(id) : null
  // The id and the separate fields must name the same place. `flawIn` relies on this comparison
  // and does not repeat it. An id that cannot be parsed gives no place and fails here too.
  const isHere =
    place?.chatId === chatId &&
    place.streamType === streamType &&
    place.date === date &&
    place.seq === seq
  // Anything but a list counts as empty. Such a chunk can pass here, and `flawIn` then reports
  // that it has no events.
  const listed = Array.isArray(events) ? events : []
  // One entry without a text id or envelope costs the whole chunk, because the hashes cover these
  // two fields of all entries and could not be computed again.
  if (!isHere || !listed.every(isListed) || !isString(merkleRoot) || !isString(hash)) {
    console.warn(`[SyncCoordinator] Chunk left out, it is none of ${chatId}: ${String(id)}`)
    return undefined
  }
  return {
    id: id as string,
    streamType: place.streamType,
    date: place.date,
    seq: place.seq,
    merkleRoot,
    hash,
    previousChunkHash: isString(previousChunkHash) ? previousChunkHash : null,
    events: readEvents(listed, chatId, place.streamType),
    listed,
  }
}

const isListed = (value: unknown): value is Pick<SyncEvent, 'id' | 'env'> =>
  isRecord(value) && isString(value.id) && isString(value.env)

/**
 * Parses a list of events, dropping any that are malformed or whose envelope has a different id or
 * chat.
 */
const readEvents = (values: unknown, chatId: string, stream?: StreamType): SyncEvent[] =>
  listOf(values, (value) => {
    // `envelopeIn` runs only if the event's own fields are valid. Either failure ends in the same
    // warning and drops this one event.
    const event = readSyncEvent(value, stream)
    const envelope = event && envelopeIn(event, chatId)
    // Prefer the envelope's timestamp, which all other members use. The sender could lie about
    // `ts`.
    if (envelope)
      return typeof envelope.ts === 'number' ? { ...event, ts: limitTime(envelope.ts) } : event
    const id = isRecord(value) ? String(value.id) : 'no id'
    console.warn(`[SyncCoordinator] Event left out, it is none of ${chatId}: ${id}`)
    return undefined
  })

function readSyncEvent(value: unknown, stream?: StreamType): SyncEvent | undefined {
  if (!isRecord(value)) return undefined
  // The default applies only when `st` is undefined. A wrong value, even null, is refused by
  // `isStream` below.
  const { id, ts, env, st = stream, et } = value
  if (!isNonEmptyString(id) || isOverlongId(id) || !isTime(ts) || !isString(env) || !isStream(st))
    return undefined
  return { id, ts, env, st, et: stringOrEmpty(et) }
}

/**
 * Parses an event's envelope. Returns undefined unless its id and chat match, as they always do
 * from an honest peer.
 */
function envelopeIn({ id, env }: SyncEvent, chatId: string): Record<string, unknown> | undefined {
  // An exception while parsing counts as a mismatch, so a broken text costs one event and not the
  // whole frame.
  try {
    const envelope = safeJsonParse(env)
    return isRecord(envelope) && envelope.id === id && envelope.c === chatId ? envelope : undefined
  } catch {
    return undefined
  }
}

// ── Values ──

const isString = (value: unknown): value is string => typeof value === 'string'
const stringOrEmpty = (value: unknown): string => (isString(value) ? value : '')
/**
 * Refuses NaN, infinities and negative numbers, but accepts 0 and fractions; `isTime` adds the
 * demand for an integer.
 */
const isCount = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0
/** Timestamps must be safe integers, or members could disagree about which day they fall on. */
const isTime = (value: unknown): value is number => isCount(value) && Number.isSafeInteger(value)
const isStream = (value: unknown): value is StreamType =>
  STREAM_TYPES.some((stream) => stream === value)

const stringsIn = (value: unknown): string[] => (Array.isArray(value) ? value.filter(isString) : [])

/**
 * `flatMap` removes the empty list that stands for a refused item. It would also flatten a list
 * returned by `read`, so readers must return single items.
 */
const listOf = <Item>(value: unknown, read: (item: unknown) => Item | undefined): Item[] =>
  Array.isArray(value) ? value.flatMap((item) => read(item) ?? []) : []

/**
 * Maps the fields of a record that pass validation. A field named `__proto__` cannot affect the
 * result's prototype.
 */
function recordOf<Value, Member>(
  record: Record<string, unknown>,
  read: (value: Value) => Member,
  fits: (value: unknown) => value is Value,
  names?: RegExp,
): Record<string, Member> {
  // The name and value pair sits in an outer list, because `flatMap` takes one level away. Without
  // `names`, all names are accepted.
  const members = Object.entries(record).flatMap(([name, value]) =>
    fits(value) && (names?.test(name) ?? true) ? [[name, read(value)] as const] : [],
  )
  // `Object.fromEntries` defines own properties instead of assigning them, which is why
  // `__proto__` ends up as an ordinary field.
  return Object.fromEntries(members)
}
