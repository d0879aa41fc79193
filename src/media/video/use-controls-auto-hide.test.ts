/*
 * Walks one instance through restart, hold and inactivity on a fake clock with a 1000 ms delay, so
 * each step relies on the state that the step before it left.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { shallowRef } from 'vue'
import { useControlsAutoHide } from './use-controls-auto-hide'

beforeEach(() => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
})

it('hides the controls after a pause, unless they are held or inactive', () => {
  const active = shallowRef(true)
  const { hidden, poke, hold, toggle } = useControlsAutoHide(active, 1000)
  vi.advanceTimersByTime(900)
  poke()
  vi.advanceTimersByTime(900)
  expect(hidden.value).toBe(false)
  // The poke at 900 restarted the wait, which therefore ends at 1900: visible at 1800, hidden
  // after these 100 ms.
  vi.advanceTimersByTime(100)
  expect(hidden.value).toBe(true)

  hold(true)
  vi.advanceTimersByTime(5000)
  expect(hidden.value).toBe(false)
  hold(false)
  vi.advanceTimersByTime(1000)
  expect(hidden.value).toBe(true)

  active.value = false
  expect(hidden.value).toBe(false)
  toggle()
  expect(hidden.value).toBe(false)
  active.value = true
  toggle()
  expect(hidden.value).toBe(true)
})
