/*
 * Runs the outbox against an in-memory storage and fake timers, with persist handlers that
 * succeed, fail or hang on demand. Items go in through `enqueue`, and the tests then advance the
 * clock to let writes and retries happen. A second outbox over the same storage stands in for a
 * reloaded page. The storage-full state is shared by the whole module, so the tests that set it
 * also bring it back to null.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { MemoryStorage } from '@test/support/memory-storage'
import type { MessageView } from '@/protocol/types'
import { Outbox, OUTBOX_KEY_PREFIX, OUTBOX_MAX_ATTEMPTS, type OutboxItem } from './outbox'
import { clearStorageFull, isQuotaError, noteStorageFull, storageFull } from './cleanup/quota'

const message = (id: string, content = 'Tea?'): MessageView => ({
  id,
  chatId: 'dev:tea:1',
  senderAvatarId: 'anna',
  type: 'text',
  content,
  createdAt: new Date(5),
  ts: 5000,
  status: 'pending',
  forwardedFrom: { originalTimestamp: new Date(3) },
})

/**
 * The quota error is nested two levels deep under another message, so it must be found through
 * `inner` and `cause`.
 */
const diskFull = () =>
  Object.assign(new Error('AbortError'), { inner: { cause: { name: 'QuotaExceededError' } } })

let storage: MemoryStorage
let outbox: Outbox
let written: OutboxItem[]

beforeEach(() => {
  vi.useFakeTimers()
  for (const level of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  storage = new MemoryStorage()
  outbox = new Outbox(() => storage)
  written = []
  outbox.setPersistHandler(async (item) => written.push(item))
})

afterEach(() => {
  // Must precede the return to real timers, because pending retries hold ids from the fake
  // `setTimeout`.
  outbox.stop()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('keeps an item until it is persisted, and restores its dates', async () => {
  expect(outbox.enqueue('one', 'message', message('one'))).toBe(true)
  expect(outbox.has('one')).toBe(true)
  await vi.advanceTimersByTimeAsync(0)
  expect(outbox.has('one')).toBe(false)
  // The handler gets the item parsed back from storage, so equality proves that both the top-level
  // and the nested date were revived.
  expect(written[0]!.payload).toEqual(message('one'))
})

test('retries failed writes with backoff, gives up, and tries again on the next start', async () => {
  let attempts = 0
  let isBroken = true
  const persist = async () => {
    attempts++
    if (isBroken) throw diskFull()
  }
  outbox.setPersistHandler(persist)
  // Without a start, a failed write schedules no retry.
  await outbox.start()
  const givenUp = vi.fn()
  outbox.onFailed(givenUp)
  outbox.enqueue('one', 'message', message('one'))
  // Each wait adds to the previous ones. The delay doubles from 1000 ms, so the second attempt
  // comes at 999 + 1 ms, the third 2000 ms later.
  for (const [afterMs, expected] of [
    [0, 1],
    [999, 1],
    [1, 2],
    [2000, 3],
    [4000, 4],
  ] as const) {
    await vi.advanceTimersByTimeAsync(afterMs)
    expect(attempts).toBe(expected)
  }
  expect(storageFull.value).toMatchObject({ site: 'own-persist' })

  // The 19 delays grow to 16 s and then stay at 30 s, about 451 s in all, so an hour also shows
  // that no 21st attempt follows.
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect(attempts).toBe(OUTBOX_MAX_ATTEMPTS)
  expect(givenUp).toHaveBeenCalledOnce()
  expect(outbox.getFailedItems()).toHaveLength(1)

  isBroken = false
  const reloaded = new Outbox(() => storage)
  reloaded.setPersistHandler(persist)
  // Recovery resets the exhausted attempt count and awaits the write, so no timer has to advance.
  await reloaded.start()
  expect(reloaded.pendingCount).toBe(0)
  expect(storageFull.value).toBeNull()
})

test('respects an item being removed or replaced while its write is in flight', async () => {
  const turns: (() => void)[] = []
  const texts: string[] = []
  outbox.setPersistHandler(async ({ payload }) => {
    texts.push((payload as MessageView).content)
    await new Promise<void>((resolve, reject) =>
      turns.push(texts.length === 1 ? () => reject(new Error('busy')) : resolve),
    )
  })
  outbox.enqueue('one', 'message', message('one'))
  outbox.dequeue('one')
  // The failure must not store the removed item again with a raised attempt count.
  turns.shift()!()
  await vi.advanceTimersByTimeAsync(0)
  expect(outbox.has('one')).toBe(false)

  outbox.enqueue('two', 'message', message('two', 'first'))
  // Starts no second write while the first is running. The changed text is noticed when that one
  // ends.
  outbox.enqueue('two', 'message', message('two', 'second'))
  turns.shift()!()
  await vi.advanceTimersByTimeAsync(0)
  expect(texts.slice(1)).toEqual(['first', 'second'])
  turns.shift()!()
  await vi.advanceTimersByTimeAsync(0)
  expect(outbox.has('two')).toBe(false)
})

test('tolerates unavailable localStorage and discards corrupt items', async () => {
  storage.setItem(`${OUTBOX_KEY_PREFIX}broken`, '{"id":')
  await outbox.start()
  expect(written).toEqual([])
  expect(outbox.pendingCount).toBe(0)

  storage.setItem = () => {
    throw new DOMException('full', 'QuotaExceededError')
  }
  expect(outbox.enqueue('one', 'message', message('one'))).toBe(false)
  const none = new Outbox(() => {
    throw new DOMException('no storage here', 'SecurityError')
  })
  none.setPersistHandler(async () => {})
  await none.start()
  expect(none.enqueue('one', 'message', message('one'))).toBe(false)
  expect(none.has('one')).toBe(false)
})

test('storageFull names the kind of write that last hit the quota, and only that kind clears it', () => {
  expect(noteStorageFull('own-log', new Error('closed'))).toBe(false)
  expect(isQuotaError({ inner: 'QuotaExceededError' })).toBe(false)
  expect(noteStorageFull('own-log', diskFull())).toBe(true)
  noteStorageFull('incoming-log', diskFull())
  clearStorageFull('own-log')
  expect(storageFull.value?.site).toBe('incoming-log')
  clearStorageFull('incoming-log')
  expect(storageFull.value).toBeNull()
})
