import { cmp, Dexie, type IndexableType } from 'dexie'
import { EVENT_TYPE_TO_STREAM } from '@/protocol/codes'
import type { StreamType } from '@/protocol/types'
import { bulkUpdateChunkCache, daysOf, lowerChunkCache } from './day-counts'
import type { ChatRow, RawEventRow } from '../schema'
import type { ChatTables } from '../db/tables'

export const chatIsLeft = (chat: ChatRow | undefined): boolean =>
  ['leaving', 'departed'].includes(chat?.participation?.state ?? '')

export const saveRawEvent = (db: ChatTables, row: RawEventRow): Promise<void> =>
  saveRawEventsTracked(db, [row])

/** Logs events and counts each of them once into its day. */
export async function saveRawEventsTracked(
  db: ChatTables,
  rows: readonly RawEventRow[],
): Promise<void> {
  const kept = keptByRetention(db, rows)
  if (!kept.length) return
  await db.transaction('rw', db.rawEvents, db.chunkCache, async () => {
    const write = await prepareLog(db, kept)
    await write()
  })
}

/** Reads what is stored of these events; the answer writes them, within the same transaction. */
export async function prepareLog(
  db: ChatTables,
  kept: readonly RawEventRow[],
): Promise<() => Promise<unknown>> {
  if (!kept.length) return async () => {}
  const [stored, days] = await Promise.all([
    db.rawEvents.bulkGet(kept.map((row) => row.id)),
    daysOf(db, kept),
  ])
  const earlier = new Map(stored.flatMap((row) => (row ? [[row.id, row]] : [])))
  const written = new Map<string, RawEventRow>()
  for (const row of kept) {
    const before = written.get(row.id) ?? earlier.get(row.id)
    if (before && before.chatId !== row.chatId) warnOfTakenId(row)
    else written.set(row.id, before?.parked ? { parked: before.parked, ...row } : row)
  }
  const moved = [...written.values()].filter((row) => !sameTime(row, earlier.get(row.id)))
  const left = moved.flatMap((row) => earlier.get(row.id) ?? [])
  const countDays = async () => {
    await lowerChunkCache(db, left)
    await bulkUpdateChunkCache(db, moved, left.length ? undefined : days)
  }
  return () => Promise.all([db.rawEvents.bulkPut([...written.values()]), countDays()])
}

const sameTime = (row: RawEventRow, before: RawEventRow | undefined): boolean =>
  row.chunkId === before?.chunkId && Number(row.wallClockTime) === Number(before.wallClockTime)

const warnOfTakenId = (row: RawEventRow): void =>
  console.warn('[Database] Event left out, its id belongs to another chat:', row.id, row.chatId)

/** Logs an event unless one with its id is there, and answers that one. */
export const addRawEvent = (db: ChatTables, row: RawEventRow): Promise<RawEventRow | undefined> =>
  db.transaction('rw', db.rawEvents, db.chunkCache, async () => {
    const [stored, days] = await Promise.all([db.rawEvents.get(row.id), daysOf(db, [row])])
    if (!stored && keptByRetention(db, [row]).length)
      await Promise.all([db.rawEvents.add(row), bulkUpdateChunkCache(db, [row], days)])
    return stored
  })

/**
 * Logs an event that is still to be applied, unless it is there already. "terminal": there is
 * nothing left to do for it.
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
 * The same for many events at once. Answers those that are still to be applied: the new ones, and
 * those that have waited in their chat's log.
 */
export async function logRawEventsIfAbsent(
  db: ChatTables,
  rows: readonly RawEventRow[],
): Promise<RawEventRow[]> {
  const offered = new Map(keptByRetention(db, rows).map((row) => [row.id, row]))
  if (!offered.size) return []
  return db.transaction('rw', db.rawEvents, db.chunkCache, async () => {
    const known = await db.rawEvents
      .where('id')
      .anyOf([...offered.keys()])
      .primaryKeys()
    const waiting: RawEventRow[] = []
    for (const stored of await db.rawEvents.bulkGet(known)) {
      const row = offered.get(stored!.id)!
      offered.delete(row.id)
      if (stored!.chatId !== row.chatId) warnOfTakenId(row)
      else if (!stored!.materialized) waiting.push(stored!)
    }
    const fresh = [...offered.values()].map((row) => ({ ...row, materialized: false }))
    await Promise.all([db.rawEvents.bulkAdd(fresh), bulkUpdateChunkCache(db, fresh)])
    return [...fresh, ...waiting]
  })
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
    await lowerChunkCache(db, deleted)
  })
}

export async function markEventsMaterialized(
  db: ChatTables,
  ids: readonly string[],
): Promise<void> {
  if (!ids.length) return
  await db.rawEvents.bulkUpdate(ids.map((key) => ({ key, changes: { materialized: true } })))
}

/** Without what is older than the chat keeps its history; membership is always kept. */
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

/** The rows that are not logged yet, each once. */
export async function freshRawEvents<Row extends RawEventRow>(
  db: ChatTables,
  rows: readonly Row[],
): Promise<Row[]> {
  const ids = rows.map((row) => row.id)
  const known = new Set(await db.rawEvents.where('id').anyOf(ids).primaryKeys())
  return rows.filter((row) => !known.has(row.id) && known.add(row.id))
}

/** The log of a chat, or one stream of it, in pages. Rows written meanwhile may be among them. */
export const eventPages = (
  db: ChatTables,
  chatId: string,
  streamType?: StreamType,
): AsyncGenerator<RawEventRow[]> =>
  streamType
    ? pagesOf(db, { index: ['chatId', 'streamType'], from: [chatId, streamType] })
    : pagesOf(db, { index: 'chatId', from: chatId })

/** The code "none" asks for rows of older versions, which name no type. */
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

/** The one stream that holds all these kinds of events. */
function commonStream(codes: readonly string[]): StreamType | undefined {
  const streams = new Set(codes.map((code) => EVENT_TYPE_TO_STREAM.get(code)))
  return streams.size === 1 ? [...streams][0] : undefined
}

/** When the newest event came that others hold too (ms), or null. */
export async function lastReceivedAt(db: ChatTables, chatId: string): Promise<number | null> {
  const pages = pagesOf(db, {
    index: ['chatId', 'wallClockTime'],
    from: [chatId, new Date(0)],
    to: [chatId, new Date()],
    newestFirst: true,
    // Most often the very first row answers.
    size: 50,
  })
  for await (const page of pages) {
    const received = page.find((row) => row.syncedAt)
    if (received) return received.wallClockTime.getTime()
  }
  return null
}

export const pendingRawEvents = (db: ChatTables, chatId: string): Promise<RawEventRow[]> =>
  db.rawEvents.where('[chatId+pending]').equals([chatId, 1]).toArray()

/** The newest unapplied events before a time in microseconds; 0 stands for no bound. */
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

/** The chats to follow at the relays. */
export const getRelayChats = async (db: ChatTables): Promise<ChatRow[]> =>
  (await db.chats.toArray()).filter((chat) => !chat.isArchived)

interface Walk {
  /** Field or fields of the index. */
  index: string | string[]
  from: IndexableType
  /** The same as `from` when left out. */
  to?: IndexableType
  newestFirst?: boolean
  size?: number
}

interface Place {
  key: IndexableType
  id: string
}

/** Each page has a transaction of its own: a long walk must not hold up writers. */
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
  { index, from, to = from, newestFirst = false, size = db.eventPageSize }: Walk,
  after: Place | undefined,
): Promise<{ rows: RawEventRow[]; last?: Place }> {
  return db.transaction('r', db.rawEvents, async ({ idbtrans }) => {
    const { core } = db.rawEvents
    const [lower, upper] = newestFirst ? [from, after?.key ?? to] : [after?.key ?? from, to]
    const cursor = await core.openCursor({
      trans: idbtrans,
      values: true,
      reverse: newestFirst,
      // 2: a range with both ends.
      query: { index: core.schema.getIndexByKeyPath(index)!, range: { type: 2, lower, upper } },
    })
    const rows: RawEventRow[] = []
    let last: Place | undefined
    await cursor?.start(() => {
      const id = cursor.primaryKey as string
      if (after) {
        const distance = cmp(cursor.key, after.key) || cmp(id, after.id)
        if (distance === 0) return cursor.continue()
        if (distance < 0 !== newestFirst) return cursor.continuePrimaryKey(after.key, after.id)
      }
      rows.push(cursor.value as RawEventRow)
      if (rows.length < size) return cursor.continue()
      last = { key: cursor.key as IndexableType, id }
      cursor.stop()
    })
    return last ? { rows, last } : { rows }
  })
}
