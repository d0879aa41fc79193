import { cmp, Dexie, type IndexableType } from 'dexie'
import { inGroups } from '@/base/in-groups'
import { EVENT_TYPE_TO_STREAM } from '@/protocol/codes'
import type { StreamType } from '@/protocol/types'
import { bulkUpdateChunkCache, loadDayCounts, decrementChunkCache } from './day-counts'
import type { ChatRow, RawEventRow } from '../schema'
import type { ChatTables } from '../db/tables'
import type { UnverifiedLimit } from './unverified-events'

export const chatIsLeft = (chat: ChatRow | undefined): boolean =>
  ['leaving', 'departed'].includes(chat?.participation?.state ?? '')

export const saveRawEvent = (db: ChatTables, row: RawEventRow): Promise<void> =>
  saveRawEventsTracked(db, [row])

/** Stores events in the log and updates the per-day counts, counting each event once. */
export async function saveRawEventsTracked(
  db: ChatTables,
  rows: readonly RawEventRow[],
): Promise<void> {
  const kept = keptByRetention(db, rows)
  if (!kept.length) return
  await db.transaction('rw', db.rawEvents, db.chunkCache, async () => {
    const write = await prepareLogWrite(db, kept)
    await write()
  })
}

/**
 * Reads the stored state of these events and returns a function that writes them. Call both in one
 * transaction.
 */
export async function prepareLogWrite(
  db: ChatTables,
  kept: readonly RawEventRow[],
): Promise<() => Promise<unknown>> {
  if (!kept.length) return async () => {}
  const [stored, days] = await Promise.all([
    db.rawEvents.bulkGet(kept.map((row) => row.id)),
    loadDayCounts(db, kept),
  ])
  const earlier = new Map(stored.flatMap((row) => (row ? [[row.id, row]] : [])))
  const written = new Map<string, RawEventRow>()
  for (const row of kept) {
    const before = written.get(row.id) ?? earlier.get(row.id)
    const isReplacement = before && db.unverifiedEvents.givesWay(before, row.envelope)
    if (isReplacement)
      Dexie.currentTransaction.on('complete', () => db.unverifiedEvents.noteReplaced(row.chatId))
    if (row.materialized) db.unverifiedEvents.delete(row.id)
    if (before && !isReplacement && before.chatId !== row.chatId) warnOfTakenId(row)
    else written.set(row.id, before?.parked ? { parked: before.parked, ...row } : row)
  }
  const moved = [...written.values()].filter((row) => !sameTime(row, earlier.get(row.id)))
  const left = moved.flatMap((row) => earlier.get(row.id) ?? [])
  const countDays = async () => {
    await decrementChunkCache(db, left)
    await bulkUpdateChunkCache(db, moved, left.length ? undefined : days)
  }
  return () => Promise.all([db.rawEvents.bulkPut([...written.values()]), countDays()])
}

const sameTime = (row: RawEventRow, before: RawEventRow | undefined): boolean =>
  row.chunkId === before?.chunkId && Number(row.wallClockTime) === Number(before.wallClockTime)

const warnOfTakenId = (row: RawEventRow): void =>
  console.warn('[Database] Event left out, its id belongs to another chat:', row.id, row.chatId)

/**
 * Stores an event unless its id is already in the log, in which case it returns the existing row.
 */
export const addRawEvent = (db: ChatTables, row: RawEventRow): Promise<RawEventRow | undefined> =>
  db.transaction('rw', db.rawEvents, db.chunkCache, async () => {
    const [stored, days] = await Promise.all([db.rawEvents.get(row.id), loadDayCounts(db, [row])])
    if (stored && db.unverifiedEvents.givesWay(stored, row.envelope)) {
      await replaceRows(db, [row])
      return undefined
    }
    if (!stored && keptByRetention(db, [row]).length)
      await Promise.all([db.rawEvents.add(row), bulkUpdateChunkCache(db, [row], days)])
    return stored
  })

async function replaceRows(db: ChatTables, rows: readonly RawEventRow[]): Promise<void> {
  const write = await prepareLogWrite(db, rows)
  await write()
}

/**
 * Stores an event as unapplied unless it is already in the log. Returns "new", "pending" (stored
 * but not yet applied) or "terminal" (nothing left to do).
 */
export async function logRawEventIfAbsent(
  db: ChatTables,
  row: RawEventRow,
): Promise<'new' | 'pending' | 'terminal'> {
  const stored = await addRawEvent(db, { ...row, materialized: false })
  if (!stored) return 'new'
  if (stored.chatId === row.chatId) return stored.materialized ? 'terminal' : 'pending'
  warnOfTakenId(row)
  return 'terminal'
}

/**
 * Batch version of `logRawEventIfAbsent`. Returns the events that still need to be applied: the new
 * ones and those already pending.
 */
export const logRawEventsIfAbsent = (
  db: ChatTables,
  rows: readonly RawEventRow[],
): Promise<RawEventRow[]> =>
  keepNewEvents(db, rows, {
    findKnown: (offered) => getEventsInGroups(db, idsOf(offered)),
    keep: (fresh) => addLogRows(db, fresh),
  })

/** How the events that are offered to the log are compared with it, and stored if they are new. */
interface Intake {
  findKnown: (offered: readonly RawEventRow[]) => Promise<RawEventRow[]>
  keep: (fresh: RawEventRow[]) => Promise<unknown>
}

/**
 * Does the work of `logRawEventsIfAbsent`, with another way to find and to store events. Both run in a
 * transaction on the log and the arrivals.
 */
export async function keepNewEvents(
  db: ChatTables,
  rows: readonly RawEventRow[],
  { findKnown, keep }: Intake,
): Promise<RawEventRow[]> {
  const offered = new Map(keptByRetention(db, rows).map((row) => [row.id, row]))
  if (!offered.size) return []
  return db.transaction('rw', db.rawEvents, db.chunkCache, db.arrivals, async () => {
    const known = await findKnown([...offered.values()])
    const waiting: RawEventRow[] = []
    const replacing: RawEventRow[] = []
    for (const stored of known) {
      const row = offered.get(stored.id)!
      offered.delete(row.id)
      if (db.unverifiedEvents.givesWay(stored, row.envelope))
        replacing.push({ ...row, materialized: false })
      else if (stored.chatId !== row.chatId) warnOfTakenId(row)
      else if (!stored.materialized) waiting.push(stored)
      // Another tab may have verified and applied it.
      else db.unverifiedEvents.delete(row.id)
    }
    if (replacing.length) await replaceRows(db, replacing)
    const fresh = [...offered.values()].map((row) => ({ ...row, materialized: false }))
    if (fresh.length) await keep(fresh)
    return [...fresh, ...replacing, ...waiting]
  })
}

const GROUP_SIZE = 500

export const idsOf = (rows: readonly RawEventRow[]): string[] => rows.map(({ id }) => id)

/**
 * Returns the events with these ids. Reads them in groups, because thousands of requests made at once
 * would block the page. `anyOf` would make one round trip per id.
 */
export async function getEventsInGroups(
  db: ChatTables,
  ids: readonly string[],
): Promise<RawEventRow[]> {
  const found: RawEventRow[] = []
  for (const group of inGroups(ids, GROUP_SIZE))
    for (const row of await db.rawEvents.bulkGet(group)) if (row) found.push(row)
  return found
}

/** Adds events to the log. Rejects if one of them is there already. */
export const addLogRows = async (db: ChatTables, rows: readonly RawEventRow[]): Promise<void> =>
  (await prepareNewRows(db, rows))()

/**
 * Returns a function that adds events to the log, and rejects if one of them is there already. Call both in
 * one transaction. The days are counted in advance, because a read after the rows would wait for all of them.
 */
export async function prepareNewRows(
  db: ChatTables,
  rows: readonly RawEventRow[],
): Promise<() => Promise<void>> {
  const days = await loadDayCounts(db, rows)
  return async () => {
    await Promise.all([db.rawEvents.bulkAdd(rows), bulkUpdateChunkCache(db, rows, days)])
  }
}

export async function deleteRawEventsTracked(
  db: ChatTables,
  ids: readonly string[],
): Promise<void> {
  if (!ids.length) return
  await db.transaction('rw', db.rawEvents, db.chunkCache, async () => {
    const stored = await db.rawEvents.bulkGet([...new Set(ids)])
    const deleted = stored.filter((row) => row !== undefined)
    await db.rawEvents.bulkDelete(deleted.map((row) => row.id))
    await decrementChunkCache(db, deleted)
  })
}

/**
 * Deletes the events beyond a limit that nobody can vouch for. If one is real after all, members offer it
 * again.
 */
export async function dropUnverifiedEvents(
  db: ChatTables,
  limit: UnverifiedLimit = {},
): Promise<void> {
  const ids = db.unverifiedEvents.dispensable(limit)
  if (!ids.length) return
  await db.transaction('rw', db.rawEvents, db.chunkCache, async () => {
    const rows = await getEventsInGroups(db, ids)
    // Another tab may have verified and applied some.
    await deleteRawEventsTracked(db, idsOf(rows.filter(({ materialized }) => !materialized)))
  })
  db.unverifiedEvents.refuse(ids)
  console.warn(`[Database] ${ids.length} unverifiable events dropped`)
}

export async function markEventsMaterialized(
  db: ChatTables,
  ids: readonly string[],
): Promise<void> {
  if (!ids.length) return
  ids.forEach(db.unverifiedEvents.delete)
  await db.rawEvents.bulkUpdate(ids.map((key) => ({ key, changes: { materialized: true } })))
}

/**
 * Filters out events older than their chat's retention horizon. Membership events are always kept.
 */
export function keptByRetention<Row extends RawEventRow>(
  db: ChatTables,
  rows: readonly Row[],
): readonly Row[] {
  const { horizonMsOfChat } = db
  if (!horizonMsOfChat) return rows
  const horizons = new Map<string, number>()
  return rows.filter((row) => {
    if (row.streamType === 'membership' || !(row.wallClockTime instanceof Date)) return true
    const { chatId, streamType, id } = row
    const horizon = horizons.get(chatId) ?? horizonMsOfChat(chatId) ?? 0
    horizons.set(chatId, horizon)
    const older = horizon - row.wallClockTime.getTime()
    if (horizon <= 0 || older <= 0) return true
    console.info(
      `[Срок хранения] приём не взял старше границы: чат ${chatId}, поток ${streamType}, событие ${id}, старше на ${older} мс`,
    )
    return false
  })
}

/** Returns the rows that are not in the log yet, without duplicates. */
export async function freshRawEvents<Row extends RawEventRow>(
  db: ChatTables,
  rows: readonly Row[],
): Promise<Row[]> {
  const ids = rows.map((row) => row.id)
  const known = new Set(await db.rawEvents.where('id').anyOf(ids).primaryKeys())
  return rows.filter((row) => !known.has(row.id) && known.add(row.id))
}

/**
 * Iterates over a chat's log, or one stream of it, in pages. May include rows written during the
 * iteration.
 */
export const eventPages = (
  db: ChatTables,
  chatId: string,
  streamType?: StreamType,
): AsyncGenerator<RawEventRow[]> =>
  streamType
    ? pagesOf(db, { index: ['chatId', 'streamType'], from: [chatId, streamType] })
    : pagesOf(db, { index: 'chatId', from: chatId })

/**
 * Returns a chat's events of the given types. The code "none" matches rows from older versions that
 * have no type.
 */
export async function eventsOfTypes(
  db: ChatTables,
  chatId: string,
  codes: readonly string[],
): Promise<RawEventRow[]> {
  const wanted = new Set(codes)
  const found: RawEventRow[] = []
  for await (const page of eventPages(db, chatId, commonStream(codes)))
    found.push(...page.filter((row) => wanted.has(row.envelopeType || 'none')))
  return found
}

export async function firstEventOfType(
  db: ChatTables,
  chatId: string,
  code: string,
): Promise<RawEventRow | undefined> {
  for await (const page of eventPages(db, chatId, commonStream([code]))) {
    const first = page.find((row) => row.envelopeType === code)
    if (first) return first
  }
  return undefined
}

/** Returns the stream that holds all these event types, or undefined if there is no single one. */
function commonStream(codes: readonly string[]): StreamType | undefined {
  const streams = new Set(codes.map((code) => EVENT_TYPE_TO_STREAM.get(code)))
  return streams.size === 1 ? [...streams][0] : undefined
}

/** Returns the time (ms) of the chat's newest synced event, or null if there is none. */
export async function lastReceivedAt(db: ChatTables, chatId: string): Promise<number | null> {
  const isReceived = ({ syncedAt }: RawEventRow) => Boolean(syncedAt)
  const pages = pagesOf(db, {
    index: ['chatId', 'wallClockTime'],
    from: [chatId, new Date(0)],
    to: [chatId, new Date()],
    newestFirst: true,
    until: isReceived,
  })
  for await (const page of pages) {
    const last = page.at(-1)!
    if (isReceived(last)) return last.wallClockTime.getTime()
  }
  return null
}

export const pendingRawEvents = (db: ChatTables, chatId: string): Promise<RawEventRow[]> =>
  db.rawEvents.where('[chatId+pending]').equals([chatId, 1]).toArray()

/**
 * Returns the newest unapplied events before `before` (µs), newest first. Pass 0 for no limit on
 * the time.
 */
export async function pendingRawEventsBefore(
  db: ChatTables,
  chatId: string,
  before: number,
  count: number,
): Promise<RawEventRow[]> {
  if (count <= 0) return []
  const end = before > 0 ? before : Dexie.maxKey
  return db.rawEvents
    .where('[chatId+pending+timestamp]')
    .between([chatId, 1, Dexie.minKey], [chatId, 1, end])
    .reverse()
    .limit(count)
    .toArray()
}

export async function chatsWithPendingEvents(db: ChatTables): Promise<Set<string>> {
  const keys = await db.rawEvents.orderBy('[chatId+pending]').uniqueKeys()
  return new Set(keys.map((key) => (key as unknown as [string, 1])[0]))
}

export function getUnmaterializedEventCounts(db: ChatTables): Promise<Map<string, number>> {
  return db.transaction('r', db.rawEvents, async () => {
    const chats = [...(await chatsWithPendingEvents(db))]
    const pending = db.rawEvents.where('[chatId+pending]')
    const counts = await Promise.all(chats.map((chatId) => pending.equals([chatId, 1]).count()))
    return new Map(chats.map((chatId, at) => [chatId, counts[at]!]))
  })
}

/** Returns the chats to subscribe to on the relays: all that are not archived. */
export const getRelayChats = async (db: ChatTables): Promise<ChatRow[]> =>
  (await db.chats.toArray()).filter((chat) => !chat.isArchived)

interface Walk {
  /** Key path of the index to scan. */
  index: string | string[]
  from: IndexableType
  /** Defaults to `from`. */
  to?: IndexableType
  newestFirst?: boolean
  /** Ends the scan after the first row that matches. Only for scans that go backwards. */
  until?: (row: RawEventRow) => boolean
}

interface Place {
  key: IndexableType
  id: string
}

/** Reads each page in a separate transaction, so that a long scan does not block writers. */
async function* pagesOf(db: ChatTables, walk: Walk): AsyncGenerator<RawEventRow[]> {
  let after: Place | undefined
  do {
    const { rows, last } = await readPage(db, walk, after)
    if (rows.length) yield rows
    after = last
  } while (after)
}

function readPage(
  db: ChatTables,
  { index, from, to = from, newestFirst = false, until }: Walk,
  after: Place | undefined,
): Promise<{ rows: RawEventRow[]; last?: Place }> {
  const size = db.eventPageSize
  return db.transaction('r', db.rawEvents, async ({ idbtrans }) => {
    const { core } = db.rawEvents
    const [lower, upper] = newestFirst ? [from, after?.key ?? to] : [after?.key ?? from, to]
    // Type 2 is Dexie's `DBCoreRangeType.Range`, a range with both bounds.
    const range = { type: 2, lower, upper }
    const query = { index: core.schema.getIndexByKeyPath(index)!, range }
    const request = { trans: idbtrans, values: true, query }
    if (!after && !newestFirst) {
      // Several times faster than a cursor, but cannot go backwards or start in the middle of a key.
      const { result } = await core.query({ ...request, limit: size })
      const end = result.length === size && (result.at(-1) as RawEventRow)
      return end
        ? { rows: result, last: { key: query.index.extractKey!(end), id: end.id } }
        : { rows: result }
    }
    const cursor = await core.openCursor({ ...request, reverse: newestFirst })
    const rows: RawEventRow[] = []
    let last: Place | undefined
    await cursor?.start(() => {
      const id = cursor.primaryKey as string
      if (after) {
        const distance = cmp(cursor.key, after.key) || cmp(id, after.id)
        if (distance === 0) return cursor.continue()
        if (distance < 0 !== newestFirst) return cursor.continuePrimaryKey(after.key, after.id)
      }
      const row = cursor.value as RawEventRow
      rows.push(row)
      if (until?.(row)) return cursor.stop()
      if (rows.length < size) return cursor.continue()
      last = { key: cursor.key as IndexableType, id }
      cursor.stop()
    })
    return last ? { rows, last } : { rows }
  })
}
