/*
 * Tests three trackers of what the user sees: the flags that view lanes report per chat, the
 * expiry of chats that nothing renders, and the warnings about a slow first feed snapshot. Fake
 * timers drive the last two, so the tests step to exact milliseconds around each limit.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { watchFeedSnapshot } from './feed-watch'
import { ChatViewLanes } from './lanes'
import { RenderedChats } from './rendered-chats'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a chat is viewed live only while a single lane is both on screen and near the bottom', () => {
  const lanes = new ChatViewLanes()
  const [left, right] = [lanes.claimLane(), lanes.claimLane()]
  lanes.setLane(left, 'tea', { onScreen: true })
  lanes.setLane(right, 'tea', { nearBottom: true })
  expect([lanes.isOnScreen('tea'), lanes.isNearBottom('tea')]).toEqual([true, true])
  // Both flags are set for the chat, but on different lanes, so neither lane meets both
  // conditions.
  expect(lanes.isLiveViewing('tea')).toBe(false)
  lanes.setLane(left, 'tea', { nearBottom: true })
  expect(lanes.isLiveViewing('tea')).toBe(true)

  vi.stubGlobal('document', { visibilityState: 'hidden' })
  // The flags are unchanged here. A hidden document alone ends live viewing.
  expect(lanes.isLiveViewing('tea')).toBe(false)
  vi.unstubAllGlobals()

  // Switching the lane to another chat resets its flags.
  lanes.setLane(left, 'work', { onScreen: true })
  // The left lane took its flags for `tea` with it, and the right one has only `nearBottom`, so no
  // lane views `tea` live.
  expect([lanes.isLiveViewing('tea'), lanes.isNearBottom('work')]).toEqual([false, false])
  lanes.releaseLane(right)
  expect(lanes.isNearBottom('tea')).toBe(false)

  // No lane shows `tea` any more, so these setters must work from the chat id alone.
  lanes.setOnScreen('tea', true)
  lanes.setNearBottom('tea', true)
  lanes.noteSettled('tea')
  expect([lanes.isLiveViewing('tea'), lanes.settledTick('tea')]).toEqual([true, 1])
  lanes.forget('tea')
  expect([lanes.isLiveViewing('tea'), lanes.settledTick('tea')]).toEqual([false, 0])
})

test('isCovered is true while any overlay is open', () => {
  const lanes = new ChatViewLanes()
  const [menu, sheet] = [lanes.claimOverlay('menu'), lanes.claimOverlay('menu')]
  lanes.setOverlay(menu, true)
  lanes.setOverlay(sheet, true)
  lanes.setOverlay(menu, false)
  expect(lanes.isCovered()).toBe(true)
  lanes.setOverlay(sheet, false)
  expect(lanes.isCovered()).toBe(false)
})

test('a chat expires after five consecutive minutes without a renderer', () => {
  const chats = new RenderedChats()
  const expired = vi.fn()
  chats.onExpire(expired)
  chats.enter('tea')
  chats.enter('tea')
  chats.leave('tea')
  // One of the two renderers remains, so `leave` has started no timer and even 400 s changes
  // nothing.
  vi.advanceTimersByTime(400_000)
  expect(chats.isRendered('tea')).toBe(true)

  chats.leave('tea')
  // The count is already 0. This surplus call must be ignored, or a later `enter` would only bring
  // the count back to 0.
  chats.leave('tea')
  vi.advanceTimersByTime(299_999)
  // Entering 1 ms before the expiry cancels the timer, and the next `leave` starts a full period
  // again.
  chats.enter('tea')
  vi.advanceTimersByTime(1)
  chats.leave('tea')
  // The clock is faked too and stands still between the calls, so this is exactly the value that
  // `leave` stored.
  const expiresAt = Date.now() + 300_000
  expect(chats.snapshot()).toEqual([{ chatId: 'tea', renderers: 0, expiresAt }])
  vi.advanceTimersByTime(299_999)
  expect(expired).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  expect(expired.mock.calls).toEqual([['tea']])
  expect(chats.snapshot()).toEqual([])

  for (const chat of ['tea', 'work']) {
    chats.enter(chat)
    chats.leave(chat)
  }
  // `forget` cancels the timer of `tea` and `clear` that of `work`, so the one call counted below
  // is the earlier expiry.
  chats.forget('tea')
  chats.clear()
  vi.advanceTimersByTime(300_000)
  expect(expired).toHaveBeenCalledOnce()
})

test.each([
  [2999, false, []],
  [4000, false, ['[Лента] tea: первый снимок через 4000 мс']],
  [4000, true, ['[Лента] tea: первый снимок через 4000 мс, лента ещё заполняется']],
  [
    12_000,
    false,
    [
      '[Лента] tea: снимка ленты нет 10000 мс с подписки',
      '[Лента] tea: первый снимок через 12000 мс',
    ],
  ],
])('warns about a first snapshot only if it is slow: %i ms (filling: %s)', (ms, filling, lines) => {
  const report = vi.fn()
  const watch = watchFeedSnapshot('tea', report)
  vi.advanceTimersByTime(ms)
  watch.snapshot(filling)
  // The expected lines contain nothing from these 20 s or from the second snapshot.
  vi.advanceTimersByTime(20_000)
  watch.snapshot(false)
  expect(report.mock.calls.flat()).toEqual(lines)
})

test('a stopped feed watch logs no warning', () => {
  const report = vi.fn()
  const watch = watchFeedSnapshot('tea', report)
  watch.stop()
  vi.advanceTimersByTime(20_000)
  watch.snapshot(false)
  expect(report).not.toHaveBeenCalled()
})
