/*
 * Checks the row cache of the `chats` table through two connections to one database: `db` reads
 * through the cache, and `plain` changes rows behind its back. The work counters tell a cached
 * answer from a database read that returns the same row. The last test is about something else: in
 * which transaction a reader continues after a cached read.
 */
import { Dexie } from 'dexie'
import { beforeEach, expect, test } from 'vitest'
import { persistMessage } from '../messages/timeline'
import { newChatRow } from '../new-chat-row'
import type { ChatRow } from '../schema'
import { ChatTables } from './tables'

let db: ChatTables
let plain: Dexie

beforeEach(async () => {
  db = new ChatTables(`cache-${Math.random()}`)
  await db.open()
  // A second connection that bypasses the cache, like another tab.
  plain = await new Dexie(db.name, { cache: 'disabled' }).open()
  // Starts the counters from zero, so that the totals in a test are its own.
  globalThis.__kivWork = {}
})

const chat = (id: string, name = id): ChatRow => newChatRow(id, { name, createdAt: new Date(0) })

const work = (name: string) => globalThis.__kivWork![`idcache.${name}@chats`] ?? 0

test('reads a row from the database once and returns copies of it', async () => {
  await db.chats.bulkPut([chat('a'), chat('b')])
  const first = await db.chats.get('a')
  first!.name = 'changed by its reader'
  expect(await db.chats.bulkGet(['a', 'b', 'unknown'])).toEqual([chat('a'), chat('b'), undefined])
  expect(await db.chats.get('a')).toEqual(chat('a'))
  // The first `get` misses. `bulkGet` then hits 'a' and misses 'b' and 'unknown', and the last
  // `get` hits, which makes 2 hits and 3 misses.
  expect([work('hit'), work('miss.cold')]).toEqual([2, 3])
})

test('never returns a stale row after a write', async () => {
  await db.chats.put(chat('a'))
  await db.chats.get('a')
  await db.chats.update('a', { name: 'new' })
  expect((await db.chats.get('a'))?.name).toBe('new')

  const write = db.transaction('rw', db.chats, async () => {
    await db.chats.update('a', { name: 'newer' })
    expect((await db.chats.get('a'))?.name).toBe('newer')
  })
  // This read overlaps the write and may see either name. It must not leave the old row in the
  // cache, which the read after the write checks.
  const meanwhile = db.chats.get('a')
  await write
  expect(['new', 'newer']).toContain((await meanwhile)?.name)
  expect((await db.chats.get('a'))?.name).toBe('newer')

  const failed = db.transaction('rw', db.chats, async () => {
    // Clearing blocks the whole cache until the transaction ends. The abort lifts the block too,
    // and the next read finds the row still in the database.
    await db.chats.clear()
    throw new Error('no')
  })
  await expect(failed).rejects.toThrow('no')
  expect((await db.chats.get('a'))?.name).toBe('newer')
  await db.chats.clear()
  expect(await db.chats.get('a')).toBeUndefined()
})

test('invalidates only the rows or key range that another tab changed', async () => {
  const rows = ['a', 'b', 'c'].map((id) => chat(id))
  await db.chats.bulkPut(rows)
  const read = () => db.chats.bulkGet(['a', 'b', 'c'])
  await read()
  await plain.table('chats').update('b', { name: 'from elsewhere' })
  expect((await read())[1]?.name).toBe('from elsewhere')
  // 'a' and 'c' are the two hits, and 'b' is the one dropped row.
  expect([work('hit'), work('drop.mutated')]).toEqual([2, 1])

  await plain.table('chats').where('id').between('a', 'b', true, true).delete()
  expect(await read()).toEqual([undefined, undefined, chat('c')])
})

test('evicts the least recently used row first', async () => {
  await db.chats.bulkPut(Array.from({ length: 2001 }, (_, at) => chat(`c${at}`)))
  // Fills the cache to its limit with c0 to c1999, c0 being the oldest.
  await db.chats.bulkGet(Array.from({ length: 2000 }, (_, at) => `c${at}`))
  await db.chats.get('c0')
  // Reading c0 has just made it the newest, so this 2001st row evicts c1.
  await db.chats.get('c2000')
  const hits = work('hit')
  await db.chats.get('c0')
  expect(work('hit') - hits).toBe(1)
  // A miss leaves the difference at 1, which shows that c1 was the row evicted.
  await db.chats.get('c1')
  expect(work('hit') - hits).toBe(1)
})

test('lets whoever has read a cached row go on outside the transactions of others', async () => {
  await db.chats.put(chat('a'))
  await db.chats.get('a')
  const join = {
    chatId: 'b',
    senderAvatarId: 'anna',
    type: 'avatar_introduction',
    content: '',
    createdAt: new Date(0),
    ts: 0,
    status: 'sent',
    encryptionLevel: 'none',
  } as const
  const settled = Promise.resolve()
  const entered: number[] = []
  // How soon after the transaction's start the row is read decides whether the two meet.
  for (let turns = 0; turns < 20; turns++) {
    // Both sides await this one promise, so they resume together and `turns` alone sets the offset
    // between them.
    const awaited = (async () => db.searchMeta.count())()
    const write = async () => {
      await awaited
      await persistMessage(db, { ...join, id: `join-${turns}` }, { source: 'sync' })
    }
    const read = async () => {
      await awaited
      for (let turn = 0; turn < turns; turn++) await settled
      await db.chats.get('a')
      // A current transaction here can only be that of the writer, since the reader opens none
      // around this code.
      if (Dexie.currentTransaction) entered.push(turns)
    }
    await Promise.all([write(), read()])
  }
  expect(entered).toEqual([])
})
