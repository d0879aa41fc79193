/*
 * Drives the scheduler with fake timers, an engine that only notes which link ran, and a table
 * that counts recorded passes. The tests cover the regular rounds, the merging of quick events and
 * the repeat after a change during a pass. The counters are shared, so they are reset before each
 * test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { FolderLink } from './links/folder-link'
import { noTotals } from './links/folder-link-table'
import { FOLDER_SYNC_COALESCE_MS, FOLDER_SYNC_INTERVAL_MS, FolderSyncScheduler } from './scheduler'

const linkOf = (chatId: string): FolderLink => ({
  id: chatId,
  chatId,
  folderUri: `/${chatId}`,
  folderLabel: chatId,
  enabled: true,
  createdAt: new Date(),
})

let passes: string[] = []
let recorded = 0

function startScheduler(...chatIds: string[]) {
  const links = chatIds.map(linkOf)
  const engine = {
    async runOnce({ id }: FolderLink) {
      passes.push(id)
      return noTotals()
    },
  }
  const table = {
    enabledLinks: async () => links,
    get: async (id: string) => links.find((link) => link.id === id),
    markRun: async () => {
      recorded++
    },
  }
  const scheduler = new FolderSyncScheduler(engine, table, {
    // The chat named "left" stands for one that the user is no longer in.
    isMember: async (chatId) => chatId !== 'left',
    lockPass: async () => () => {},
  })
  scheduler.start()
  return scheduler
}

beforeEach(() => {
  vi.useFakeTimers()
  passes = []
  recorded = 0
})
afterEach(() => void vi.useRealTimers())

it('runs all links of chats that the user is in, at the start and every minute', async () => {
  const scheduler = startScheduler('a', 'left', 'b')
  await vi.advanceTimersByTimeAsync(FOLDER_SYNC_INTERVAL_MS)
  // The first round comes from start(), the second from the interval at 60,000 ms.
  expect(passes).toEqual(['a', 'b', 'a', 'b'])
  // Leaves a timer pending, which stop() must clear along with the interval.
  scheduler.scheduleForChat('a')
  scheduler.stop()
  await vi.advanceTimersByTimeAsync(FOLDER_SYNC_INTERVAL_MS)
  expect(passes).toHaveLength(4)
})

it('runs once for events that follow each other quickly', async () => {
  const scheduler = startScheduler('a', 'b')
  // Lets the round begun by start() finish, so that it is not counted below.
  await vi.advanceTimersByTimeAsync(0)
  passes = []
  for (let event = 0; event < 5; event++) {
    scheduler.scheduleForChat('a')
    scheduler.scheduleForFolder('/b')
    // Each event restarts the 400 ms wait, so stopping at 399 never lets a pass begin.
    await vi.advanceTimersByTimeAsync(FOLDER_SYNC_COALESCE_MS - 1)
  }
  expect(passes).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(passes).toEqual(['a', 'b'])
})

it('runs once more after a pass during which something has changed', async () => {
  const scheduler = startScheduler('a')
  await vi.advanceTimersByTimeAsync(0)
  await Promise.all([1, 2, 3].map(() => scheduler.run({ id: 'a' })))
  // One pass comes from start(), one from the first call, and one is shared by the other two.
  expect(passes).toHaveLength(3)
  expect(recorded).toBe(3)
})
