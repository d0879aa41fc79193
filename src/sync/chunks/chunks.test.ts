/*
 * Pins down the digests that members compare and the cache that holds them. Three events of one
 * UTC day feed both the chunk hash and the hourly digests, and expected values are built directly
 * with sha256Hex, so a changed field order or separator fails here. The cache test runs on fake
 * time, which is undone after each test.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { sha256Hex } from '@/protocol/encoding'
import {
  ChunkHashCache,
  computeChunkHash,
  computeHourHashes,
  computeMerkleRoot,
  idSetDigest,
} from './chunks'

const CHAT = 'dev:tea:1'
const event = (id: string, time: string) => ({
  id,
  envelope: `{"id":"${id}"}`,
  wallClockTime: new Date(`2024-05-01T${time}Z`),
})
/**
 * Two events share hour 10, while the last falls in the final second of the day and must still
 * land in hour 23.
 */
const tea = [event('a', '10:00:00'), event('b', '10:30:00'), event('c', '23:59:59')]
afterEach(() => void vi.useRealTimers())

it('hashes a chunk’s position, events and predecessor', async () => {
  const merkleRoot = await computeMerkleRoot(tea)
  const place = { chatId: CHAT, streamType: 'messages', date: '2024-05-01', seq: 0 } as const
  const eventIds = tea.map(({ id }) => id)
  const chunk = { id: 'chunk', ...place, eventIds, merkleRoot, previousChunkHash: null }
  const hash = computeChunkHash(chunk)
  // Every member must hash exactly this string.
  const text = `{"id":"chunk","chatId":"${CHAT}","streamType":"messages","date":"2024-05-01","seq":0,"eventIds":["a","b","c"],"merkleRoot":"${merkleRoot}","previousChunkHash":null}`
  expect(hash).toBe(sha256Hex(text))
  const others = [
    { ...chunk, seq: 1 },
    { ...chunk, previousChunkHash: hash },
    { ...chunk, merkleRoot: await computeMerkleRoot(tea.slice(1)) },
  ]
  // Each variant changes one field, so four distinct hashes show that sequence number, predecessor
  // and Merkle root all count.
  expect(new Set([hash, ...others.map(computeChunkHash)]).size).toBe(4)
})

it('computes id-set and hourly digests from event ids, regardless of order', () => {
  expect(idSetDigest([])).toBe('')
  expect(idSetDigest(['b', 'a'])).toBe(sha256Hex('a:b'))
  const marks = tea.map(({ id, wallClockTime }) => ({ id, at: wallClockTime.getTime() }))
  expect(computeHourHashes(marks)).toEqual({
    10: { n: 2, h: idSetDigest(['a', 'b']) },
    23: { n: 1, h: idSetDigest(['c']) },
  })
})

it('expires cached digests after five minutes and invalidates them by chat or stream', () => {
  vi.useFakeTimers()
  const cache = new ChunkHashCache()
  // The third id also starts with the text of CHAT, but a 2 follows where the invalidated prefix
  // has a colon, so it must survive.
  for (const id of [`${CHAT}:messages:x`, `${CHAT}:media:x`, `${CHAT}2:messages:x`])
    cache.set(id, 'h', 1)
  cache.invalidateChatStream(CHAT, 'media')
  expect(cache.size()).toBe(2)
  cache.invalidateChat(CHAT)
  expect(cache.getChunkIds()).toEqual([`${CHAT}2:messages:x`])
  // An entry aged exactly 300,000 ms is still returned; one more millisecond expires it.
  vi.advanceTimersByTime(300_000)
  expect(cache.get(`${CHAT}2:messages:x`)).toEqual({ hash: 'h', count: 1 })
  vi.advanceTimersByTime(1)
  expect(cache.get(`${CHAT}2:messages:x`)).toBeNull()
})
