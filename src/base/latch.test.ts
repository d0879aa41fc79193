import { webcrypto } from 'node:crypto'
import { expect, test, vi } from 'vitest'
import { countWork } from './counters'
import { ValueLatch } from './latch'
import { randomUuid } from './uuid'

test('waiters and callbacks get the value, also when a callback fails', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const latch = new ValueLatch<string>()
  const heard: string[] = []
  const waiting = latch.when()
  latch.onReady(() => {
    throw new Error('broken listener')
  })
  latch.onReady((value) => heard.push(value))
  latch.onReady((value) => heard.push(`removed ${value}`))()
  latch.set('ready')
  latch.onReady((value) => heard.push(`late ${value}`))
  expect(await waiting).toBe('ready')
  expect(await latch.when()).toBe('ready')
  expect(heard).toEqual(['ready', 'late ready'])
  expect(logged).toHaveBeenCalledOnce()
  logged.mockRestore()
})

test('clearing drops callbacks and keeps waiters', async () => {
  const latch = new ValueLatch<number>()
  const forgotten = vi.fn<(value: number) => void>()
  const waiting = latch.when()
  latch.onReady(forgotten)
  latch.clear()
  latch.set(2)
  expect(await waiting).toBe(2)
  latch.clear()
  expect(latch.current).toBeNull()
  expect(forgotten).not.toHaveBeenCalled()
})

test('work is counted by name and by scope', () => {
  countWork('test.work', 2, 'chat-1')
  countWork('test.work')
  expect(globalThis.__kivWork).toMatchObject({ 'test.work': 3, 'test.work@chat-1': 2 })
})

test('a UUID has its form without the platform generator too', () => {
  const form = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/
  expect(randomUuid()).toMatch(form)
  vi.stubGlobal('crypto', {
    getRandomValues: (bytes: Uint8Array<ArrayBuffer>) => webcrypto.getRandomValues(bytes),
  })
  expect(randomUuid()).toMatch(form)
  vi.unstubAllGlobals()
})
