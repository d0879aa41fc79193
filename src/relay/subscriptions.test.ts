import { expect, test } from 'vitest'
import { addressFor, testClient, testPool, testRelay } from '../../test/relay-client'

test('a pool is ready once all its chats are subscribed, and tells the stored ones', async () => {
  const relay = await testRelay()
  const { router, db } = testClient()
  const pool = await testPool(addressFor(relay, 'anna'))
  router.registerPool(pool)
  await db.chats.bulkAdd([{ id: 'dev:a' }, { id: 'dev:b' }, { id: 'other:c' }] as never[])
  router.subscribe('dev:new')
  const told: unknown[] = []
  let changes = 0
  router.onPoolReady((...news) => told.push(news))
  router.onSubscriptionsChanged(() => changes++)
  const release = relay.rule({ type: 'subscribed', chat: 'dev:b' }, 'drop')
  await router.connectToServer(pool.serverUrl, [pool.id])
  await relay.seen({ type: 'subscribed', chat: 'dev:new' })
  await expect.poll(() => router.pendingForChat('dev:b')).toEqual([pool.serverUrl])
  expect([told, router.getReadyPoolIds()]).toEqual([[], []])
  release()
  relay.client('anna').send({ type: 'subscribed', payload: { chatId: 'dev:b' } })
  await expect.poll(() => told).toEqual([[pool.id, ['dev:a', 'dev:b']]])
  expect(changes).toBe(9)
  expect(router.readyPoolChats()).toMatchObject([{ chatIds: { length: 3 } }])

  // Proved once more, it only asks for what is missing.
  await router.authenticatePools(router.getConnections()[0]!.serverId, [pool.id])
  router.unsubscribe('dev:new')
  await relay.seen({ type: 'unsubscribed', chat: 'dev:new' })
  expect(router.isSubscribed('dev:new')).toBe(false)
  expect(told).toHaveLength(1)
})

test('a relay may take its time with many chats, but not fall silent', async () => {
  const relay = await testRelay()
  const { router, db } = testClient({ subscribeTimeout: 200, reconnectDelay: 60_000 })
  const pool = await testPool(addressFor(relay, 'anna'))
  router.registerPool(pool)
  await db.chats.bulkAdd([1, 2, 3, 4].map((chat) => ({ id: `dev:${chat}` })) as never[])
  for (const chat of [1, 2, 3])
    relay.rule({ type: 'subscribed', chat: `dev:${chat}` }, { delay: chat * 120 })
  relay.rule({ type: 'subscribed', chat: 'dev:4' }, 'drop')
  const states: boolean[] = []
  router.onConnection((_, connected) => states.push(connected))
  await router.connectToServer(pool.serverUrl, [pool.id])
  await relay.seen({ type: 'subscribed', chat: 'dev:3' })
  expect(states).toEqual([true])
  await expect.poll(() => states).toEqual([true, false])
})
