import { afterEach, describe, expect, it, vi } from 'vitest'
import { sha256Hex } from '@/protocol/encoding'
import {
  ChunkBuilder,
  ChunkHashCache,
  computeHourHashes,
  idSetDigest,
  isChunkConfirmed,
  verifyChunk,
} from './chunks'

const CHAT = 'dev:tea:1'
const event = (id: string, time: string) => ({
  id,
  envelope: `{"id":"${id}"}`,
  wallClockTime: new Date(`2024-05-01T${time}Z`),
})
const tea = [event('a', '10:00:00'), event('b', '10:30:00'), event('c', '23:59:59')]
const builderOf = (events: typeof tea, seq = 0, previous: string | null = null) => {
  const builder = new ChunkBuilder(CHAT, 'messages', '2024-05-01', seq, previous)
  for (const each of events) builder.addRawEvent(each)
  return builder
}

afterEach(() => void vi.useRealTimers())

describe('chunks', () => {
  it('hashes the position, the events and the previous chunk’s hash', async () => {
    const chunk = await builderOf(tea).finalize()
    const { id, merkleRoot, hash } = chunk
    expect(id).toBe('dev:tea:1:messages:2024-05-01:0')
    // Every member must hash exactly this string.
    const text = `{"id":"${id}","chatId":"${CHAT}","streamType":"messages","date":"2024-05-01","seq":0,"eventIds":["a","b","c"],"merkleRoot":"${merkleRoot}","previousChunkHash":null}`
    expect(hash).toBe(sha256Hex(text))
    const others = await Promise.all([
      builderOf(tea, 1).finalize(),
      builderOf(tea, 0, hash).finalize(),
      builderOf(tea.slice(1)).finalize(),
    ])
    expect(new Set([hash, ...others.map((other) => other.hash)]).size).toBe(4)
    await expect(builderOf([]).finalize()).rejects.toThrow('Cannot finalize empty chunk')
  })

  it('detects missing, reordered or altered events and an altered chunk', async () => {
    const chunk = await builderOf(tea).finalize()
    const changed = [{ ...tea[0]!, envelope: '{}' }, ...tea.slice(1)]
    const check = async (events: typeof tea, damaged = chunk) => {
      const verdict = await verifyChunk(damaged, events)
      return verdict.valid || verdict.error
    }
    expect(await check(tea)).toBe(true)
    expect(await check(tea.slice(1))).toBe('Event count mismatch: expected 3, got 2')
    expect(await check([...tea].reverse())).toBe('Event ID mismatch at index 0')
    expect(await check(changed)).toBe('Merkle root mismatch')
    expect(await check(tea, { ...chunk, seq: 1 })).toBe('Chunk hash mismatch')
  })

  it('closes a chunk when it is full or the day changes', async () => {
    const builder = builderOf(tea)
    expect(builder.shouldClose(new Date('2024-05-01T23:59:59.999Z'))).toBe(false)
    expect(builder.shouldClose(new Date('2024-05-02T00:00:00Z'))).toBe(true)
    expect(builderOf(Array.from({ length: 1000 }, () => tea[0]!)).shouldClose()).toBe(true)

    const chunk = await builder.finalize()
    const next = await builder.createNextBuilder(chunk).addRawEvent(tea[0]!).finalize()
    expect(next).toMatchObject({ seq: 1, previousChunkHash: chunk.hash })
    const morning = builder.createNextBuilder(chunk, '2024-05-02').addRawEvent(tea[0]!)
    expect(await morning.finalize()).toMatchObject({ seq: 0, previousChunkHash: chunk.hash })
  })

  it('counts only confirmations that match the chunk’s hash', () => {
    const by = (hash: string) => ({ participantDid: hash, hash, signature: '', timestamp: 0 })
    const confirmed = (...hashes: string[]) =>
      isChunkConfirmed({ status: 'closed', hash: 'own', confirmations: hashes.map(by) })
    expect(confirmed('own', 'other', 'own')).toBe(true)
    expect(confirmed('other', 'other', 'own')).toBe(false)
  })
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
  for (const id of [`${CHAT}:messages:x`, `${CHAT}:media:x`, `${CHAT}2:messages:x`])
    cache.set(id, 'h', 1)
  cache.invalidateChatStream(CHAT, 'media')
  expect(cache.size()).toBe(2)
  cache.invalidateChat(CHAT)
  expect(cache.getChunkIds()).toEqual([`${CHAT}2:messages:x`])
  vi.advanceTimersByTime(300_000)
  expect(cache.get(`${CHAT}2:messages:x`)).toEqual({ hash: 'h', count: 1 })
  vi.advanceTimersByTime(1)
  expect(cache.get(`${CHAT}2:messages:x`)).toBeNull()
})
