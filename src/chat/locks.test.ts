/*
 * Tests the lock that each chat has: who gets it next, and when jobs deferred under it run. Most
 * checks rely on the order of entries in an array, and a wrong grant or a lock still held would
 * leave an `await` hanging.
 */
import { expect, test, vi } from 'vitest'
import { ChatLocks } from './locks'

const CHAT = 'dev:tea:1'

test('grants the lock to local events first, in order, and ignores a second release', async () => {
  const locks = new ChatLocks()
  const order: string[] = []
  const take = async (name: string, own?: boolean) => {
    const release = await locks.lockChat(CHAT, { own })
    order.push(name)
    return release
  }
  const first = await take('first')
  const waiting = [take('theirs'), take('own', true), take('theirs too'), take('own too', true)]
  // Resolves although `CHAT` is locked, because each chat has its own queue.
  await locks.lockChat('dev:other:2')
  expect(order).toEqual(['first'])

  first()
  // Without the `isHeld` check this call would grant the lock to a second waiter while the first
  // still holds it.
  first()
  // These are indexes into `waiting` in the expected order of grants. Each lock is released before
  // the next is awaited.
  for (const next of [1, 3, 0, 2]) (await waiting[next]!)()
  expect(order).toEqual(['first', 'own', 'own too', 'theirs', 'theirs too'])
  expect(await take('last')).toBeTypeOf('function')
})

test('runs deferred jobs in order after the lock is released, even if one fails', async () => {
  const failure = vi.spyOn(console, 'error').mockImplementation(() => {})
  const locks = new ChatLocks()
  const order: string[] = []
  const answer = await locks.withLiveChatLock(CHAT, async () => {
    await locks.afterChatUnlock(CHAT, () => Promise.reject(new Error('broken')))
    await locks.afterChatUnlock(CHAT, () =>
      // This would deadlock if the lock were still held.
      locks.withLiveChatLock(CHAT, async () => order.push('later')),
    )
    order.push('work')
    return 5
  })
  expect(answer).toBe(5)
  expect(order).toEqual(['work', 'later'])
  expect(failure).toHaveBeenCalledOnce()

  // No work is running, so the job is not queued and has run when this resolves.
  await locks.afterChatUnlock(CHAT, () => order.push('at once'))
  expect(order).toHaveLength(3)
  failure.mockRestore()
})

test('failing work rejects, releases the lock and still runs its deferred jobs', async () => {
  const locks = new ChatLocks()
  const deferred = vi.fn()
  const work = locks.withLiveChatLock(CHAT, async () => {
    await locks.afterChatUnlock(CHAT, deferred)
    throw new Error('disk full')
  })
  await expect(work).rejects.toThrow('disk full')
  await locks.lockChat(CHAT)
  expect(deferred).toHaveBeenCalledOnce()
})
