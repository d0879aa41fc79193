/*
 * These tests drive the start, the delayed sweep and the stop of message search through the real
 * module, with spies on the shared index. The module keeps its started flag, timer and two status
 * refs between tests, so each test has to end stopped. Time is moved by hand, while `until` waits
 * for the asynchronous sweep to clear the building flag.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { db } from '@/storage/database'
import { storagePorts } from '@/storage/ports'
import { messageSearchIndex } from './message-index'
import {
  searchIndexBuilding,
  searchIndexFailed,
  startMessageSearch,
  stopMessageSearch,
} from './start'
import { until } from '@test/support/until'

afterEach(() => {
  // Clears the started flag too; otherwise the next test's start would return at once.
  stopMessageSearch()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('starts only once, and sweeps when the page is idle', async () => {
  // Only `setTimeout` is faked, so other timing functions stay real.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const sweep = vi.spyOn(messageSearchIndex, 'sweepAll')
  await startMessageSearch()
  await startMessageSearch()
  expect(searchIndexBuilding.value).toBe(true)
  expect(sweep).not.toHaveBeenCalled()
  // Covers both steps of the wait: the start's timer with delay 0, and the 1500 ms fallback that
  // follows it where `requestIdleCallback` does not exist.
  vi.advanceTimersByTime(1500)
  await until(() => expect(searchIndexBuilding.value).toBe(false))
  expect(sweep).toHaveBeenCalledOnce()
})

test('reports a failed start and allows a retry', async () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  // Rejects once only, so the second start reaches the real method.
  vi.spyOn(messageSearchIndex, 'ensureVersion').mockRejectedValueOnce(new Error('closed'))
  await startMessageSearch()
  expect(logged).toHaveBeenCalledOnce()
  expect([searchIndexFailed.value, searchIndexBuilding.value]).toEqual([true, false])
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  await startMessageSearch()
  expect([searchIndexFailed.value, searchIndexBuilding.value]).toEqual([false, true])
  vi.advanceTimersByTime(1500)
  await until(() => expect(searchIndexBuilding.value).toBe(false))
})

test('reports a sweep that has failed, after which the index is not complete', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.spyOn(messageSearchIndex, 'sweepAll').mockRejectedValueOnce(new Error('disk full'))
  await startMessageSearch()
  vi.advanceTimersByTime(1500)
  await until(() => expect(searchIndexBuilding.value).toBe(false))
  expect(searchIndexFailed.value).toBe(true)
})

test('does not index when a local node handles search', async () => {
  const attach = vi.spyOn(messageSearchIndex, 'attach')
  storagePorts.fill({ node: () => ({ tellAutoDownload: async () => ({ ok: true }) }) })
  await startMessageSearch()
  // The ports outlive this test, so the node is taken out again for the next ones.
  storagePorts.fill({ node: () => null })
  expect(attach).not.toHaveBeenCalled()
  expect([searchIndexFailed.value, searchIndexBuilding.value]).toEqual([false, false])
})

test('first lets a large account catch up, unless its index is not complete', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const sweep = vi.spyOn(messageSearchIndex, 'sweepAll')
  const isComplete = vi.spyOn(messageSearchIndex, 'isComplete').mockResolvedValue(false)
  // 300 chats are above the threshold of 50, so only `isComplete` decides between no delay and 60
  // seconds.
  vi.spyOn(db.chats, 'count').mockResolvedValue(300)
  const sweepsSoon = async () => {
    await startMessageSearch()
    vi.advanceTimersByTime(1500)
    await until(() => expect(searchIndexBuilding.value).toBe(false))
    return sweep.mock.calls.length > 0
  }
  expect(await sweepsSoon()).toBe(true)
  stopMessageSearch()
  sweep.mockClear()
  isComplete.mockResolvedValue(true)
  // With a delayed sweep the building flag is false from the start, so the wait inside ends at
  // once.
  expect(await sweepsSoon()).toBe(false)
  // Together with the 1500 ms already advanced this makes 61,500 ms: 60,000 for the delay and 1500
  // for the idle fallback.
  vi.advanceTimersByTime(60_000)
  await until(() => expect(sweep).toHaveBeenCalledOnce())
})
