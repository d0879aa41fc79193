/*
 * Plays a second tab through a raw channel of the same name and checks both directions: offers
 * that this tab takes, and offers that it makes itself. The steps share module state and build on
 * each other, so their order matters.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { until } from '@test/support/until'
import { inAppNotice } from './in-app-notice'
import { joinOtherTabs, NOTICES_CHANNEL, type NoticesMessage, showNotice } from './other-tabs'

/**
 * Vitest moves `vi.mock` above the imports, so the function that its factory uses has to be
 * created just as early.
 */
const isLooking = vi.hoisted(() => vi.fn(() => true))
vi.mock('@/platform/window/window-visibility', () => ({ personIsLooking: isLooking }))

const noticeOf = (key: string) => ({
  chatId: 'tea',
  chatName: 'Tea',
  senderName: 'Anna',
  preview: key,
  key,
})
const cards = () => inAppNotice.state.value.map(({ preview, count }) => `${preview} ${count}`)

const otherTab = new BroadcastChannel(NOTICES_CHANNEL)
const tell = (message: NoticesMessage) => otherTab.postMessage(message)
const heard: NoticesMessage[] = []
otherTab.onmessage = ({ data }) => void heard.push(data)

afterEach(() => void heard.splice(0))

it('shows the notices of tabs that nobody looks at, each once, while the user looks at this one', async () => {
  const tabs = joinOtherTabs()!
  expect(tabs.exist()).toBe(false)
  // No message from another tab has arrived yet, so the offer returns at once instead of waiting
  // for an answer.
  expect(await tabs.offerNotice(noticeOf('alone'), true)).toBe(false)

  tell({ type: 'hello' })
  tell({ type: 'offer', notice: noticeOf('first'), hasCard: true })
  tell({ type: 'offer', notice: noticeOf('a missed call'), hasCard: false })
  // This is the last of the three messages, so its answer shows that the earlier ones were handled
  // too. It is taken without adding a card.
  await until(() => expect(heard).toContainEqual({ type: 'taken', key: 'a missed call' }))
  showNotice(noticeOf('first'))
  expect(cards()).toEqual(['first 1'])

  isLooking.mockReturnValue(false)
  tell({ type: 'offer', notice: noticeOf('second'), hasCard: true })
  otherTab.onmessage = ({ data }) => {
    if (data.type === 'offer' && data.notice.key === 'seen there')
      tell({ type: 'taken', key: 'seen there' })
  }
  expect(await tabs.offerNotice(noticeOf('seen there'), true)).toBe(true)
  expect(await tabs.offerNotice(noticeOf('seen nowhere'), true)).toBe(false)
  expect(cards()).toEqual(['first 1'])

  // Two tabs store a message at the same time.
  const stored = noticeOf('stored by both')
  const areTold = await Promise.all([
    tabs.offerNotice(stored, true),
    tabs.offerNotice(stored, true),
  ])
  // The first call gets the lock, waits a second in vain and returns false. The second finds the
  // lock held and returns true, so only one of them goes on to tell the user.
  expect(areTold).toEqual([false, true])
  otherTab.close()
})
