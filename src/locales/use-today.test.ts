/*
 * Checks with fake timers that the date from `useToday` changes exactly at midnight, catches up
 * after a clock jump and leaves no timer behind.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { useToday } from './use-today'

afterEach(() => vi.useRealTimers())

test('the day changes at midnight, and after a sleep past it', () => {
  vi.useFakeTimers({ now: new Date(2026, 4, 5, 23, 59, 30) })
  const scope = effectScope()
  const today = scope.run(useToday)!
  vi.advanceTimersByTime(29_999)
  expect(today.value.getDate()).toBe(5)
  vi.advanceTimersByTime(1)
  expect(today.value.getDate()).toBe(6)
  // Moves the clock without firing timers; the pending one is at most a minute away and then
  // notices the new day.
  vi.setSystemTime(new Date(2026, 4, 8, 7))
  vi.advanceTimersByTime(60_000)
  expect(today.value.getDate()).toBe(8)
  scope.stop()
  expect(vi.getTimerCount()).toBe(0)
})
