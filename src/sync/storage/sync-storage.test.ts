import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { computeChunkId } from '@/protocol/time'
import type { StreamType } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import type { RawEventRow } from '@/storage/schema'
import { spanOfDays } from './sync-storage'
import { createSyncStorageAdapter, type SyncStorageAdapter } from './storage-adapter'
import { seatIdOf } from '@/storage/user/identities'

const TEA = 'dev:tea:1'

let db: ChatDatabase
let storage: SyncStorageAdapter

beforeEach(() => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  db = new ChatDatabase(`sync-${Math.random()}`)
  storage = createSyncStorageAdapter(db)
})
afterEach(() => db.delete())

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

  beforeEach(() =>
    storage.saveRawEvents([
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
    expect(await storage.readSpans(TEA, days)).toEqual([
      { ids: ['c', 'a', 'b'], newest: Date.parse('2024-05-01T23:59:59.999Z') },
      { ids: [], newest: 0 },
    ])
    expect(await idsOf(storage.getRawEventsIn(TEA, days[0]!, 2))).toEqual(['c', 'a'])
    const range = ['2024-05-01', '2024-05-02'] as const
    expect(await idsOf(storage.getRawEventsByDateRange(TEA, 'messages', ...range))).toEqual([
      'c',
      'a',
      'b',
      'd',
    ])
    expect((await storage.getEventMarks(TEA))[0]).toEqual({
      id: 'j',
      streamType: 'membership',
      at: Date.parse('2024-05-02T00:00:01Z'),
    })
    expect((await storage.getAllEventDates(TEA)).slice(0, 2)).toEqual([...range])
    expect(await storage.getEventDates(TEA, 'membership')).toEqual(['2024-05-02'])
  })

  it('ignores events dated in the future', async () => {
    const latest = Date.parse('2024-05-02T00:00:01Z')
    expect(await storage.getLatestEventTimestamp(TEA)).toBe(latest)
    expect(await storage.getLatestEventTimestamp(TEA, 'messages')).toBe(latest - 1000)
    expect(await storage.getLatestEventTimestamp(TEA, 'media')).toBeNull()
    expect(await storage.getLatestReceivedEventTimestamp(TEA)).toBe(latest - 1000)
    expect(await idsOf(storage.getEventsSince(TEA, latest - 1000))).toEqual(['d', 'j'])
    expect(await idsOf(storage.getEventsSince(TEA, 0, 2))).toEqual(['c', 'a'])
  })

  it('pages, looks up and counts events within one chat', async () => {
    expect(await idsOf(storage.getRawEvents(TEA, { offset: 4, limit: 5 }))).toEqual(['j', 'future'])
    expect(await idsOf(storage.getRawEventsByIds(TEA, ['a', 'other']))).toEqual(['a'])
    expect(await storage.getLoggedIds(['a', 'other', 'new'])).toEqual(new Set(['a', 'other']))
    expect(await storage.countEvents(TEA)).toBe(6)
    expect(await storage.countEvents(TEA, new Date('2024-05-02'))).toBe(3)
  })

  it('logs only new events within retention and returns those still pending', async () => {
    await storage.updateRawEvents([{ id: 'b', materialized: false }])
    const offered = ['a', 'b', 'new', 'new', 'other'].map((id) => event(id, '2024-05-01T08:00:00Z'))
    const old = event('old', '2023-01-01T00:00:00Z')
    db.horizonMsOfChat = () => Date.parse('2024-01-01')
    expect(await idsOf(storage.logRawEvents([...offered, old]))).toEqual(['new', 'b'])
    expect(await storage.getRawEvent('new')).toMatchObject({ materialized: false, pending: 1 })
    expect(await storage.getRawEvent('old')).toBeUndefined()
    expect((await storage.getRawEvent('other'))!.chatId).toBe('dev:other:1')
    const [{ chunkId }] = offered as [RawEventRow]
    expect(await storage.getChunkCache(chunkId)).toMatchObject({ count: 4, dirty: true })
  })
})

it('does not overwrite a day’s digest if the day changed after it was read', async () => {
  await storage.saveRawEvent(event('a', '2024-05-01T00:00:00Z'))
  const [read] = await storage.getChunkCachesForChat(TEA)
  const clean = { ...read!, hash: 'digest', dirty: false, updatedAt: new Date() }
  await storage.saveRawEvent(event('b', '2024-05-01T00:00:01Z'))
  await storage.replaceChunkCaches([read!], [clean])
  const [again] = await storage.getChunkCachesForChat(TEA)
  expect(again).toMatchObject({ count: 2, dirty: true })
  await storage.replaceChunkCaches([again!], [{ ...clean, count: 2 }])
  expect(await storage.getChunkCache(clean.id)).toMatchObject({ count: 2, dirty: false })
})

it('stores the digest of a day that had none', async () => {
  await storage.saveRawEvent(event('a', '2024-05-01T00:00:00Z'))
  const [day] = await storage.getChunkCachesForChat(TEA)
  await db.chunkCache.clear()
  await storage.replaceChunkCaches([], [day!])
  expect(await storage.getChunkCachesForChat(TEA)).toEqual([day])
})

it('finds the latest chunk by date and sequence number rather than by id', async () => {
  const chunk = (date: string, seq: number) => ({
    id: `${TEA}:messages:${date}:${seq}`,
    chatId: TEA,
    streamType: 'messages' as const,
    date,
    seq,
    status: 'closed',
    hash: 'hash',
    merkleRoot: 'root',
    eventCount: 3,
    previousChunkId: null,
    createdAt: new Date(),
  })
  const places = [
    ['2024-05-01', 99],
    ['2024-05-02', 9],
    ['2024-05-02', 10],
  ] as [string, number][]
  for (const [date, seq] of places) await storage.saveChunk(chunk(date, seq))
  expect(await storage.getLatestChunk(TEA, 'messages')).toMatchObject({
    ...chunk('2024-05-02', 10),
    createdAt: expect.any(Date),
    closedAt: expect.any(Date),
  })
  expect(await storage.getLatestChunk(TEA, 'media')).toBeUndefined()
})

it('returns the active or newest seat, and the chat’s access state', async () => {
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
  await db.chatIntroductions.add(seat('active', 2, true))
  expect(await storage.getChatIntroduction(TEA, 'did:boris')).toMatchObject({
    hotPublicKey: 'active',
  })

  expect(await storage.getChatAccessState(TEA)).toBeUndefined()
  await db.chats.put({ id: TEA, type: 'group', encryptionMode: 'basic' } as never)
  expect(await storage.getChatAccessState(TEA)).toBeUndefined()
  await db.chats.update(TEA, { inviteMode: 'closed', participation: { state: 'leaving' } })
  expect(await storage.getChatAccessState(TEA)).toEqual({ cls: 'shared-key', invite: 'closed' })
  expect(await storage.getChatParticipation(TEA)).toBe('leaving')
})

it('reads pools and chunk hashes, and rejects saving pools or seats', async () => {
  const pool = { id: 'pool', slug: 'dev', name: 'Dev', serverUrl: 'ws://relay/ws' }
  await db.pools.add({ ...pool, poolKey: 'secret', createdAt: new Date() })
  expect(await storage.getPools()).toEqual([{ ...pool, key: 'secret' }])
  await expect(storage.savePool(pool)).rejects.toThrow('пул dev из ядра не записан')
  await expect(storage.saveChatIntroduction({ avatarDid: 'did:boris' })).rejects.toThrow(
    'место did:boris из ядра не записано',
  )
  await storage.deletePool('pool')
  expect(await storage.getPools()).toEqual([])

  const place = { chatId: TEA, streamType: 'messages' as const, date: '2024-05-01', hash: 'hash' }
  const events = { eventIds: ['a', 'b'], eventsCount: 2, merkleRoot: 'root' }
  await db.saveChunk({ id: 'chunk', ...place, seq: 0, ...events, status: 'closed' } as never)
  expect(await storage.getChunkHashes(TEA, 'messages')).toMatchObject([
    { id: 'chunk', ...place, count: 2, lastEventId: 'b' },
  ])
  await storage.deleteChunkHashes(TEA)
  expect(await storage.getChunksForChat(TEA)).toEqual([])
})
