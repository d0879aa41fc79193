/*
 * Drives the reload after a missing chunk, and the remembered route, with a fake clock, storage
 * and page, so nothing really reloads. The message set and the listeners belong to the module and
 * are shared by the tests, while each createPage call has its own stamp and route.
 */
import { expect, it } from 'vitest'
import {
  handleMissingChunk,
  isStaleChunkMessage,
  onCodeMissing,
  saveStaleChunkRoute,
  takeStaleChunkRoute,
} from './stale-chunks'

const MINUTE = 60_000

function createPage({ refusesStorage = false } = {}) {
  const items = new Map<string, string>()
  // The clock starts well above the 60,000 ms window, because a missing stamp reads as 0 and would
  // otherwise count as a recent reload.
  const page = { time: 1_000_000, reloads: 0, isOnline: true, isReachable: true, hasActed: false }
  const storage = {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
    removeItem: (key: string) => void items.delete(key),
  }
  const context = { now: () => page.time, storage: refusesStorage ? null : storage }
  const fail = (message = 'Failed to fetch dynamically imported module: /a.js') =>
    handleMissingChunk(new Error(message), {
      ...context,
      isOnline: () => page.isOnline,
      isServerReachable: async () => page.isReachable,
      reload: () => page.reloads++,
      hasUserActed: () => page.hasActed,
    })
  return { page, context, fail }
}

it('reloads once for a missing chunk, however many imports fail while the page starts', async () => {
  const { page, fail } = createPage()
  let missing = 0
  const stop = onCodeMissing(() => missing++)
  await fail('the first failure')
  expect([page.reloads, missing]).toEqual([1, 0])
  expect(isStaleChunkMessage('Chat not opened: the first failure')).toBe(true)

  // The clock stands still, so each of these falls within the window. The user has not acted, so
  // the stamp stays and only the listener is called.
  for (let i = 0; i < 5; i++) await fail('a later failure')
  expect([page.reloads, missing]).toEqual([1, 5])
  expect(isStaleChunkMessage('a later failure')).toBe(false)

  // Once the user acts, the second failure within the minute may reload again.
  page.hasActed = true
  // The first call still finds the stamp, removes it and does not reload. The second finds none
  // and reloads.
  await fail()
  await fail()
  expect(page.reloads).toBe(2)
  stop()
})

it('does not reload while offline, without a server, or when it could loop unnoticed', async () => {
  const { page, fail } = createPage()
  page.isOnline = false
  await fail()
  page.isOnline = true
  page.isReachable = false
  await fail()
  expect(page.reloads).toBe(0)

  // With null storage no stamp can be kept, so only a user's action permits the reload.
  const { page: refused, fail: failRefused } = createPage({ refusesStorage: true })
  await failRefused()
  expect(refused.reloads).toBe(0)
  refused.hasActed = true
  await failRefused()
  expect(refused.reloads).toBe(1)
})

it('returns to the screen that failed, once and for a minute', () => {
  const { page, context } = createPage()
  saveStaleChunkRoute('/network?chatId=c1', context)
  expect(takeStaleChunkRoute(context)).toBe('/network?chatId=c1')
  expect(takeStaleChunkRoute(context)).toBeUndefined()
  saveStaleChunkRoute('/network', context)
  // At 60,001 ms the route is too old; at exactly 60,000 it would still be returned.
  page.time += MINUTE + 1
  expect(takeStaleChunkRoute(context)).toBeUndefined()
})
