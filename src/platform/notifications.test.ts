/*
 * Runs the notification functions against stubbed globals in three settings: a browser whose pages
 * may not construct notifications, one whose pages may, and a phone shell. Each test installs its
 * fakes, sends notices, checks what the fakes recorded and removes the stubs at its end. The two
 * browser tests also try closing with ids that do not match before using ones that do.
 */
import { expect, it, vi } from 'vitest'
import { MemoryStorage } from '@test/support/memory-storage'
import { until } from '@test/support/until'
import type { LocalNotificationsPlugin } from './native/bridge'
import { nativePlatform } from './native/native-platform'
import {
  closeMessageNotifications,
  closeChatNotifications,
  setPushOff,
  showMessageNotification,
} from './notifications'

it('leaves a notification to the push worker in a browser that refuses them to pages', async () => {
  // The permission must be granted, or `show` would return before it reaches the constructor that
  // throws and the worker that takes over.
  class Refused {
    static permission = 'granted'
    constructor() {
      throw new TypeError('Illegal constructor')
    }
  }
  const showNotification = vi.fn<ServiceWorkerRegistration['showNotification']>()
  const close = vi.fn<() => void>()
  // Rebuilds the list from the recorded calls, so closing sees the real tag and data. Closed
  // entries stay listed.
  const getNotifications = async () =>
    showNotification.mock.calls.map(([title, options]) => ({ title, ...options, close }))
  vi.stubGlobal('Notification', Refused)
  vi.stubGlobal('document', { visibilityState: 'hidden', hasFocus: () => false })
  vi.stubGlobal('navigator', {
    serviceWorker: { getRegistration: async () => ({ showNotification, getNotifications }) },
  })
  await showMessageNotification({
    chatName: 'Tea',
    senderName: 'Anna',
    preview: 'Hello',
    chatId: 'tea',
    messageId: 'call',
  })
  // The page does not wait for the worker, so the call may come after `showMessageNotification`
  // has resolved.
  await until(() =>
    expect(showNotification).toHaveBeenCalledWith(
      'Anna — Tea',
      expect.objectContaining({ body: 'Hello', data: { chatId: 'tea' } }),
    ),
  )
  await closeMessageNotifications(['another'])
  await closeChatNotifications(new Set(['work']))
  expect(close).not.toHaveBeenCalled()
  await closeMessageNotifications(['call'])
  expect(close).toHaveBeenCalledOnce()
  await closeChatNotifications(new Set(['tea']))
  // The same notification is closed twice, first by its message and then by its chat.
  expect(close).toHaveBeenCalledTimes(2)
  vi.unstubAllGlobals()
})

it('shows and closes notifications of its own, but shows none while they are turned off', async () => {
  const shown = vi.fn<(title: string) => void>()
  const closed = vi.fn<(tag: string) => void>()
  class Shown {
    static permission = 'granted'
    readonly tag: string
    readonly data: unknown
    constructor(title: string, { tag, data }: { tag: string; data?: unknown }) {
      this.tag = tag
      this.data = data
      shown(title)
    }
    close = () => closed(this.tag)
  }
  vi.stubGlobal('localStorage', new MemoryStorage())
  vi.stubGlobal('Notification', Shown)
  vi.stubGlobal('document', { visibilityState: 'hidden', hasFocus: () => false })
  // Off comes first, so the second pass also proves that turning notifications on removes the
  // stored key.
  for (const isOff of [true, false]) {
    setPushOff(isOff)
    const chatName = isOff ? 'Off' : 'On'
    const notice = { chatName, senderName: '', preview: 'Hello', chatId: 'tea', messageId: 'hello' }
    await showMessageNotification(notice)
  }
  expect(shown.mock.calls).toEqual([['On']])
  await closeMessageNotifications(['another'])
  expect(closed).not.toHaveBeenCalled()
  await closeMessageNotifications(['hello'])
  expect(closed.mock.calls).toEqual([['kiv-hello']])
  await closeChatNotifications(new Set(['work']))
  expect(closed).toHaveBeenCalledOnce()
  await closeChatNotifications(new Set(['tea']))
  // This fake never fires `onclose`, so the page still holds the notification and closes it again.
  expect(closed).toHaveBeenCalledTimes(2)
  const call = { chatName: 'Tea', senderName: '', preview: 'Incoming call', chatId: 'tea' }
  // The call can ring for another 60 seconds, so closing its chat must spare it.
  await showMessageNotification({ ...call, messageId: 'call', ringsUntil: Date.now() + 60_000 })
  await closeChatNotifications(new Set(['tea']))
  expect(closed).not.toHaveBeenCalledWith('kiv-call')
  vi.unstubAllGlobals()
})

it("names the other person once in a direct chat's notification on a phone", async () => {
  const schedule = vi.fn<LocalNotificationsPlugin['schedule']>(async () => {})
  // Reports a state without `isActive` at once, which counts as background. The platform starts
  // out as active and would otherwise show nothing.
  const app = { addListener: async (_: string, listener: (state: object) => void) => listener({}) }
  const plugins = { App: app, LocalNotifications: { schedule } }
  // On 'ios' no channel is created, so the fake plugin needs only `schedule`.
  vi.stubGlobal('kivShell', {
    platform: 'ios',
    plugin: (name: keyof typeof plugins) => plugins[name],
  })
  await nativePlatform.watchAppState()
  const notice = { chatName: 'Anna', senderName: 'Anna', preview: 'Hello', chatId: 'anna' }
  await showMessageNotification(notice)
  expect(schedule.mock.lastCall![0].notifications).toMatchObject([{ title: 'Anna', body: 'Hello' }])
  vi.unstubAllGlobals()
})
