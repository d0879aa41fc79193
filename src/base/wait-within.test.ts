/*
 * Uses fake timers, so the time limit passes without real waiting.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sleep } from './sleep'
import { WaitExpired, waitWithin } from './wait-within'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('waitWithin rejects at the limit, and otherwise settles like the promise', async () => {
  // Due 500 ms after the limit, so the wait expires first.
  const late = sleep(2500)
  // The expectation is attached before the clock advances, so the rejection already has a handler
  // when it happens.
  const wait = expect(waitWithin(late, 2000, 'files')).rejects.toEqual(
    new WaitExpired('files', 2000),
  )
  await vi.advanceTimersByTimeAsync(2000)
  await wait
  await expect(waitWithin(Promise.resolve(7), 2000, 'files')).resolves.toBe(7)
  // oxlint-disable-next-line prefer-promise-reject-errors -- whatever is thrown becomes an error
  await expect(waitWithin(Promise.reject('no'), 2000, 'files')).rejects.toThrow('no')
})
