/*
 * Tests three small helpers: the latch, the work counters and the UUID generator. The latch tests
 * register waiters before setting a value, since that is where promises and callbacks are treated
 * differently. The spy on the console and the stub of `crypto` are undone at the end of their
 * tests.
 */
import { webcrypto } from 'node:crypto'
import { expect, test, vi } from 'vitest'
import { countWork } from './counters'
import { ValueLatch } from './latch'
import { randomUuid } from './uuid'

test('ValueLatch delivers the value to waiters and callbacks even if one callback throws', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const latch = new ValueLatch<string>()
  const heard: string[] = []
  const waiting = latch.when()
  latch.onReady(() => {
    throw new Error('broken listener')
  })
  latch.onReady((value) => heard.push(value))
  // The returned function is called at once, so this callback is cancelled before the value
  // arrives.
  latch.onReady((value) => heard.push(`removed ${value}`))()
  latch.set('ready')
  // The value is already set, so this runs immediately, without another `set`.
  latch.onReady((value) => heard.push(`late ${value}`))
  expect(await waiting).toBe('ready')
  expect(await latch.when()).toBe('ready')
  expect(heard).toEqual(['ready', 'late ready'])
  expect(logged).toHaveBeenCalledOnce()
  logged.mockRestore()
})

test('ValueLatch.clear drops the callbacks but keeps pending promises', async () => {
  const latch = new ValueLatch<number>()
  const forgotten = vi.fn<(value: number) => void>()
  const waiting = latch.when()
  latch.onReady(forgotten)
  // Clearing replaces the callback list but leaves the pending promise, which the next `set`
  // resolves.
  latch.clear()
  latch.set(2)
  expect(await waiting).toBe(2)
  latch.clear()
  expect(latch.current).toBeNull()
  expect(forgotten).not.toHaveBeenCalled()
})

test('countWork adds to both the plain and the scoped counter', () => {
  countWork('test.work', 2, 'chat-1')
  countWork('test.work')
  // The plain counter gets 2 + 1 = 3, and the scoped one only the first 2.
  expect(globalThis.__kivWork).toMatchObject({ 'test.work': 3, 'test.work@chat-1': 2 })
})

test('randomUuid returns a valid v4 UUID without crypto.randomUUID', () => {
  const form = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/
  expect(randomUuid()).toMatch(form)
  // This stub has no `randomUUID`, so the second UUID must be built from `getRandomValues`.
  vi.stubGlobal('crypto', {
    getRandomValues: (bytes: Uint8Array<ArrayBuffer>) => webcrypto.getRandomValues(bytes),
  })
  expect(randomUuid()).toMatch(form)
  vi.unstubAllGlobals()
})
