/*
 * Drives the notice cards and the tap handler through their public calls. The cards live in module
 * state that the tests share, so fake timers both measure their lifetime and empty the list
 * between tests.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { nextTick, shallowRef } from 'vue'
import type { ChatRow } from '@/client/contract/types'
import { followMessages } from './follow-messages'
import { inAppNotice } from './in-app-notice'
import { handNotificationTap, setNotificationTapHandler } from './notification-tap'

beforeEach(() => void vi.useFakeTimers())
// Running the timers lets leftover cards expire, so that the next test starts with none. It has to
// happen before the real clock returns, as the fake timers could not fire afterwards.
afterEach(() => {
  vi.runAllTimers()
  vi.useRealTimers()
})

/**
 * The text doubles as the message key, so tests can name a message by what it says.
 */
const show = (chatId: string, preview = 'Hello') =>
  inAppNotice.show({ chatId, chatName: chatId, senderName: 'Anna', preview, key: preview })
const cards = () => inAppNotice.state.value.map(({ chatId, count }) => `${chatId} ${count}`)

it('keeps one card for each of the three latest chats, for 4 s after their last message', () => {
  show('tea')
  show('rain')
  vi.advanceTimersByTime(3000)
  show('tea', 'Again')
  // The second message moves the expiry of "tea" from 4 s to 7 s, but leaves the card in its
  // place. "rain" still goes at 4 s.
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

it('corrects a card when its message is edited, and takes it away when that is deleted', async () => {
  const chat = shallowRef<ChatRow>()
  const showLast = (lastMessageId: string, sentAt: number, lastMessagePreview = '') => {
    const lastActivity = new Date(sentAt)
    chat.value = { id: 'tea', lastMessageId, lastActivity, lastMessagePreview } as ChatRow
    return nextTick()
  }
  followMessages(() => chat.value)
  await showLast('Hello', 1)
  show('tea', 'Oops')
  await showLast('Oops', 2)
  // The activity rises from 2 to 3, which means a newer message and not a deletion, so the card
  // stays and can count to 2. Going back from 3 to 2 below dismisses it.
  await showLast('Newer', 3)
  show('tea', 'Newer')
  expect(cards()).toEqual(['tea 2'])
  await showLast('Newer', 3, 'Corrected')
  expect(inAppNotice.state.value).toMatchObject([{ preview: 'Corrected', count: 2 }])
  await showLast('Oops', 2)
  expect(cards()).toEqual([])
})

it('no longer counts a message that is deleted, and goes with the last one', () => {
  for (const text of ['one', 'two', 'three']) show('tea', text)
  show('rain', 'four')
  inAppNotice.forget(['two', 'four'])
  expect(cards()).toEqual(['tea 2'])
  inAppNotice.forget(['one', 'three'])
  expect(cards()).toEqual([])
})

it('does not go on showing a deleted message for an earlier one', () => {
  for (const text of ['one', 'two']) show('tea', text)
  inAppNotice.forget(['two'])
  // The card shows "two", so it goes as a whole, although "one" still exists.
  expect(cards()).toEqual([])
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
