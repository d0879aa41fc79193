/*
 * Checks how `SyncRequests` schedules one client's chats against a fake coordinator that records
 * what it was asked. Work reaches it from three sides: requests made before a coordinator exists,
 * events from a test relay, and pools that were ready before construction. The assertions cover
 * order, repeats and the number of syncs running at once.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { FakeHistorySync } from '@test/support/fakes/sync'
import { addressFor, testClient, testPool, testRelay } from '@test/support/relay/relay-client'
import { sleep } from '@/base/sleep'
import type { ChatRow } from '@/storage/schema'
import { ROUTER_SYNC_SLOTS, SyncRequests } from './sync-requests'
import { until } from '@test/support/until'

const chats = Array.from({ length: 40 }, (_, at) => `dev:chat:${at}`)

/**
 * Creates a client with 40 chats. The last is the most recently active, and the one at index 7 is
 * open.
 */
async function client(sync: FakeHistorySync | null) {
  const { db, router } = testClient()
  await db.chats.bulkAdd(
    chats.map((id, at) => ({ id, encryptionMode: 'none', lastActivity: new Date(at) }) as ChatRow),
  )
  // `SyncRequests` keeps this object and calls `coordinator()` again until it gets a non-null
  // answer, so a test may replace the function after construction.
  const deps = {
    db,
    poolRouter: router,
    coordinator: () => sync,
    isOpen: (chatId: string) => chatId === chats[7],
    showProgress() {},
  }
  const requests = new SyncRequests(deps)
  onTestFinished(() => requests.cleanup())
  return { db, router, deps, requests }
}

const pause = () => sleep(1)

it('queues requests until the coordinator exists, then syncs each chat once', async () => {
  const { db, deps, requests } = await client(null)
  // Encrypted but without a stored key, this chat is skipped by the early queue, which leaves 40 -
  // 1 = 39 syncs.
  await db.chats.update(chats[3]!, { encryptionMode: 'basic' })
  for (const chatId of [...chats, ...chats]) await requests.requestSync(chatId)
  await requests.flushPendingSyncs()

  const sync = new FakeHistorySync(pause)
  deps.coordinator = () => sync
  await requests.flushPendingSyncs()
  const asked = sync.asked.map(([chatId]) => chatId)
  expect(asked).toHaveLength(39)
  expect(new Set(asked).size).toBe(39)
  expect(asked).not.toContain(chats[3])
  expect(asked.slice(0, 3)).toEqual([chats[7], chats[39], chats[38]])
  expect(sync.mostAtOnce).toBe(5)
})

it('syncs each chat of a ready pool once, open and recent chats first, and again after an eviction', async () => {
  const relay = await testRelay()
  const sync = new FakeHistorySync(pause)
  const { router, requests } = await client(sync)
  const pool = await testPool(addressFor(relay, 'anna'))
  await router.addPool(pool)
  const ready = new Promise((resolve) => router.onPoolReady(resolve))
  await router.connectToServer(pool.serverUrl, [pool.id])
  await ready
  // The user opens the chat that would otherwise be synced last.
  await requests.initiateSync(chats[0]!, undefined, { byHand: true })
  await until(() => expect(sync.asked).toHaveLength(chats.length))
  await pause()
  // `initiateSync` took the chat out of the queue, so the pool's own turn for it finds nothing
  // left to do.
  expect(sync.asked.filter(([chatId]) => chatId === chats[0])).toHaveLength(1)
  expect(sync.asked.filter(([chatId]) => chatId !== chats[0]).slice(0, 3)).toEqual(
    [7, 39, 38].map((at) => [chats[at], undefined, { byHand: true }]),
  )
  // The sync started by hand runs outside the queue's limiter, so the peak may reach 16 + 1 = 17.
  expect(sync.mostAtOnce).toBeLessThanOrEqual(ROUTER_SYNC_SLOTS + 1)

  sync.asked.length = 0
  const [lossy, vague, other] = chats as [string, string, string]
  const lost = [{ c: lossy, id: 'gone', ts: 7 }]
  // With neither a lost event nor a floor, this chat gets no `noteLost` call but is still synced.
  const chatsTold = { [other]: 1 }
  relay.client('anna').send({
    type: 'evicted',
    payload: { frames: 3, lost, folded: { [vague]: 9 }, chats: chatsTold },
  })
  await until(() => expect(sync.asked).toHaveLength(3))
  expect(sync.lost).toEqual([
    [lossy, [{ id: 'gone', ts: 7 }], 0],
    [vague, [], 9],
  ])
  // The earlier syncs used up the mark for returned chats, so an eviction alone does not force
  // them.
  for (const [, , options] of sync.asked) expect(options?.byHand).toBe(false)
})

it('syncs the chats of pools that were already ready at construction', async () => {
  const sync = new FakeHistorySync()
  const { router, deps } = await client(sync)
  // The spy must be in place before the second `SyncRequests` is built, because the constructor
  // reads the ready pools once.
  vi.spyOn(router, 'readyPoolChats').mockReturnValue([{ poolId: 'dev', chatIds: [chats[1]!] }])
  const later = new SyncRequests(deps)
  onTestFinished(() => later.cleanup())
  await until(() => expect(sync.asked).toEqual([[chats[1], undefined, { byHand: true }]]))
})
