import { expect, test, vi } from 'vitest'
import { ChatLocks } from './locks'

const CHAT = 'dev:tea:1'

test('own events go ahead of others, in their order, and a release counts once', async () => {
  const locks = new ChatLocks()
  const order: string[] = []
  const take = async (name: string, own?: boolean) => {
    const release = await locks.lockChat(CHAT, { own })
    order.push(name)
    return release
  }
  const first = await take('first')
  const waiting = [take('theirs'), take('own', true), take('theirs too'), take('own too', true)]
  await locks.lockChat('dev:other:2')
  expect(order).toEqual(['first'])

  first()
  first()
  for (const next of [1, 3, 0, 2]) (await waiting[next]!)()
  expect(order).toEqual(['first', 'own', 'own too', 'theirs', 'theirs too'])
  expect(await take('last')).toBeTypeOf('function')
})

test('put-off work runs in order once the lock is free, also when a part of it fails', async () => {
  const failure = vi.spyOn(console, 'error').mockImplementation(() => {})
  const locks = new ChatLocks()
  const order: string[] = []
  const answer = await locks.withLiveChatLock(CHAT, async () => {
    await locks.afterChatUnlock(CHAT, () => Promise.reject(new Error('broken')))
    await locks.afterChatUnlock(CHAT, () =>
      // It would stand still if the lock were still held.
      locks.withLiveChatLock(CHAT, async () => order.push('later')),
    )
    order.push('work')
    return 5
  })
  expect(answer).toBe(5)
  expect(order).toEqual(['work', 'later'])
  expect(failure).toHaveBeenCalledOnce()

  await locks.afterChatUnlock(CHAT, () => order.push('at once'))
  expect(order).toHaveLength(3)
  failure.mockRestore()
})

test('work that fails tells its caller, frees the lock and drops what it put off', async () => {
  const locks = new ChatLocks()
  const dropped = vi.fn()
  const work = locks.withLiveChatLock(CHAT, async () => {
    await locks.afterChatUnlock(CHAT, dropped)
    throw new Error('disk full')
  })
  await expect(work).rejects.toThrow('disk full')
  await locks.lockChat(CHAT)
  expect(dropped).not.toHaveBeenCalled()
})
