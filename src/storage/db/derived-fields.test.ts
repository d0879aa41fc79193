/*
 * Checks, through ordinary table writes, which fields the middleware adds to rows and which
 * changes it reports to the search feed. The earlier tests write events, messages and files in
 * several ways and read back the flags, terms and order keys. The last two subscribe to the feed
 * and compare what reaches it. The feed is kept by database name, so each test gets a database
 * with a random one.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { fileRow } from '@test/support/files/file-row'
import type { MessageView } from '@/protocol/types'
import {
  dropFeedChanges,
  pendingFeedChanges,
  subscribeFeedChanges,
  takeFeedChanges,
} from './search-feed'
import type { RawEventRow } from '../schema'
import { ChatTables } from './tables'

const CHAT = 'dev:general:1'
let db: ChatTables

beforeEach(() => {
  db = new ChatTables(`derived-${Math.random()}`)
})

const message = (id: string, rest: Partial<MessageView> = {}): MessageView => ({
  id,
  chatId: CHAT,
  senderAvatarId: 'anna',
  type: 'text',
  content: 'Hello, Boris',
  createdAt: new Date(1000),
  ts: 2_000_000,
  status: 'sent',
  ...rest,
})

test("keeps an event's pending flag in sync with materialized on every kind of write", async () => {
  const event = { id: 'e', chatId: CHAT, materialized: false } as RawEventRow
  await db.rawEvents.add(event)
  const pending = () => db.rawEvents.where('pending').equals(1).count()
  expect(await pending()).toBe(1)
  await db.rawEvents.toCollection().modify((row) => void (row.materialized = true))
  expect(await pending()).toBe(0)
  // The row claims `pending: 1` although it is materialized. The field has to be absent, not just
  // falsy, for the index to skip the row.
  await db.rawEvents.put({ ...event, materialized: true, pending: 1 })
  expect(await db.rawEvents.get('e')).not.toHaveProperty('pending')
  await db.rawEvents.update('e', { materialized: false })
  expect(await pending()).toBe(1)
})

test('recomputes derived fields only when an update changes their inputs', async () => {
  // The order key is `ts` less `clockOffset`: 2,000,000 - 500 = 1,999,500.
  await db.messagesView.put(message('m', { clockOffset: 500, status: 'pending' }))
  expect(await db.messagesView.get('m')).toMatchObject({
    pos: 1_999_500,
    sending: 1,
    terms: ['hello', 'boris'],
  })
  // Values set by hand would reveal a needless recomputation. The status change is no input to
  // either, so both stay, while `sending` goes.
  await db.messagesView.update('m', { terms: ['mine'], pos: 7 })
  await db.messagesView.bulkUpdate([{ key: 'm', changes: { status: 'sent' } }])
  const sent = await db.messagesView.get('m')
  expect(sent).toMatchObject({ terms: ['mine'], pos: 7 })
  expect(sent).not.toHaveProperty('sending')

  // `isDeleted` affects the terms but not the order, so `pos` stays 7.
  await db.messagesView.upsert('m', { isDeleted: true })
  expect(await db.messagesView.get('m')).toMatchObject({ terms: [], pos: 7 })
  // The stored offset of 500 still applies: 3,000,000 - 500 = 2,999,500.
  await db.messagesView.update('m', { ts: 3_000_000 })
  expect(await db.messagesView.get('m')).toMatchObject({ pos: 2_999_500 })
})

test('a row with no valid time keeps its position, or falls back to the current time', async () => {
  const warned = vi.spyOn(console, 'warn').mockReturnValue()
  // Neither field gives a usable time, so the only position to be had is the `pos` already on the
  // row.
  const lost = { ts: NaN, createdAt: 'yesterday' as unknown as Date }
  await db.messagesView.put(message('m', { ...lost, pos: 7 }))
  expect(await db.messagesView.get('m')).toMatchObject({ pos: 7 })
  expect(warned).not.toHaveBeenCalled()

  const before = Date.now() * 1000
  await db.messagesView.put(message('n', lost))
  expect((await db.messagesView.get('n'))!.pos).toBeGreaterThanOrEqual(before)
  expect(warned.mock.calls[0]?.[0]).toBe('[ChatDB] ключ порядка не считается, ставлю время приёма:')

  // The default `createdAt` of 1000 ms is still valid and replaces `ts`; in microseconds it is
  // 1,000,000.
  await db.messagesView.put(message('o', { ts: NaN }))
  expect(await db.messagesView.get('o')).toMatchObject({ pos: 1_000_000 })
})

test("derives a file's search terms from its name, title and artist", async () => {
  const file = fileRow({ id: 'f', chatId: CHAT, createdAt: new Date(0) })
  const info = [{ t: 'id3', v: { TIT2: 'Moon River', TPE1: 'Anna' } }]
  await db.fileMetadata.put({ ...file, name: 'track 01.mp3', info })
  // Each term is indexed separately, so a single word of the title finds the file.
  expect(await db.fileMetadata.where('terms').equals('river').primaryKeys()).toEqual(['f'])
  await db.fileMetadata.update('f', { isDeleted: true })
  expect(await db.fileMetadata.get('f')).toMatchObject({ terms: [] })
})

test('reports nothing to the search feed if the transaction can write to the index itself', async () => {
  // With a listener present, the empty result must come from the transaction's scope and not from
  // a lack of subscribers.
  const stop = subscribeFeedChanges(db.name, () => {})
  await db.transaction('rw', db.messagesView, db.messageSearch, () =>
    db.messagesView.put(message('m')),
  )
  expect(takeFeedChanges(db.name)).toEqual([])
  stop()
})

test('reports only committed timeline changes to the search feed', async () => {
  const heard = vi.fn()
  // Nobody listens yet, so this write is not kept. The row itself stays, and its id turns up later
  // when the table is cleared.
  await db.messagesView.put(message('unheard'))
  expect(pendingFeedChanges(db.name)).toBe(0)
  const stop = subscribeFeedChanges(db.name, heard)

  await db.messagesView.bulkPut([message('a'), message('b')])
  await db.messagesView.delete('b')
  const aborted = db.transaction('rw', db.messagesView, async () => {
    await db.messagesView.clear()
    throw new Error('no')
  })
  await expect(aborted).rejects.toThrow('no')
  // The three calls are for writing a, writing b and deleting b. The aborted `clear` adds none,
  // and b's deletion replaces its earlier entry.
  expect(heard).toHaveBeenCalledTimes(3)
  expect(takeFeedChanges(db.name)).toEqual([
    { id: 'a', row: { id: 'a', chatId: CHAT, ts: 2_000_000 } },
    { id: 'b', row: null },
  ])

  await db.messagesView.clear()
  expect(takeFeedChanges(db.name)).toEqual([
    { id: 'a', row: null },
    { id: 'unheard', row: null },
  ])
  await db.messagesView.put(message('c'))
  dropFeedChanges(db.name)
  stop()
  await db.messagesView.put(message('d'))
  expect(takeFeedChanges(db.name)).toEqual([])
})
