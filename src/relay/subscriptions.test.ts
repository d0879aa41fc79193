/*
 * Checks when `Subscriptions` reports a pool as ready and when it gives up on a silent relay. The
 * first test drives a whole router against a test relay and holds back one reply to keep the pool
 * waiting. The second builds `Subscriptions` on a hand-made state with fake timers, so that it can
 * step to the exact millisecond of the timeout.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  addressFor,
  silenceLog,
  testClient,
  testPool,
  testRelay,
} from '@test/support/relay/relay-client'
import { relayPorts } from './ports'
import { createRouterState, type RelayConnection } from './router-state'
import { Subscriptions } from './subscriptions'

test('marks a pool ready once all its chats are subscribed, and reports its stored chats', async () => {
  const relay = await testRelay()
  const { router, db } = testClient()
  const pool = await testPool(addressFor(relay, 'anna'))
  router.registerPool(pool)
  await db.chats.bulkAdd([{ id: 'dev:a' }, { id: 'dev:b' }, { id: 'other:c' }] as never[])
  // Subscribed before any connection exists, so the chat is only remembered and joins the pool's
  // round later. It is not in the database, which matters for the report below.
  router.subscribe('dev:new')
  const told: unknown[] = []
  let changes = 0
  router.onPoolReady((...news) => told.push(news))
  router.onSubscriptionsChanged(() => changes++)
  // Withholds the reply for `dev:b`, which leaves that chat in `subscribing` and the round
  // unfinished.
  const release = relay.rule({ type: 'subscribed', chat: 'dev:b' }, 'drop')
  await router.connectToServer(pool.serverUrl, [pool.id])
  await relay.seen({ type: 'subscribed', chat: 'dev:new' })
  await expect.poll(() => router.pendingForChat('dev:b')).toEqual([pool.serverUrl])
  expect([told, router.getReadyPoolIds()]).toEqual([[], []])
  release()
  relay.client('anna').send({ type: 'subscribed', payload: { chatId: 'dev:b' } })
  // `dev:new` is missing because the listeners are told of stored chats only, while
  // `readyPoolChats` below counts all three subscriptions.
  await expect.poll(() => told).toEqual([[pool.id, ['dev:a', 'dev:b']]])
  expect(changes).toBe(9)
  expect(router.readyPoolChats()).toMatchObject([{ chatIds: { length: 3 } }])

  // Re-authenticating subscribes only to missing chats, and does not emit poolReady again.
  await router.authenticatePools(router.getConnections()[0]!.serverId, [pool.id])
  router.unsubscribe('dev:new')
  await relay.seen({ type: 'unsubscribed', chat: 'dev:new' })
  expect(router.isSubscribed('dev:new')).toBe(false)
  expect(told).toHaveLength(1)
})

test('resets the subscribe timeout on each reply, and drops the socket when replies stop', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  silenceLog()
  const chats = ['dev:1', 'dev:2', 'dev:3', 'dev:refused']
  const db = { getRelayChats: async () => chats.map((id) => ({ id })) }
  const state = createRouterState({}, db as never, relayPorts.get)
  const connection = {
    serverId: 'server',
    status: 'connected',
    poolIds: ['pool'],
    ws: { readyState: 1, send: () => {} },
    subscriptions: new Set(),
    subscribing: new Set(),
    refusals: new Map([['dev:refused', { phase: 'rejected' }]]),
  } as never as RelayConnection
  // `subscribePool` gives up after its database read unless the state still holds this same
  // connection object under its server id.
  state.connections.set('server', connection)
  state.poolConfigs.set('pool', { id: 'pool', slug: 'dev' } as never)
  // The mock only records the call and leaves the round in place, so the last reply can still
  // complete it.
  const lost = vi.fn<() => void>()
  const ready = vi.fn<(poolId: string, chatIds: string[]) => void>()
  state.listeners.poolReady.add(ready)
  const subscriptions = new Subscriptions(state, { dropLostSocket: lost }, { flush: () => {} })
  await subscriptions.subscribePool(connection, 'pool')
  for (const chatId of ['dev:1', 'dev:2']) {
    // Two waits of 9000 ms and one of 9999 ms add up to 27999 ms without a drop. A timer that was
    // not restarted by replies would have fired at 10000 ms.
    vi.advanceTimersByTime(9000)
    subscriptions.handleSubscribed(connection, chatId)
  }
  vi.advanceTimersByTime(9999)
  expect(lost).not.toHaveBeenCalled()
  // Completes 10000 ms since the reply for `dev:2`.
  vi.advanceTimersByTime(1)
  expect(lost).toHaveBeenCalledOnce()

  // Readiness waits for dev:3 but not for the refused chat, which would never get a reply.
  expect(ready).not.toHaveBeenCalled()
  subscriptions.handleSubscribed(connection, 'dev:3')
  expect(ready).toHaveBeenCalledWith('pool', ['dev:1', 'dev:2', 'dev:3'])
})
