/*
 * Walks the notice through queued, connecting and stalled, then through a change of chat, with
 * timers and Date.now() both faked. Steps go in through noteChatOpeningStep, while two refs play
 * the route and its open state.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import type { RouteOpenState } from './chat-opener'
import { SLOW_OPENING_MS, useSlowOpeningNotice } from './use-slow-opening-notice'
import { noteChatOpeningStep } from './opening-trace'

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'log').mockReturnValue()
})
afterEach(() => void vi.useRealTimers())

it('reports the pending step and its duration once opening has taken 20 s', async () => {
  const state = shallowRef<RouteOpenState>('none')
  const chat = shallowRef<string>()
  // Leaves an old trace at 0 ms, while the opening begins at 1000 ms. As since < begun, stepOf
  // answers "queued" counted from begun: (21000 - 1000) / 1000 = 20.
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
  // This "done" is later than begun while the state is still "opening", which makes it "stalled".
  noteChatOpeningStep('A', 'done')
  vi.advanceTimersByTime(2000)
  expect(notice.value).toEqual({ step: 'stalled', seconds: 2 })

  // The changed chat reruns the watcher, whose cleanup stops A's interval and whose new timeout
  // gives B its own 20 s.
  await open('B')
  expect(notice.value).toBeNull()
  vi.advanceTimersByTime(SLOW_OPENING_MS)
  expect(notice.value?.step).toBe('queued')
  scope.stop()
  expect(vi.getTimerCount()).toBe(0)
})
