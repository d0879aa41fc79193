/*
 * Tests the sync storage adapter against a real `ChatDatabase`, which is created for each test and
 * deleted after it. Rows are put in through the database's own methods or straight into its
 * tables, then read back through `storage`. The event log tests share one set of events whose
 * times lie on the edges of a day, in the future and in another chat. The others prepare what they
 * need, and some change it step by step, so the order of their lines matters.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { computeChunkId } from '@/protocol/time'
import type { MessageView, StreamType } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import type { RawEventRow } from '@/storage/schema'
import { spanOfDays, type SyncStorage } from './sync-storage'
import { createSyncStorageAdapter } from './storage-adapter'
import { seatIdOf } from '@/storage/user/identities'

const TEA = 'dev:tea:1'

let db: ChatDatabase
let storage: SyncStorage

beforeEach(() => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  // A random name keeps a test from seeing rows that another one left behind.
  db = new ChatDatabase(`sync-${Math.random()}`)
  storage = createSyncStorageAdapter(db)
})
afterEach(() => db.delete())

/**
 * Builds a complete log row. Chat and stream are taken out of the overrides because the chunk id
 * depends on them too, while other overrides simply replace the defaults at the end.
 */
function event(
  id: string,
  time: string,
  { chatId = TEA, streamType = 'messages' as StreamType, ...rest }: Partial<RawEventRow> = {},
): RawEventRow {
  const wallClockTime = new Date(time)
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

const idsOf = async (rows: Promise<{ id: string }[]>) => (await rows).map(({ id }) => id)

describe('event log queries', () => {
  const NEXT_YEAR = new Date(Date.now() + 365 * 86_400_000).toISOString()

  // `b` and `a` share the last millisecond of a day and are saved in reverse order of id, to show
  // how ties are sorted. Only `d` has a `syncedAt`.
  beforeEach(() =>
    db.saveRawEventsTracked([
      event('c', '2024-05-01T00:00:00Z'),
      event('b', '2024-05-01T23:59:59.999Z'),
      event('a', '2024-05-01T23:59:59.999Z'),
      event('d', '2024-05-02T00:00:00Z', { syncedAt: new Date() }),
      event('j', '2024-05-02T00:00:01Z', { streamType: 'membership' }),
      event('future', NEXT_YEAR),
      event('other', '2024-05-01T00:00:00Z', { chatId: 'dev:other:1' }),
    ]),
  )

  it('reads events by day in time order', async () => {
    const days = ['2024-05-01', '2024-05-03'].map((day) => ({
      streamType: 'messages' as const,
      ...spanOfDays(day),
    }))
    // `a` comes before `b` although it was saved later, because the index sorts equal times by id.
    // `d`, at midnight, already belongs to the next day.
    expect(await storage.readSpans(TEA, days)).toEqual([
      { ids: ['c', 'a', 'b'], newest: Date.parse('2024-05-01T23:59:59.999Z') },
      { ids: [], newest: 0 },
    ])
    expect(await idsOf(storage.getRawEventsIn(TEA, days[0]!, 2))).toEqual(['c', 'a'])
    // `j` is first despite its late time, since marks are sorted by stream and "membership" comes
    // before "messages".
    expect((await storage.getEventMarks(TEA))[0]).toEqual({
      id: 'j',
      streamType: 'membership',
      at: Date.parse('2024-05-02T00:00:01Z'),
    })
  })

  it('ignores events dated in the future', async () => {
    const latest = Date.parse('2024-05-02T00:00:01Z')
    expect(await storage.getLatestEventTimestamp(TEA)).toBe(latest)
    // `d` is one second older than `j`, which is in the membership stream.
    expect(await storage.getLatestEventTimestamp(TEA, 'messages')).toBe(latest - 1000)
    expect(await storage.getLatestEventTimestamp(TEA, 'media')).toBeNull()
    // `j` is newer but has no `syncedAt`, so `d` is the newest received event.
    expect(await storage.getLatestReceivedEventTimestamp(TEA)).toBe(latest - 1000)
    // `d` lies exactly on the bound, which is included.
    expect(await idsOf(storage.getEventsSince(TEA, latest - 1000))).toEqual(['d', 'j'])
    expect(await idsOf(storage.getEventsSince(TEA, 0, 2))).toEqual(['c', 'a'])
  })

  it('looks up and counts events within one chat', async () => {
    expect(await idsOf(storage.getRawEventsByIds(TEA, ['a', 'other']))).toEqual(['a'])
    // Unlike the lookup of rows, this one finds ids in any chat.
    expect(await storage.getLoggedIds(['a', 'other', 'new'])).toEqual(new Set(['a', 'other']))
    // The future event counts: five of the past and that one make 6.
    expect(await storage.countEvents(TEA)).toBe(6)
    // These are `d`, exactly at the bound, `j` and the future event.
    expect(await storage.countEvents(TEA, new Date('2024-05-02'))).toBe(3)
  })

  it('logs only new events within retention and returns those still pending', async () => {
    // Makes `b` an event that is logged but not yet applied, so it must be returned when offered
    // again.
    await storage.updateRawEvents([{ id: 'b', materialized: false }])
    // Covers an applied event, an unapplied one, a new one offered twice, and an id that another
    // chat already uses.
    const offered = ['a', 'b', 'new', 'new', 'other'].map((id) => event(id, '2024-05-01T08:00:00Z'))
    const old = event('old', '2023-01-01T00:00:00Z')
    // Puts the start of the kept history after the time of `old`.
    db.horizonMsOfChat = () => Date.parse('2024-01-01')
    expect(await idsOf(db.logRawEventsIfAbsent([...offered, old]))).toEqual(['new', 'b'])
    // The row was offered as materialized, but is logged as still to be applied.
    expect(await db.rawEvents.get('new')).toMatchObject({ materialized: false, pending: 1 })
    expect(await db.rawEvents.get('old')).toBeUndefined()
    expect((await db.rawEvents.get('other'))!.chatId).toBe('dev:other:1')
    const [{ chunkId }] = offered as [RawEventRow]
    // The day had `a`, `b` and `c`, and `new` is added once despite its duplicate, which makes 4.
    expect(await db.chunkCache.get(chunkId)).toMatchObject({ count: 4, dirty: true })
  })
})

it('knows which messages were edited or deleted', async () => {
  const message = (id: string, rest: Partial<MessageView> = {}) =>
    ({ id, chatId: TEA, ...rest }) as MessageView
  await db.messagesView.bulkPut([
    message('as sent'),
    message('edited', { isEdited: true }),
    message('gone', { isDeleted: true }),
  ])
  // "join" has no message row, and "as sent" has one without either flag. Both must be left out.
  const changed = await storage.getChangedMessages(['join', 'as sent', 'edited', 'gone'])
  expect(changed).toEqual(new Set(['edited', 'gone']))
})

it('does not overwrite a day’s digest if the day changed after it was read', async () => {
  await db.saveRawEvent(event('a', '2024-05-01T00:00:00Z'))
  const [read] = await storage.getChunkCachesForChat(TEA)
  // Stands for a digest calculated from the first reading, when the day had one event.
  const clean = { ...read!, hash: 'digest', dirty: false, updatedAt: new Date() }
  // Changes the stored day after it was read, so the write that follows must be skipped.
  await db.saveRawEvent(event('b', '2024-05-01T00:00:01Z'))
  await storage.replaceChunkCaches([read!], [clean])
  const [again] = await storage.getChunkCachesForChat(TEA)
  expect(again).toMatchObject({ count: 2, dirty: true })
  // With a fresh reading the stored row matches, and the same write goes through.
  await storage.replaceChunkCaches([again!], [{ ...clean, count: 2 }])
  expect(await db.chunkCache.get(clean.id)).toMatchObject({ count: 2, dirty: false })
})

it('stores the digest of a day that had none', async () => {
  await db.saveRawEvent(event('a', '2024-05-01T00:00:00Z'))
  const [day] = await storage.getChunkCachesForChat(TEA)
  // Leaves the events but no digest, so the day is absent both from the table and from the empty
  // `read` list.
  await db.chunkCache.clear()
  await storage.replaceChunkCaches([], [day!])
  expect(await storage.getChunkCachesForChat(TEA)).toEqual([day])
})

it('returns the active or newest seat, and the chat’s access state', async () => {
  // `day` serves as part of the id and as a time in milliseconds. Only the order of the values
  // matters.
  const seat = (key: string, day: number, isActive: boolean) => ({
    id: seatIdOf(TEA, 'did:boris', day),
    chatId: TEA,
    avatarId: 'boris',
    avatarDid: 'did:boris',
    hotPublicKey: key,
    isActive,
    introducedAt: new Date(day),
  })
  await db.chatIntroductions.bulkAdd([seat('new', 3, false), seat('old', 1, false)])
  expect(await storage.getChatIntroduction(TEA, 'did:boris')).toMatchObject({ hotPublicKey: 'new' })
  // This seat is older than the closed one of day 3, but being active takes precedence.
  await db.chatIntroductions.add(seat('active', 2, true))
  expect(await storage.getChatIntroduction(TEA, 'did:boris')).toMatchObject({
    hotPublicKey: 'active',
  })

  expect(await storage.getChatAccessState(TEA)).toBeUndefined()
  await db.chats.put({ id: TEA, type: 'group', encryptionMode: 'basic' } as never)
  // A chat row without an `inviteMode` gives no access state yet.
  expect(await storage.getChatAccessState(TEA)).toBeUndefined()
  await db.chats.update(TEA, { inviteMode: 'closed', participation: { state: 'leaving' } })
  expect(await storage.getChatAccessState(TEA)).toEqual({ cls: 'shared-key', invite: 'closed' })
  expect(await storage.getChatParticipation(TEA)).toBe('leaving')
})

it('forgets that a retention rule erased history once that is back, unless the rule still holds', async () => {
  const erased = { retentionErasedUntilMs: 1, lacksHistory: true }
  const kept = { id: 'dev:kept:1', ...erased, retention: { horizonDays: 30 } }
  await db.chats.bulkPut([{ id: TEA, ...erased }, kept] as never)
  for (const id of [TEA, kept.id]) await storage.setLacksHistory(id, false)
  expect(await db.chats.get(TEA)).toEqual({ id: TEA, lacksHistory: false })
  // The 30-day rule still applies, so the mark of what was erased stays and only `lacksHistory`
  // changes.
  expect(await db.chats.get(kept.id)).toEqual({ ...kept, lacksHistory: false })
})

it('waits for the latest events of a restored chat, but not for ever', async () => {
  const day = 86_400_000
  const [now, old] = [Date.now(), new Date(Date.now() - 3 * day).toISOString()]
  const chat = { activeUntil: now - day, restoredAt: now }
  // A chat without restore data has nothing to wait for.
  await db.chats.put({ id: TEA } as never)
  expect(await storage.lacksLatest(TEA)).toBe(false)
  await db.chats.put({ id: TEA, ...chat } as never)
  // Neither event may end the wait: one is two days older than the last activity, the other was
  // written after the restore.
  await db.saveRawEvent(event('old', old))
  await db.saveRawEvent(event('written here', new Date(now + 1).toISOString()))
  expect(await storage.lacksLatest(TEA)).toBe(true)
  // The restore is now 8 days ago, past the patience of 7 days, so the wait ends although nothing
  // has arrived.
  await db.chats.update(TEA, { restoredAt: now - 8 * day, activeUntil: now - 9 * day })
  expect(await storage.lacksLatest(TEA)).toBe(false)
  await db.chats.update(TEA, chat)
  // The event's own time stays three days back, but its message is placed at the last activity.
  // That alone must end the wait.
  const bySlowClock = { id: 'old', chatId: TEA, pos: chat.activeUntil * 1000 }
  await db.messagesView.add(bySlowClock as never)
  expect(await storage.lacksLatest(TEA)).toBe(false)
  // Removes the message, so that the last check can succeed only through the log.
  await db.messagesView.clear()
  await db.saveRawEvent(event('latest', new Date(chat.activeUntil).toISOString()))
  expect(await storage.lacksLatest(TEA)).toBe(false)
})
