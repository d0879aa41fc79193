/*
 * Checks the read cursor and the unread count that is taken from it. Tests save messages through
 * persistMessages, move the cursor, and compare the count after each step, so a count often builds
 * on the ones before it. Plain messages come first, then calls, whose several rows must count as
 * one, and last the reuse of earlier reads when a second tab changes the same database.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { MessageView } from '@/protocol/types'
import type { ChatRow } from '../schema'
import { eraseChatBefore } from '../cleanup/erasure'
import { advanceReadCursor, getReadCursor } from './read-cursors'
import { ChatTables } from '../db/tables'
import { persistMessages } from './timeline'
import { countUnread } from './unread'

const CHAT = 'dev:tea:1'
const ME = 'did:me'
const ANNA = 'did:anna'
const START = Date.UTC(2025, 4, 1, 12)
/**
 * Converts seconds after START to microseconds, the unit of ts and of the read cursor.
 */
const at = (second: number) => (START + second * 1000) * 1000

let db: ChatTables

beforeEach(() => {
  db = new ChatTables(`marks-${Math.random()}`)
})
afterEach(() => db.delete())

/**
 * Comes from Anna by default, so it is unread for ME once it lies after the cursor. createdAt and
 * ts give the same moment in different units.
 */
const message = (id: string, second: number, rest: Partial<MessageView> = {}): MessageView => ({
  id,
  chatId: CHAT,
  senderAvatarId: ANNA,
  type: 'text',
  content: id,
  createdAt: new Date(START + second * 1000),
  ts: at(second),
  status: 'sent',
  ...rest,
})
/**
 * Builds one row of a call; rows with the same cid belong together. The rest can replace the type,
 * the sender or the whole call object, which by default has no participants.
 */
const call = (id: string, second: number, cid: string, rest: Partial<MessageView> = {}) => {
  const facts = { cid, chatId: CHAT, initiator: ANNA, startedAt: START, media: 'audio' } as const
  return message(id, second, { type: 'call', call: { ...facts, participants: [] }, ...rest })
}
const save = (...messages: MessageView[]) =>
  persistMessages(
    db,
    messages.map((each) => ({ message: each })),
  )
const read = (second: number) => advanceReadCursor(db, CHAT, ME, at(second), 'm')
/**
 * The reader has two identities, ME and 'avatar-me', and messages sent under either are not
 * unread.
 */
const count = async (own = 'avatar-me') => (await countUnread(db, CHAT, ME, own)).count

test('never moves a read cursor backwards, even with two tabs writing', async () => {
  // Opening the same name again gives a second connection to the same database, as another tab
  // would have.
  const otherTab = new ChatTables(db.name)
  const moves = [5, 3, 9, 7].map((second, turn) =>
    advanceReadCursor(turn % 2 ? otherTab : db, CHAT, ME, second, `m${second}`),
  )
  // Only the move to 9 has a certain result, because it is the highest. Whether 5, 3 or 7 succeeds
  // depends on which write comes first.
  expect((await Promise.all(moves))[2]).toBe(true)
  expect(await getReadCursor(db, CHAT, ME)).toMatchObject({ lastReadTs: 9, lastReadMsgId: 'm9' })
  // An equal position is no advance, and NaN must not be stored, since no later comparison with it
  // would be true.
  expect(await advanceReadCursor(db, CHAT, ME, 9, 'same')).toBe(false)
  expect(await advanceReadCursor(db, CHAT, ME, Number.NaN, 'none')).toBe(false)
  otherTab.close()
})

test("counts others' messages after the read cursor as messages arrive, are deleted and are read", async () => {
  await save(message('a', 1), message('b', 2), message('c', 3))
  // Without a read cursor nothing is unread, even though three messages are stored.
  expect(await count()).toBe(0)
  await read(1)
  expect(await count()).toBe(2)

  await save(
    message('d', 4),
    message('mine', 4, { senderAvatarId: ME }),
    message('mine too', 4, { senderAvatarId: 'avatar-me' }),
    message('joined', 4, { type: 'avatar_introduction' }),
  )
  // Only 'd' is added to 'b' and 'c': own messages and introductions do not count.
  expect(await count()).toBe(3)
  await save(message('late', 0), message('between', 2))
  // 'late' lies before the cursor at 1 and 'between' after it, so arrival order does not matter,
  // only time.
  expect(await count()).toBe(4)
  await save(message('x', 5, { type: 'message_delete', targetMessageId: 'b' }))
  // The deletion takes away 'b' and is not itself counted, although it lies after the cursor.
  expect(await count()).toBe(3)
  await read(3)
  // The cursor covers 'c', which lies exactly on it, and leaves 'd'.
  expect(await count()).toBe(1)
  await save(message('e', 6), message('f', 7))
  // This limit is in milliseconds, unlike the cursor. It falls between 'e' at 6 and 'f' at 7, so
  // only 'f' remains.
  await eraseChatBefore(db, CHAT, START + 6500)
  expect(await count()).toBe(1)
  // The offset is 36,600 days, about a hundred years after the other messages, and the count must
  // not include it.
  await save(message('next year', 366 * 86_400 * 100))
  expect(await count()).toBe(1)
  // An avatar that has no read cursor in the chat has no unread messages.
  expect((await countUnread(db, CHAT, ANNA)).count).toBe(0)
})

test('counts only readable messages in a chat that the reader has left', async () => {
  await read(1)
  await save(message('a', 2), message('not for us', 3, { content: '', undecrypted: true }))
  expect(await count()).toBe(2)
  // The last argument marks the reader as having left, which drops the undecrypted row and keeps
  // 'a'.
  expect((await countUnread(db, CHAT, ME, 'avatar-me', true)).count).toBe(1)
})

test("counts a channel's calls only for those who may take part in them", async () => {
  await read(1)
  await save(call('offer', 2, 'missed'), message('news', 3))
  // With Anna as the creator the call is left out and only 'news' counts. Once ME is the creator,
  // both do.
  await db.chats.put({ id: CHAT, type: 'channel', creatorDid: ANNA } as ChatRow)
  expect(await count()).toBe(1)
  await db.chats.update(CHAT, { creatorDid: ME })
  expect(await count()).toBe(2)
})

test('counts each call once, and ignores calls we started or joined', async () => {
  await read(1)
  expect(await count()).toBe(0)
  await save(call('o1', 2, 'missed'), call('e1', 3, 'missed'))
  // This call was offered before the cursor, so Anna's participation after it does not make the
  // call unread.
  await save(call('old', 0, 'before'), call('p', 5, 'before', { type: 'call_participation' }))
  expect(await count()).toBe(1)

  await save(call('o2', 4, 'taken'))
  // The new call counts until ME's own participation arrives, which takes it out again.
  expect(await count()).toBe(2)
  await save(call('p2', 4, 'taken', { type: 'call_participation', senderAvatarId: ME }))
  expect(await count()).toBe(1)
  // The end comes from Anna, but the offer came from one of our identities, so the call is not
  // unread.
  await save(call('o3', 5, 'placed', { senderAvatarId: 'avatar-me' }), call('e3', 6, 'placed'))
  expect(await count()).toBe(1)
})

test('reads only the latest calls for the first count, also one that the user had joined', async () => {
  const day = 86_400
  const participation = { type: 'call_participation', senderAvatarId: ME } as const
  const calls = [
    call('old', 0, 'old'),
    call('entry', 3 * day, 'joined', participation),
    call('end', 3 * day + 3600, 'joined'),
    call('offer', 3 * day + 4000, 'missed'),
  ]
  await save(...calls)
  // Adds log rows of the calls stream for the same ids, with the times of the messages.
  await db.rawEvents.bulkAdd(
    calls.map(({ id, ts, createdAt }) => {
      const time = { timestamp: ts, wallClockTime: createdAt }
      const kind = { streamType: 'calls', envelopeType: 'CO' } as const
      return { id, chatId: CHAT, ...kind, ...time, envelope: '', chunkId: '', materialized: true }
    }),
  )
  // The cursor lies a minute after our entry into 'joined' and before that call's end. The end
  // alone would look like a missed call, so the entry must be read as well.
  await read(3 * day + 60)

  const ids = new Set<string>()
  // Dexie runs this hook for rows it reads and hands on what the hook returns. It is set after
  // saving, so the set collects what the count reads; 'old', three days earlier, must not be in
  // it.
  db.messagesView.hook('reading', (row) => {
    ids.add(row.id)
    return row
  })
  expect(await count()).toBe(1)
  expect([...ids].sort()).toEqual(['end', 'entry', 'offer'])
})

test('does not count a call whose caller went over to another one', async () => {
  await read(1)
  await save(call('o1', 2, 'first'), call('o2', 2, 'second', { senderAvatarId: 'did:boris' }))
  expect(await count()).toBe(2)
  // Replaces the call object of an end row to set who took part; the duration is 0.
  const endOf = (cid: string, ...participants: string[]) => {
    const times = { startedAt: START, durationSec: 0 }
    return {
      call: { cid, chatId: CHAT, initiator: '', media: 'audio' as const, participants, ...times },
    }
  }
  await save(
    call('in', 3, 'second', { type: 'call_participation' }),
    call('e1', 3, 'first', endOf('first', ANNA, 'did:boris')),
  )
  // Anna, who placed 'first', entered Boris's call instead, so only 'second' is still counted.
  expect(await count()).toBe(1)

  // Nobody answers this one.
  await save(call('o3', 4, 'third'), call('e3', 5, 'third', endOf('third', ANNA)))
  // Anna is the only participant and entered no other call, so this one stays missed.
  expect(await count()).toBe(2)

  // Somebody has entered the first one before they heard of its end, and may talk there.
  const entry = { type: 'call_participation', senderAvatarId: 'did:clara' }
  await save(call('late', 6, 'first', entry))
  // Clara's entry makes 'first' count again, next to 'second' and 'third'.
  expect(await count()).toBe(3)
})

// The numbers are the second of Boris's answer, the second of his own call, and the length in the
// first end. In the first case he answers at 36 a call begun at 2, hence 34.
test.each([
  ['answered as the caller hung up, and then calls back', 36, 38, 34],
  ['had called at the same moment, and answered briefly', 3, 2.5, 0],
])('counts a missed call if somebody %s', async (_, answeredAt, calledAt, durationSec) => {
  await read(1)
  const boris = 'did:boris'
  const endAt = (second: number, length: number, participants: string[]) => {
    const times = { startedAt: START + 2000, durationSec: length, endedTs: START + second * 1000 }
    const facts = { cid: 'missed', chatId: CHAT, initiator: '', media: 'audio' as const }
    // The first participant is also the sender, so Anna and Boris each report an end, with
    // different lengths.
    const [senderAvatarId] = participants
    return call(`end ${second}`, second, 'missed', {
      senderAvatarId: senderAvatarId!,
      call: { ...facts, ...times, participants },
    })
  }
  const entry = { type: 'call_participation', senderAvatarId: boris }
  await save(
    call('offer', 2, 'missed'),
    call('answer', answeredAt, 'missed', entry),
    call('other offer', calledAt, 'other', { senderAvatarId: boris }),
    call('other entry', calledAt, 'other', entry),
    endAt(answeredAt + 1, durationSec, [ANNA, boris]),
    endAt(answeredAt + 8, 0, [boris, ANNA]),
  )
  // Boris, not the caller Anna, enters the other call. Anna did not leave hers for it, so both
  // calls count.
  expect(await count()).toBe(2)
})

test('does not count a call again that its caller had left for another one, if a second end arrives', async () => {
  await read(1)
  const end = (second: number, senderAvatarId: string) => {
    const times = { startedAt: START + 2000, durationSec: 0, endedTs: START + second * 1000 }
    const facts = { cid: 'first', chatId: CHAT, initiator: '', media: 'audio' as const }
    const participants = [ANNA, 'did:boris']
    return call(`end ${second}`, second, 'first', {
      senderAvatarId,
      call: { ...facts, ...times, participants },
    })
  }
  await save(
    call('offer', 2, 'first'),
    call('other offer', 2, 'second', { senderAvatarId: 'did:boris' }),
    call('entry', 3, 'second', { type: 'call_participation' }),
    end(4, ANNA),
  )
  // Anna left 'first' for Boris's call, so only 'second' counts.
  expect(await count()).toBe(1)
  await read(5)
  // This end lies after the cursor at 5, but the entry that explains it lies before. The count
  // must still find that entry.
  await save(end(12, 'did:clara'))
  expect(await count()).toBe(0)
})

test('counts every call if two members call each other again and again', async () => {
  await read(1)
  const media = 'audio' as const
  // Anna offers and enters at 10, Boris answers at 11 and the end follows at 11.4, before the next
  // round at 14. Her later entries must not pass for leaving an earlier call.
  const calls = [10, 14, 18].flatMap((second) => {
    const cid = `call ${second}`
    const times = { startedAt: START + (second + 1) * 1000, durationSec: 0 }
    const participants = [ANNA, 'did:boris']
    const entry = { type: 'call_participation' } as const
    return [
      call(`offer ${cid}`, second, cid),
      call(`entry ${cid}`, second, cid, entry),
      call(`answer ${cid}`, second + 1, cid, { ...entry, senderAvatarId: 'did:boris' }),
      call(`end ${cid}`, second + 1.4, cid, {
        call: { cid, chatId: CHAT, initiator: '', media, participants, ...times },
      }),
    ]
  })
  // Saves the newest event first and one at a time, so ends arrive before their answers and
  // offers.
  for (const event of calls.toReversed()) await save(event)
  expect(await count()).toBe(3)
})

test('re-reads only rows that another tab changed, and everything after a failure', async () => {
  await save(...Array.from({ length: 50 }, (_, second) => message(`m${second}`, second)))
  await read(1)
  // Seconds 2 to 49 lie after the cursor, which makes 48.
  expect(await count()).toBe(48)

  const reads = [vi.spyOn(db.messagesView, 'where'), vi.spyOn(db.messagesView, 'bulkGet')]
  await save(message('new', 60))
  // Saving may read messages too, so the spies are cleared to watch the count alone.
  for (const each of reads) each.mockClear()
  expect(await count()).toBe(49)
  // The tab's own write must already be in the kept result, without another query for messages.
  for (const each of reads) expect(each).not.toHaveBeenCalled()

  const otherTab = new ChatTables(db.name)
  const deletion = message('d', 61, { type: 'message_delete', targetMessageId: 'new' })
  await persistMessages(otherTab, [{ message: deletion }])
  // Fails one read only. The next count must not build on the half-finished update, and arrives at
  // 48 without the deleted message.
  vi.spyOn(db.messagesView, 'bulkGet').mockRejectedValueOnce(new Error('closed'))
  await expect(count()).rejects.toThrow('closed')
  expect(await count()).toBe(48)
  await advanceReadCursor(otherTab, CHAT, ME, at(40), 'm40')
  // The other tab's cursor must be noticed as well: seconds 41 to 49 remain.
  expect(await count()).toBe(9)
  otherTab.close()
})
