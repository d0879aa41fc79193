/*
 * Runs the event log's functions against a Dexie database and checks what ends up in the stored
 * rows, the day counts and the tracker of unverified events. Each test gets its own database
 * through the shared `db` variable, fills it with rows from `event`, and compares short forms made
 * by `ids` or `counts`. Tests shrink the page size, set a retention horizon or spy on the console
 * where a result depends on them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { computeChunkId } from '@/protocol/time'
import {
  chatsWithPendingEvents,
  deleteRawEventsTracked,
  dropUnverifiedEvents,
  eventPages,
  eventsOfTypes,
  firstEventOfType,
  getUnmaterializedEventCounts,
  lastReceivedAt,
  logRawEventIfAbsent,
  markEventsMaterialized,
  pendingRawEvents,
  pendingRawEventsBefore,
  saveRawEvent,
  saveRawEventsTracked,
} from './events'
import type { RawEventRow } from '../schema'
import { ChatTables } from '../db/tables'

const CHAT = 'dev:general:1'
let db: ChatTables

beforeEach(() => {
  // The random name keeps rows of one test from being counted in another.
  db = new ChatTables(`events-${Math.random()}`)
})
afterEach(async () => {
  vi.restoreAllMocks()
  await db.delete()
})

/**
 * Builds a consistent row: `at` is in milliseconds or ISO form, `timestamp` is the same moment in
 * µs, and the chunk id follows from chat, stream and time. Fields in `rest` are spread last and
 * win, but overriding `wallClockTime` there would not recompute the other two. Rows count as
 * applied unless a test says otherwise.
 */
function event(id: string, at: string | number, rest: Partial<RawEventRow> = {}): RawEventRow {
  const wallClockTime = new Date(at)
  const { chatId = CHAT, streamType = 'messages' } = rest
  return {
    id,
    chatId,
    streamType,
    envelopeType: 'M',
    timestamp: wallClockTime.getTime() * 1000,
    wallClockTime,
    envelope: '{}',
    chunkId: computeChunkId(chatId, streamType, wallClockTime),
    materialized: true,
    ...rest,
  }
}

const ids = (rows: readonly RawEventRow[]) => rows.map((row) => row.id)

/**
 * Gives each day as its total followed by `hour:count` pairs. The date is the only key, so days of
 * two chats or streams would overwrite each other here.
 */
async function counts() {
  const days = await db.chunkCache.toArray()
  return Object.fromEntries(
    days.map((day) => [
      day.date,
      [day.count, ...Object.entries(day.hours).map(([hour, { n }]) => `${hour}:${n}`)].join(' '),
    ]),
  )
}

test("pages through the log without repeats, even if a page's last row is deleted", async () => {
  Object.assign(db, { eventPageSize: 3 })
  const rows = Array.from({ length: 8 }, (_, at) =>
    event(`e${at}`, 1000 * at, at % 2 ? { streamType: 'membership', envelopeType: 'J' } : {}),
  )
  await saveRawEventsTracked(db, [...rows, event('other', 0, { chatId: 'dev:x:2' })])

  const pages: string[][] = []
  for await (const page of eventPages(db, CHAT)) {
    pages.push(ids(page))
    // e2 is where the next page resumes and e3 would have been its first row. With both gone, the
    // cursor seeks past e2's position and lands on e4.
    if (pages.length === 1) await deleteRawEventsTracked(db, ['e2', 'e3'])
  }
  expect(pages).toEqual([['e0', 'e1'].concat('e2'), ['e4', 'e5', 'e6'], ['e7']])

  const joins: string[][] = []
  for await (const page of eventPages(db, CHAT, 'membership')) joins.push(ids(page))
  // These three rows fill a page exactly, so another read follows; it finds nothing, and empty
  // pages are not yielded.
  expect(joins).toEqual([['e1', 'e5', 'e7']])
})

test('finds events by type, including old rows without a type', async () => {
  Object.assign(db, { eventPageSize: 2 })
  const member = { streamType: 'membership' } as const
  await saveRawEventsTracked(db, [
    event('a', 0),
    event('b', 1, { ...member, envelopeType: 'J' }),
    event('c', 2, { ...member, envelopeType: 'G' }),
    event('d', 3, { ...member, envelopeType: 'G' }),
    event('e', 4, { ...member, envelopeType: '' }),
  ])
  expect(ids(await eventsOfTypes(db, CHAT, ['J', 'G']))).toEqual(['b', 'c', 'd'])
  // The matches lie in both streams, so the whole chat has to be scanned. "none" finds e through
  // its empty type.
  expect(ids(await eventsOfTypes(db, CHAT, ['M', 'J', 'none']))).toEqual(['a', 'b', 'e'])
  expect((await firstEventOfType(db, CHAT, 'G'))?.id).toBe('c')
  expect(await firstEventOfType(db, CHAT, 'K')).toBeUndefined()
})

test('counts each event once per UTC day and hour', async () => {
  const late = event('late', '2024-03-01T23:30:00Z')
  await saveRawEventsTracked(db, [late, late, event('next', '2024-03-02T00:05:00Z')])
  // The time is unchanged, so the row is rewritten without being counted again.
  await saveRawEvent(db, event('next', '2024-03-02T00:05:00Z', { materialized: false }))
  await saveRawEventsTracked(db, [event('nine', '2024-03-02T09:10:00Z')])
  expect(await counts()).toEqual({ '2024-03-01': '1 23:1', '2024-03-02': '2 00:1 09:1' })

  // Saving an event again with a corrected time moves it to the new day and hour.
  await saveRawEvent(db, event('late', '2024-03-02T09:50:00Z'))
  // The old day's row stays with zero counts instead of being deleted.
  expect(await counts()).toEqual({ '2024-03-01': '0 23:0', '2024-03-02': '3 00:1 09:2' })

  // Makes every day look up to date, so that the deletion below shows which days it marks.
  await db.chunkCache.toCollection().modify({ hash: 'h', dirty: false })
  // Repeated and unknown ids must not be subtracted: the day goes from 3 to 2, not to 0.
  await deleteRawEventsTracked(db, ['nine', 'nine', 'unknown'])
  expect(await counts()).toMatchObject({ '2024-03-02': '2 00:1 09:1' })
  expect(await db.chunkCache.get(late.chunkId)).toMatchObject({ hash: 'h', dirty: false })
  expect(
    await db.chunkCache.get(computeChunkId(CHAT, 'messages', new Date('2024-03-02'))),
  ).toMatchObject({ chatId: CHAT, hash: '', dirty: true })
})

test('skips an event whose id belongs to another chat', async () => {
  const warned = vi.spyOn(console, 'warn').mockReturnValue()
  await saveRawEvent(
    db,
    event('one', 0, {
      envelope: 'first',
      parked: { kind: 'delete', sender: 'did', at: new Date(0) },
    }),
  )
  await saveRawEventsTracked(db, [
    event('one', 0, { chatId: 'dev:x:2', envelope: 'stolen' }),
    event('two', 0, { chatId: 'dev:x:2' }),
  ])
  // The id is taken by another chat, so nothing is left to apply. This gives the second of the two
  // warnings counted below.
  expect(await logRawEventIfAbsent(db, event('one', 0, { chatId: 'dev:x:2' }))).toBe('terminal')
  expect(await db.rawEvents.get('one')).toMatchObject({ chatId: CHAT, envelope: 'first' })
  expect(await db.rawEvents.count()).toBe(2)
  expect(warned).toHaveBeenCalledTimes(2)

  // Within the same chat a new save replaces the envelope, but `parked` carries over because the
  // new row doesn't set it.
  await saveRawEvent(db, event('one', 0, { envelope: 'again' }))
  expect(await db.rawEvents.get('one')).toMatchObject({
    envelope: 'again',
    parked: { kind: 'delete' },
  })
})

test('logs an event once and reports whether it still needs to be applied', async () => {
  const row = event('one', 0)
  // Write transactions on the same tables run one after the other, so the second call finds the
  // first one's row. It is pending although `row` says applied, because logging stores it as
  // unapplied.
  const both = await Promise.all([logRawEventIfAbsent(db, row), logRawEventIfAbsent(db, row)])
  expect(both).toEqual(['new', 'pending'])
  await markEventsMaterialized(db, ['one', 'unknown'])
  expect(await logRawEventIfAbsent(db, row)).toBe('terminal')
  expect(await db.rawEvents.count()).toBe(1)
})

test('drops events older than the retention horizon, except membership events', async () => {
  const told = vi.spyOn(console, 'info').mockReturnValue()
  const horizon = vi.fn((chatId: string) => (chatId === CHAT ? 5000 : null))
  db.horizonMsOfChat = horizon
  await saveRawEventsTracked(db, [
    event('old', 4999),
    event('older', 1),
    event('kept', 5000),
    event('join', 1, { streamType: 'membership', envelopeType: 'J' }),
    event('elsewhere', 1, { chatId: 'dev:x:2' }),
  ])
  expect(await db.rawEvents.toCollection().primaryKeys()).toEqual(['elsewhere', 'join', 'kept'])
  // The horizon is looked up once per chat and call, and not at all for membership events.
  expect(horizon).toHaveBeenCalledTimes(2)
  expect(told.mock.calls[0]).toEqual([
    `[Срок хранения] приём не взял старше границы: чат ${CHAT}, поток messages, событие old, старше на 1 мс`,
  ])
  // "new" only means that no row had this id; retention still kept the event out of the log.
  expect(await logRawEventIfAbsent(db, event('old', 1))).toBe('new')
  expect(await db.rawEvents.get('old')).toBeUndefined()
})

test('finds pending events by chat and time', async () => {
  const pending = { materialized: false }
  await saveRawEventsTracked(db, [
    ...Array.from({ length: 5 }, (_, at) => event(`p${at}`, at + 1, pending)),
    event('applied', 3),
    event('else', 9, { ...pending, chatId: 'dev:x:2' }),
  ])
  expect(ids(await pendingRawEvents(db, CHAT))).toEqual(['p0', 'p1', 'p2', 'p3', 'p4'])
  expect(ids(await pendingRawEventsBefore(db, CHAT, 0, 2))).toEqual(['p4', 'p3'])
  // The limit is in µs and exclusive: p2, at 3 ms, has timestamp 3000 and is left out.
  expect(ids(await pendingRawEventsBefore(db, CHAT, 3000, 9))).toEqual(['p1', 'p0'])
  expect(await pendingRawEventsBefore(db, CHAT, 0, 0)).toEqual([])
  expect(await chatsWithPendingEvents(db)).toEqual(new Set([CHAT, 'dev:x:2']))
  expect(await getUnmaterializedEventCounts(db)).toEqual(
    new Map([
      [CHAT, 5],
      ['dev:x:2', 1],
    ]),
  )
})

test('lastReceivedAt returns the time of the newest synced event that is not in the future', async () => {
  // The 120 newer rows lack `syncedAt`, so the backward scan must pass them to reach 7000. The row
  // ahead of the clock lies outside the scanned range.
  await saveRawEventsTracked(db, [
    ...Array.from({ length: 120 }, (_, at) => event(`own${at}`, 10_000 + at)),
    event('received', 7000, { syncedAt: new Date() }),
    event('ahead', Date.now() + 1e6, { syncedAt: new Date() }),
  ])
  expect(await lastReceivedAt(db, CHAT)).toBe(7000)
  expect(await lastReceivedAt(db, 'dev:x:2')).toBeNull()
})

test('dropUnverifiedEvents deletes old and surplus events that failed verification, but no others', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const pending = (id: string, day: number, rest?: Partial<RawEventRow>) =>
    event(id, '2024-05-01', { materialized: false, syncedAt: new Date(day), ...rest })
  const failed = [
    pending('old', 1),
    pending('new', 3),
    pending('newer', 4),
    pending('join', 1, { streamType: 'membership' }),
    pending('applied elsewhere', 1, { materialized: true }),
  ]
  const unseated = pending('unseated', 1)
  await saveRawEventsTracked(db, [...failed, unseated, event('own', '2024-05-01')])
  // Must follow the save, because saving an applied row removes its id from the tracker.
  for (const row of failed) db.unverifiedEvents.add(row)
  db.unverifiedEvents.add(unseated, true)

  const left = () => db.rawEvents.toCollection().primaryKeys()
  const others = ['applied elsewhere', 'join', 'own', 'unseated']
  // Newest first, 4 and 3 are kept, while both rows received at 1 fall before `since`. Of those
  // only "old" is deleted, as the other is already applied in the log.
  await dropUnverifiedEvents(db, { keep: 3, since: 2 })
  expect(await left()).toEqual([...others, 'new', 'newer'].sort())
  expect(db.unverifiedEvents.isRefused('old')).toBe(true)
  await dropUnverifiedEvents(db, { keep: 1 })
  expect(await left()).toEqual([...others, 'newer'].sort())
  // Without a limit nothing is kept, yet signed, membership, applied and untracked rows stay.
  await dropUnverifiedEvents(db)
  expect(await left()).toEqual(others)
})
