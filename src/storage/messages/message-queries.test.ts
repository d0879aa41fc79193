/*
 * Runs the message queries against a database filled through persistMessages, with a fresh one for
 * each test. Ids equal seconds, so an expected string such as '39 40 60' shows both which rows
 * were chosen and their order. The last test adds rows that share one order key, where paging by
 * key alone would lose some.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { MessageView } from '@/protocol/types'
import { ChatTables } from '../db/tables'
import { persistMessages } from './timeline'
import {
  findNewestMessages,
  getChatMessages,
  getChatMessageViews,
  getMessageCount,
  getMessagesAfter,
  getMessagesAround,
  getMessagesAroundTime,
  getMessagesBefore,
  hasMessageBefore,
  pendingSends,
} from './message-queries'

const CHAT = 'dev:tea:1'

let db: ChatTables

/** Stores messages 1 to 60, one second apart, and deletes 41 to 59. */
beforeEach(async () => {
  db = new ChatTables(`windows-${Math.random()}`)
  const messages = Array.from({ length: 60 }, (_, at) => message(at + 1))
  // Taken before messages.reverse() below, which reverses the array in place. Indexes 40 to 58 are
  // messages 41 to 59, so 60 stays undeleted above the gap.
  const deletions = messages.slice(40, 59).map((target) => ({
    ...target,
    id: `d${target.id}`,
    type: 'message_delete',
    targetMessageId: target.id,
  }))
  // Stored out of order, as synced history can be.
  await persistMessages(
    db,
    [...messages.reverse(), ...deletions].map((each) => ({ message: each })),
  )
  // Has the time of message 5 but another chat, so a query that ignored the chat would return or
  // count it.
  await persistMessages(db, [{ message: { ...message(5), id: 'x', chatId: 'dev:tea:2' } }])
})
afterEach(() => db.delete())

const message = (second: number): MessageView => ({
  id: String(second),
  chatId: CHAT,
  senderAvatarId: 'did:anna',
  type: 'text',
  content: 'text',
  createdAt: new Date(second * 1000),
  ts: second * 1_000_000,
  status: second === 7 ? 'pending' : 'sent',
})

const ids = (rows: readonly MessageView[]) => rows.map(({ id }) => id).join(' ')

test('returns the newest messages oldest first, including deleted ones only on request', async () => {
  // The first page, rows 60 to 53, yields only 60. The next 16 rows, from 53 down to 38, add 40,
  // 39 and 38, and the limit drops 38.
  expect(ids(await getChatMessageViews(db, CHAT, { limit: 3 }))).toBe('39 40 60')
  const all = await getChatMessageViews(db, CHAT, { limit: 3, includeDeleted: true })
  expect(ids(all)).toBe('58 59 60')
  expect(ids(await getChatMessages(db, CHAT, { limit: 2, before: new Date(50_000) }))).toBe('39 40')
  expect(await getMessageCount(db, CHAT)).toBe(60)
  expect(ids(await pendingSends(db))).toBe('7')
})

test('loads messages before, after and around a position', async () => {
  const place = 3_000_000
  expect(ids(await getMessagesBefore(db, CHAT, place))).toBe('1 2')
  expect(ids(await getMessagesAfter(db, CHAT, place, 2))).toBe('4 5')
  expect(ids(await getMessagesAfter(db, CHAT, place, 2, true))).toBe('3 4')
  expect(await hasMessageBefore(db, CHAT, 1_000_000)).toBe(false)
  expect(await hasMessageBefore(db, CHAT, 1_000_001)).toBe(true)

  // Half of the default limit is 50: 2 older messages, the target and 50 newer ones make 53.
  const around = await getMessagesAround(db, CHAT, '3')
  expect(around).toMatchObject({ targetIndex: 2, hasOlder: false, hasNewer: true })
  expect(around.messages.length).toBe(53)
  const missing = { messages: [], targetIndex: -1, hasOlder: false, hasNewer: false }
  expect(await getMessagesAround(db, CHAT, 'none')).toEqual(missing)

  // The limit of 5 splits into 2 before and 3 from the given time on. Both flags report that their
  // side was filled.
  const { messages, ...edges } = await getMessagesAroundTime(db, CHAT, new Date(3000), 5)
  expect([ids(messages), edges]).toEqual(['1 2 3 4 5', { hasOlder: true, hasNewer: true }])
})

test('skips no message when many share one order key', async () => {
  const twins = Array.from({ length: 12 }, (_, at) => ({ ...message(70), id: `t${at + 10}` }))
  await persistMessages(
    db,
    twins.map((each) => ({ message: each })),
  )
  // Each side holds 3. The twin t10 is nearer than 58, so it pushes 58 out.
  expect(ids((await getMessagesAround(db, CHAT, 't11', 6)).messages)).toBe(
    '59 60 t10 t11 t12 t13 t14',
  )
  // The first page of 8 ends at t14. The second includes that shared key again, and its 16 rows
  // reach t10.
  const found = await findNewestMessages(db, CHAT, 1, ({ id }) => id === 't10')
  expect(ids(found)).toBe('t10')
})
