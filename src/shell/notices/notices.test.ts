import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { inAppNotice } from './in-app-notice'
import { handNotificationTap, setNotificationTapHandler } from './notification-tap'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const show = (chatId: string, preview = 'Hello') =>
  inAppNotice.show({ chatId, chatName: chatId, senderName: 'Anna', preview, key: preview })
const cards = () => inAppNotice.state.value.map(({ chatId, count }) => `${chatId} ${count}`)

it('keeps one card for each of the three latest chats, for 4 s after their last message', () => {
  show('tea')
  show('rain')
  vi.advanceTimersByTime(3000)
  show('tea', 'Again')
  expect(cards()).toEqual(['tea 2', 'rain 1'])
  vi.advanceTimersByTime(1000)
  expect(cards()).toEqual(['tea 2'])

  for (const chat of ['snow', 'wind', 'fog']) show(chat)
  expect(cards()).toEqual(['snow 1', 'wind 1', 'fog 1'])
  inAppNotice.dismiss('wind')
  vi.advanceTimersByTime(3000)
  // The timers of the pushed-out and the dismissed card must not remove these.
  show('wind')
  vi.advanceTimersByTime(1000)
  expect(cards()).toEqual(['wind 1'])
})

it('keeps the latest tap until the app can open chats', () => {
  const opened: string[] = []
  handNotificationTap('tea')
  handNotificationTap('rain')
  setNotificationTapHandler((chatId) => opened.push(chatId))
  handNotificationTap('')
  handNotificationTap('snow')
  expect(opened).toEqual(['rain', 'snow'])
})
