/*
 * Checks how raw events are packed into chunks and how these are numbered, linked and confirmed.
 * Events enter through `onRawEvent` and wait in an open chunk, which is saved when it is full,
 * when an event of another day arrives or when a test closes it. Each test has a database with a
 * random name, so none sees the chunks of another.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { StreamType } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import type { RawEventRow } from '@/storage/schema'
import { ChunkManager } from './chunk-manager'

const TEA = 'dev:tea:1'

let db: ChatDatabase
let manager: ChunkManager

beforeEach(() => {
  db = new ChatDatabase(`chunks-${Math.random()}`)
  manager = new ChunkManager({ db })
})
afterEach(() => db.delete())

const event = (id: string, time: string, streamType: StreamType = 'messages') =>
  ({
    id,
    chatId: TEA,
    streamType,
    envelope: `{"id":"${id}"}`,
    wallClockTime: new Date(time),
  }) as RawEventRow

/**
 * All calls start before any has finished, so keeping the events in order is up to the manager.
 */
const log = (...events: RawEventRow[]) => Promise.all(events.map(manager.onRawEvent))
const places = async () =>
  (await manager.getChunksForChat(TEA)).map(({ date, seq, eventsCount }) => [
    date,
    seq,
    eventsCount,
  ])

it('closes a chunk at 1000 events and links the next one to its hash', async () => {
  const day = Array.from({ length: 1001 }, (_, at) => event(`e${at}`, '2024-05-01T08:00:00Z'))
  await log(...day)
  expect(await places()).toEqual([['2024-05-01', 0, 1000]])
  expect(manager.getOpenChunkInfo(TEA)).toEqual({ eventCount: 1, date: '2024-05-01' })
  // All 1001 events are now in the table, but only the one outside the closed chunk counts as
  // buffered.
  await db.rawEvents.bulkPut(day)
  expect(await manager.getBufferedRawEvents(TEA)).toMatchObject([{ id: 'e1000' }])

  await log(event('next', '2024-05-02T00:00:00Z'), event('j', '2024-05-02T00:00:00Z', 'membership'))
  await manager.closeAllChunks()
  const chunks = await manager.getChunksForStream(TEA, 'messages')
  // Numbers start again at 0 each day and in each stream, while the hash links run on across days.
  expect(chunks.map(({ seq }) => seq)).toEqual([0, 1, 0])
  expect(chunks.map((chunk) => chunk.previousChunkHash)).toEqual([
    null,
    chunks[0]!.hash,
    chunks[1]!.hash,
  ])
  expect(await manager.verifyChunkIntegrity(chunks[0]!, day.slice(0, 1000))).toEqual({
    valid: true,
  })
  expect(await manager.getChunksForStream(TEA, 'membership')).toMatchObject([{ seq: 0 }])
})

it('adds new chunks for late events instead of overwriting that day’s, even after a reload', async () => {
  await log(
    event('a', '2024-05-01T23:59:58Z'),
    event('b', '2024-05-02T00:00:01Z'),
    event('late', '2024-05-01T23:59:59Z'),
    event('c', '2024-05-02T00:00:02Z'),
  )
  // The changes of day have saved a, b and late, but c was still open and goes with the old
  // manager. The new one must learn from the database that numbers 0 and 1 of May 1 are taken.
  manager = new ChunkManager({ db })
  await log(event('later', '2024-05-01T23:59:59Z'))
  await manager.closeCurrentChunk(TEA)
  expect(await places()).toEqual([
    ['2024-05-01', 0, 1],
    ['2024-05-01', 1, 1],
    ['2024-05-01', 2, 1],
    ['2024-05-02', 0, 1],
  ])
})

it('keeps buffered events when saving a chunk fails', async () => {
  await log(event('a', '2024-05-01T08:00:00Z'))
  vi.spyOn(db, 'saveChunk').mockRejectedValueOnce(new Error('full'))
  // The arrival of b closes the chunk of a, and that save fails once. Neither may be lost: c
  // triggers the save again and then shares a chunk with b.
  await expect(log(event('b', '2024-05-02T08:00:00Z'))).rejects.toThrow('full')
  await log(event('c', '2024-05-02T08:00:01Z'))
  await manager.closeAllChunks()
  expect(await places()).toEqual([
    ['2024-05-01', 0, 1],
    ['2024-05-02', 0, 2],
  ])
  expect(await manager.closeCurrentChunk(TEA)).toBeNull()
})

it('confirms a chunk after two distinct members confirm it, not one member twice', async () => {
  await log(event('a', '2024-05-01T08:00:00Z'))
  const { id, hash } = (await manager.closeCurrentChunk(TEA))!
  const confirm = (participantDid: string) =>
    manager.addConfirmation(id, { participantDid, hash, signature: '', timestamp: 0 })
  // Reads the list before any confirmation, so that a later read would reveal a status remembered
  // from here.
  await manager.getChunksForStream(TEA, 'messages')
  const status = async () => (await manager.getChunksForStream(TEA, 'messages'))[0]!.status
  await confirm('boris')
  await confirm('boris')
  expect(await status()).toBe('closed')
  await confirm('vera')
  expect(await status()).toBe('confirmed')
  expect(await manager.getChunk(id)).toMatchObject({ status: 'confirmed' })
  // They alone have x, and the shared chunk has another hash there, so it is different rather than
  // missing.
  const theirs = new Map([
    ['x', hash],
    [id, 'other'],
  ])
  expect(await manager.findDifferences(TEA, theirs)).toEqual({
    missingLocally: ['x'],
    missingRemotely: [],
    different: [id],
  })
})
