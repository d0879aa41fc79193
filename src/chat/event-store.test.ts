/*
 * Checks how the event store numbers events and how it delivers them when handlers throw. Each
 * test builds its own store, so counters start at zero and no handlers carry over.
 */
import { expect, it, vi } from 'vitest'
import { EventStore } from './event-store'
import { until } from '@test/support/until'

it('stamps events with a Lamport time and a per-chat vector clock', () => {
  const store = new EventStore()
  const anna = { id: 'avatar-1', did: 'did:anna', name: 'Anna' }
  store.setActors({ current: () => anna, speakerIn: () => anna })
  const times = ['a', 'b', 'a'].map((chat) => store.emit('MESSAGE_SENT', chat, { messageId: 'm' }))
  expect(times.map(({ timestamp }) => timestamp)).toEqual([1, 2, 3])
  // Chat b has its own clock, so its first event counts 1 although its Lamport time is 2.
  expect(times.map(({ vectorClock }) => vectorClock['did:anna'])).toEqual([1, 1, 2])
  expect(times[0]).toMatchObject({ actorId: 'avatar-1', aggregateType: 'chat', version: 1 })
  expect(times[0]!.id).toMatch(/^evt-\d+-[0-9a-z]{9}$/)
})

it('runs all handlers synchronously, even if some of them throw', async () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  const store = new EventStore()
  const heard: string[] = []
  const fail = (name: string) => () => {
    heard.push(name)
    throw new Error(name)
  }
  store.on('*', fail('all'))
  store.on('MESSAGE_SENT', fail('first'))
  const stop = store.on('MESSAGE_SENT', () => heard.push('second'))
  store.setOutboxEnqueueFn(fail('outbox'))
  store.onAsync('MESSAGE_SENT', async () => fail('async')())
  store.onAsync('MESSAGE_SENT', async () => void heard.push('last'))

  store.emit('MESSAGE_SENT', 'chat', { messageId: 'm' })
  // Type handlers run before wildcard ones, whatever the registration order. Async handlers run up
  // to their first await within emit, so their names are already here.
  expect(heard).toEqual(['first', 'second', 'all', 'outbox', 'async', 'last'])
  // The async handler's rejection is logged in a later microtask, so the fourth error needs
  // waiting for.
  await until(() => expect(logged).toHaveBeenCalledTimes(4))

  heard.length = 0
  stop()
  store.emit('MESSAGE_SENT', 'chat', { messageId: 'm' })
  expect(heard).not.toContain('second')
})
