/*
 * Checks on a fake clock when the batched and serial builders build, deliver or drop a result.
 * Both tests bump a counter that a slow build reads as it starts, so a delivered number tells how
 * many changes that build had seen.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { sleep } from '@/base/sleep'
import { createBatchedViewBuilder, createSerialViewBuilder } from './view-builder'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

test('batches changes into one build and waits for the gap after each delivery', async () => {
  const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
  const delivered: number[] = []
  let state = 0
  // Each build takes 50 ms.
  const build = async () => {
    const read = state
    await sleep(50)
    return read
  }
  const builds = createBatchedViewBuilder('chats', 80, build, (value) => delivered.push(value))
  const change = () => {
    state++
    builds.start()
  }
  await pass(10)
  change()
  await pass(40)
  expect(delivered).toEqual([0])
  change()
  await pass(70)
  change()
  // The change made at 10 ms arms the timer once the first build ends at 50 ms. The second build
  // therefore runs from 130 to 180 ms and still sees the change made at 120 ms.
  await pass(59)
  expect(delivered).toEqual([0])
  await pass(1)
  expect(delivered).toEqual([0, 3])

  change()
  await pass(100)
  builds.stop()
  // The build begun at 260 ms is still running here, and its result must be dropped.
  change()
  await pass(1000)
  expect(delivered).toEqual([0, 3])
  expect(vi.getTimerCount()).toBe(0)
})

test('skips a stale result, but still delivers periodically under constant changes', async () => {
  const delivered: number[] = []
  let state = 0
  const build = async () => {
    const read = state
    await sleep(100)
    return read
  }
  const builds = createSerialViewBuilder('receipts', build, (value) => delivered.push(value))
  const change = () => {
    state++
    builds.start()
  }
  change()
  await vi.advanceTimersByTimeAsync(50)
  change()
  await vi.advanceTimersByTimeAsync(150)
  expect(delivered).toEqual([2])

  // A change every 50 ms makes the 100 ms builds stale, so only `LONGEST_SILENCE_MS` lets a result
  // through during the loop.
  for (let count = 0; count < 40; count++) {
    change()
    await vi.advanceTimersByTimeAsync(50)
  }
  expect(delivered.length).toBeGreaterThan(1)
  await vi.advanceTimersByTimeAsync(200)
  expect(delivered.at(-1)).toBe(42)
})
