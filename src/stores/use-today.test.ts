/*
 * Checks that the date changes at the right moment by moving a fake clock around midnight. Each
 * test runs `useToday` in an effect scope of its own, because its timer and listeners are released
 * only when that scope stops.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { measureClock } from '@test/support/measure-clock'
import { effectScope } from 'vue'
import { useToday } from './use-today'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('the day changes at midnight, and after a sleep past it', () => {
  vi.useFakeTimers({ now: new Date(2026, 4, 5, 23, 59, 30) })
  const scope = effectScope()
  const today = scope.run(useToday)!
  // From 23:59:30 this leads to one millisecond before midnight.
  vi.advanceTimersByTime(29_999)
  expect(today.value.getDate()).toBe(5)
  vi.advanceTimersByTime(1)
  expect(today.value.getDate()).toBe(6)
  // Moves the clock without firing timers, as a sleep does. The capped wait notices it within a
  // minute.
  vi.setSystemTime(new Date(2026, 4, 8, 7))
  vi.advanceTimersByTime(60_000)
  expect(today.value.getDate()).toBe(8)
  scope.stop()
  expect(vi.getTimerCount()).toBe(0)
})

test('the day changes as soon as the user returns to an app that has slept past midnight', () => {
  vi.stubGlobal('document', new EventTarget())
  vi.useFakeTimers({ now: new Date(2026, 4, 5, 23) })
  const scope = effectScope()
  const today = scope.run(useToday)!
  vi.setSystemTime(new Date(2026, 4, 6, 7))
  document.dispatchEvent(new Event('visibilitychange'))
  expect(today.value.getDate()).toBe(6)
  scope.stop()
})

test('the day is that of the relays, also if they are reached only later', () => {
  vi.useFakeTimers({ now: new Date(2026, 4, 5, 23) })
  const scope = effectScope()
  const today = scope.run(useToday)!
  // The relays' time becomes 02:00 on the 6th, while the device still shows 23:00.
  measureClock(-3 * 3_600_000)
  expect(today.value.getDate()).toBe(6)
  scope.stop()
})
