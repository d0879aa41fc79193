/*
 * Checks that reactions end in the same state however their events arrive, and that the log
 * remembers removals for additions that come late. Events go through persistReactions, which
 * updates the log, its chunk counts and the visible reactions together. The last two tests cover
 * the direct add and remove calls and the read receipts.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { addReaction, persistReactions, removeReaction, type ReactionItem } from './reactions'
import { persistReadReceipts } from './receipts'
import { ChatTables } from '../db/tables'

const CHAT = 'dev:tea:1'
const ANNA = 'did:anna-12345678'
/**
 * Month 4 is May, which matches the day in the chunk id written by hand below.
 */
const START = Date.UTC(2026, 4, 1, 12)

let db: ChatTables

beforeEach(() => {
  db = new ChatTables(`reactions-${Math.random()}`)
})
afterEach(() => db.delete())

/**
 * Gives the same moment twice, as microseconds in timestamp and as a Date in wallClockTime. Ids
 * such as RC1 stay distinct as long as no type repeats a second.
 */
const item = (type: 'RC' | 'RX', second: number, rest: Partial<ReactionItem> = {}) => ({
  eventId: `${type}${second}`,
  chatId: CHAT,
  type,
  messageId: 'm',
  emoji: '👍',
  senderDid: ANNA,
  timestamp: (START + second * 1000) * 1000,
  wallClockTime: new Date(START + second * 1000),
  envelope: '{}',
  ...rest,
})

/**
 * Returns every permutation: each item in turn goes first, followed by all orders of the rest.
 * Three items give 6. toSpliced copies, so the input stays whole.
 */
const orders = <Item>(items: Item[]): Item[][] =>
  items.length < 2
    ? [items]
    : items.flatMap((first, at) => orders(items.toSpliced(at, 1)).map((rest) => [first, ...rest]))

// The last value is the second from which the surviving reaction dates, or undefined if none
// survives.
test.each<[string, ReactionItem[], number | undefined]>([
  ['added, removed, added again', [item('RC', 1), item('RX', 2), item('RC', 3)], 3],
  ['added twice, then removed', [item('RC', 1), item('RC', 2), item('RX', 3)], undefined],
  ['removed, then added', [item('RX', 1), item('RC', 2)], 2],
])('reaction %s: same result in any order and batching', async (_, items, since) => {
  for (const order of orders(items)) {
    // Tries each order as one batch and as one call per event, so three events make 12 runs.
    for (const calls of [[order], order.map((each) => [each])]) {
      // The log must be emptied too, since a removal left in it would suppress additions in the
      // next run.
      await Promise.all([db.rawEvents.clear(), db.chunkCache.clear(), db.reactionsView.clear()])
      for (const call of calls) await persistReactions(db, call)
      const rows = await db.reactionsView.toArray()
      const times = rows.map(({ createdAt }) => createdAt.getTime())
      expect(times).toEqual(since === undefined ? [] : [START + since * 1000])
      // All events fall on one day and share a chunk, whose count must include each event once.
      expect((await db.chunkCache.toArray()).map(({ count }) => count)).toEqual([items.length])
    }
  }
})

test('records a removal on an already synced log row, so that a late reaction is ignored', async () => {
  const { eventId, chatId, timestamp, wallClockTime } = item('RX', 2)
  await db.rawEvents.put({
    id: eventId,
    chatId,
    streamType: 'reactions',
    envelopeType: 'RX',
    timestamp,
    wallClockTime,
    envelope: 'sealed',
    chunkId: `${CHAT}:reactions:2026-05-01:0`,
    materialized: false,
  })
  // The row exists, so it is updated instead of added: it gains the removal's details and keeps
  // its envelope.
  await persistReactions(db, [item('RX', 2)])
  expect(await db.rawEvents.get(eventId)).toMatchObject({ materialized: true, envelope: 'sealed' })
  await persistReactions(db, [item('RC', 1)])
  expect(await db.reactionsView.count()).toBe(0)
})

// The removal from the other chat builds the same reaction id, because ids contain no chat. Only
// the comparison of chat ids keeps the row.
test('a removal affects only the same sender, emoji and chat', async () => {
  await persistReactions(db, [
    item('RC', 1),
    item('RX', 2, { senderDid: 'did:boris' }),
    item('RX', 3, { emoji: '👎' }),
    item('RX', 4, { chatId: 'dev:tea:2' }),
  ])
  expect(await db.reactionsView.toArray()).toMatchObject([
    { senderDid: ANNA, senderName: '12345678' },
  ])
})

test('addReaction and removeReaction are idempotent', async () => {
  // The id must equal what buildReactionId returns, because removeReaction builds it again from
  // the parts.
  const row = { id: `m:👍:${ANNA}`, chatId: CHAT, messageId: 'm', emoji: '👍', senderDid: ANNA }
  await addReaction(db, { ...row, senderName: 'first', createdAt: new Date() })
  await addReaction(db, { ...row, senderName: 'second', createdAt: new Date() })
  expect(await db.reactionsView.toArray()).toMatchObject([{ senderName: 'first' }])
  expect(await removeReaction(db, 'm', '👍', ANNA)).toBe(true)
  expect(await removeReaction(db, 'm', '👍', ANNA)).toBe(false)
})

test('keeps the first read receipt for each message and sender', async () => {
  const receipt = (eventId: string, messageIds: string[]) => ({
    eventId,
    chatId: CHAT,
    messageIds,
    senderDid: ANNA,
    senderName: 'Anna',
    wallClockTime: new Date(START),
  })
  // Repeats a message within one receipt, within one batch and then across calls.
  await persistReadReceipts(db, [receipt('r1', ['a', 'b', 'a']), receipt('r2', ['b'])])
  await persistReadReceipts(db, [receipt('r3', ['a', 'c'])])
  const rows = await db.readReceiptsView.toArray()
  expect(rows.map(({ messageId, sourceEventId }) => messageId + sourceEventId)).toEqual([
    'ar1',
    'br1',
    'cr3',
  ])
})
