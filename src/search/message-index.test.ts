/*
 * Exercises the upkeep of search rows against a real `ChatDatabase`, comparing the rows with the
 * timeline after each kind of change. Rows get there in two ways: a flush of the changes collected
 * while attached, and a sweep or rebuild that compares the stored tables. The tests write to the
 * timeline, choose when to attach, detach and flush, and then check the rows and the sweep's
 * counts. Since a flush does nothing while detached, they attach before expecting one to index.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { fileRow } from '@test/support/files/file-row'
import type { MessageView } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import { MessageSearchIndex } from './message-index'

const CHAT = 'dev:tea:1'
const GONE = 'dev:gone:1'
let db: ChatDatabase
let index: MessageSearchIndex

beforeEach(() => {
  // A new name for each test keeps both the stored rows and the pending changes apart, as the feed
  // is looked up by database name.
  db = new ChatDatabase(`search-index-${Math.random()}`)
  index = new MessageSearchIndex(db)
})

const message = (id: string, chatId = CHAT): MessageView => ({
  id,
  chatId,
  senderAvatarId: 'anna',
  type: 'text',
  content: 'Tea at five',
  createdAt: new Date(1000),
  ts: 1_000_000,
  status: 'sent',
})
/**
 * The search row expected for `message(id, chatId)`; its `ts` has to equal the one set there.
 */
const place = (id: string, chatId = CHAT) => ({ id, chatId, ts: 1_000_000 })
const rows = () => db.messageSearch.toArray()

test('indexes timeline writes only while attached, and catches up in a sweep', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  index.attach()
  await db.messagesView.bulkPut([message('a'), message('b')])
  await db.messagesView.delete('b')
  // Three writes to two messages leave two pending changes, as the deletion of `b` takes the place
  // of its insertion.
  expect(index.pendingCount).toBe(2)
  expect(await rows()).toEqual([])
  vi.advanceTimersByTime(30)
  // The timer has already started a flush. This one is queued behind it, so awaiting it waits for
  // both.
  await index.flush()
  expect(await rows()).toEqual([place('a')])

  await db.messagesView.put(message('c'))
  // Detaching drops the pending change for `c`, and the deletion of `a` then goes unseen, so only
  // a sweep can put both right.
  index.detach()
  await db.messagesView.delete('a')
  index.attach()
  vi.advanceTimersByTime(30)
  await index.flush()
  vi.useRealTimers()
  expect(await rows()).toEqual([place('a')])
  expect(await index.sweepAll()).toEqual({ indexed: 1, removed: 1, rebuilt: 0 })
  expect(await index.sweepAll()).toEqual({ indexed: 0, removed: 0, rebuilt: 0 })
  expect(await rows()).toEqual([place('c')])
})

test('compares a chat message by message only if its search rows differ in number or at the end', async () => {
  index.attach()
  await db.messagesView.bulkPut([message('a'), message('b'), message('c')])
  await index.flush()
  await index.sweepAll()
  index.detach()
  const compared = vi.spyOn(db.messagesView, 'where')
  // Only the full comparison calls `where` with an object, `{ chatId }`; the quick check of count
  // and newest row passes an index name.
  const idsRead = () => compared.mock.calls.filter(([where]) => typeof where === 'object').length
  await index.sweepAll()
  expect(idsRead()).toBe(0)
  // The row of a message in the middle leaves the newest one the same, so only the count, 2
  // against 3, gives it away.
  await db.messageSearch.delete('b')
  expect(await index.sweepAll()).toMatchObject({ indexed: 1 })
  expect(idsRead()).toBe(1)
})

test('keeps indexing after a failed write', async () => {
  const warned = vi.spyOn(console, 'warn').mockReturnValue()
  index.attach()
  // Fails one write only. The change to `a` has already been taken from the feed, so the next
  // flush does not retry it.
  vi.spyOn(db.messageSearch, 'bulkPut').mockRejectedValueOnce(new Error('full'))
  await db.messagesView.put(message('a'))
  await index.flush()
  expect(warned).toHaveBeenCalledOnce()
  await db.messagesView.put(message('b'))
  await index.flush()
  expect(await rows()).toEqual([place('b')])
  // The chat has no mark yet, so this is a rebuild, which counts both messages as indexed although
  // only the row of `a` was missing.
  expect(await index.sweepChat(CHAT)).toEqual({ indexed: 2, removed: 0, rebuilt: 0 })
  index.detach()
})

test('clears an index built by a different version', async () => {
  // The chat's mark goes even though its version is current, because its rows are cleared with the
  // rest. The mark for files is independent and stays.
  await db.searchMeta.bulkPut([
    { key: 'indexer', version: 1 },
    { key: `chat:${CHAT}`, version: 2 },
    { key: 'files', version: 1 },
  ])
  await db.messageSearch.put(place('old'))
  expect(await index.ensureVersion()).toBe(true)
  expect(await index.ensureVersion()).toBe(false)
  expect(await rows()).toEqual([])
  expect(await db.searchMeta.toArray()).toEqual([
    { key: 'files', version: 1 },
    { key: 'indexer', version: 2 },
  ])
})

test('a sweep repairs terms and search rows, including those of deleted chats', async () => {
  await db.chats.put({ id: CHAT, lastActivity: new Date(1000) } as never)
  await db.messagesView.bulkPut([message('a'), message('b'), message('c', GONE)])
  await db.messagesView.update('a', { terms: ['outdated'] })
  // One row without a message in a known chat, and one whose chat appears in no other table, so
  // the sweep must also collect chat ids from the search rows.
  await db.messageSearch.bulkPut([place('left', CHAT), place('over', 'dev:nowhere:1')])

  // Three messages are indexed, the rows `left` and `over` are removed, and only `a` had terms
  // that differed.
  expect(await index.sweepAll()).toEqual({ indexed: 3, removed: 2, rebuilt: 1 })
  expect(await rows()).toEqual([place('a'), place('b'), place('c', GONE)])
  expect((await db.messagesView.get('a'))?.terms).toEqual(['tea', 'at', 'five'])
  expect(await db.searchMeta.get(`chat:${GONE}`)).toEqual({
    key: `chat:${GONE}`,
    version: 2,
    sweptAt: expect.any(Date),
  })

  // Later sweeps only add and remove rows; they do not recompute terms.
  await db.messagesView.update('a', { terms: ['outdated'] })
  await db.messageSearch.delete('b')
  await db.messagesView.delete('c')
  expect(await index.sweepAll()).toEqual({ indexed: 1, removed: 1, rebuilt: 0 })
  expect(await rows()).toEqual([place('a'), place('b')])
})

test('preserves edits, deletions and inserts made during a rebuild', async () => {
  // With batches of 200 rows, 500 messages take three, and the messages changed below belong to
  // the last.
  const ids = Array.from({ length: 500 }, (_, at) => `m${String(at).padStart(3, '0')}`)
  await db.messagesView.bulkPut(ids.map((id) => message(id)))
  // Outdated terms on each message force the rebuild to write to the timeline too, where it could
  // overwrite an edit.
  await db.messagesView.toCollection().modify({ terms: ['outdated'] })
  index.attach()

  const rebuilt = index.rebuildChat(CHAT)
  await db.messagesView.update('m499', { content: 'Coffee', isEdited: true })
  await db.messagesView.delete('m498')
  await db.messagesView.put(message('new'))
  await index.flush()
  await rebuilt
  // Flushes again after the rebuild, to take in changes that reached the feed after the first
  // flush.
  await index.flush()
  index.detach()

  expect(await db.messagesView.get('m499')).toMatchObject({ content: 'Coffee', terms: ['coffee'] })
  expect((await db.messagesView.get('m497'))?.terms).toEqual(['tea', 'at', 'five'])
  // Both tables return their keys in sorted order, so equal lists mean one search row per message,
  // with none for `m498` and one for `new`.
  const timeline = await db.messagesView.toCollection().primaryKeys()
  expect(await db.messageSearch.toCollection().primaryKeys()).toEqual(timeline)
})

test('backfills search terms for older files only once', async () => {
  const file = (id: string, name: string) => fileRow({ id, chatId: CHAT, name })
  await db.fileMetadata.bulkPut([file('a', 'Song.mp3'), file('b', 'Photo.jpg')])
  // Imitates a file stored without terms. `b` keeps its own, so just one file is counted.
  await db.fileMetadata.where('id').equals('a').modify({ terms: undefined })
  expect((await db.fileMetadata.get('a'))?.terms).toBeUndefined()
  expect(await index.describeFiles()).toBe(1)
  expect((await db.fileMetadata.get('a'))?.terms).toEqual(['song', 'mp3'])
  // The first run has left a mark, so this one returns without reading the files.
  expect(await index.describeFiles()).toBe(0)
})
