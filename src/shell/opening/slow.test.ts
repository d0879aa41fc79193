/*
 * Follows one slow opening through its steps on a fake clock, then switches chats and ends the
 * scope. The clock also drives Date.now(), so the seconds expected are exact.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import type { RouteOpenState } from './opener'
import { SLOW_OPENING_MS, useSlowOpeningNotice } from './slow'
import { noteChatOpeningStep } from './trace'

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'log').mockReturnValue()
})
afterEach(() => void vi.useRealTimers())

it('tells after 20 s what the opening waits for, and for how long', async () => {
  const state = shallowRef<RouteOpenState>('none')
  const chat = shallowRef<string>()
  // This step ended 1 s before the opening begins. It must not count as progress of the new one,
  // hence "queued" with 20 s below, not "stalled" with 21.
  noteChatOpeningStep('A', 'done')
  vi.advanceTimersByTime(1000)

  const scope = effectScope()
  const notice = scope.run(() =>
    useSlowOpeningNotice(
      () => state.value,
      () => chat.value,
    ),
  )!
  const open = async (id: string) => {
    ;[state.value, chat.value] = ['opening', id]
    // The watcher on state and chat runs asynchronously, so the 20 s start only after this tick.
    await nextTick()
  }
  await open('A')
  vi.advanceTimersByTime(SLOW_OPENING_MS - 1)
  expect(notice.value).toBeNull()
  vi.advanceTimersByTime(1)
  expect(notice.value).toEqual({ step: 'queued', seconds: 20 })
  noteChatOpeningStep('A', 'connecting')
  vi.advanceTimersByTime(3000)
  expect(notice.value).toEqual({ step: 'connecting', seconds: 3 })
  noteChatOpeningStep('A', 'done')
  vi.advanceTimersByTime(2000)
  expect(notice.value).toEqual({ step: 'stalled', seconds: 2 })

  await open('B')
  expect(notice.value).toBeNull()
  vi.advanceTimersByTime(SLOW_OPENING_MS)
  expect(notice.value?.step).toBe('queued')
  // Stopping the scope must also clear the timers that B started.
  scope.stop()
  expect(vi.getTimerCount()).toBe(0)
})
