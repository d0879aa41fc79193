/*
 * Tests WebPushService against a fake browser in which the push subscription and the published
 * binding are two separate records that must agree. The tests change one of them, the permission
 * or the push service's answer, call reconcile() or disable(), and then compare both records.
 * Several services can share one browser, as tabs do.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { PushBinding } from '@/chat/start/push-binding'
import { isPushOff } from '@/platform/notifications'
import { startupHealth } from '@/platform/startup-health'
import { base64ToUint8Array, base64UrlToBase64 } from '@/protocol/encoding'
import { type WebPushBinding, WebPushService } from './web-push-service'

const stored = new Map<string, string>()
vi.stubGlobal('localStorage', {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => void stored.set(key, value),
  removeItem: (key: string) => void stored.delete(key),
})
// Keeps what one test stored from reaching the next.
beforeEach(() => stored.clear())

/** A browser whose push service, like a real one, refuses a second key while one is subscribed. */
function createBrowser() {
  const browser = {
    binding: undefined as PushBinding | undefined,
    isGranted: true,
    subscription: null as PushSubscription | null,
    made: 0,
    // Tests replace this to delay or fail the request; pushManager.subscribe awaits it before it
    // makes anything.
    subscribe: () => Promise.resolve(),
  }
  const pushManager = {
    getSubscription: async () => browser.subscription,
    // Refuses whenever a subscription exists, without comparing keys, so an old one has to be
    // unsubscribed before another is made.
    async subscribe({ applicationServerKey }: PushSubscriptionOptionsInit) {
      await browser.subscribe()
      if (browser.subscription) throw new Error('Subscribed with another key')
      // The counter gives each subscription its own endpoint, so a binding left from an earlier
      // one shows up as a mismatch. It also tells how many were made.
      const endpoint = `https://push.example/${++browser.made}`
      return (browser.subscription = {
        endpoint,
        options: { applicationServerKey: (applicationServerKey as Uint8Array).buffer },
        toJSON: () => ({ endpoint, keys: { p256dh: 'p', auth: 'a' } }),
        async unsubscribe() {
          browser.subscription = null
          return true
        },
      } as unknown as PushSubscription)
    },
  }
  // Each call makes a new service over the same browser, with no state of its own from an earlier
  // tab.
  const createTab = () =>
    new WebPushService({
      supported: () => true,
      // Evaluated at each call, so both a withdrawn permission and the user's "off" count at once.
      isAllowed: () => browser.isGranted && !isPushOff(),
      pushManager: async () => pushManager as unknown as PushManager,
      getBinding: async () => browser.binding,
      setBinding: async (binding) => void (browser.binding = binding ?? undefined),
    })
  const published = () => browser.binding as WebPushBinding | undefined
  const isInStep = () => {
    const key = browser.subscription?.options.applicationServerKey
    const known = published()?.wp.vp
    // With one of the two missing, they agree only if the other is missing too. Otherwise both the
    // endpoint and the key bytes have to match.
    if (!key || !known) return !key && !known
    return (
      browser.subscription?.endpoint === published()?.a &&
      Buffer.from(key).equals(base64ToUint8Array(base64UrlToBase64(known)))
    )
  }
  return { browser, createTab, published, isInStep }
}

it('keeps subscription and binding in step, whatever the browser did meanwhile', async () => {
  const { browser, createTab, published, isInStep } = createBrowser()
  const push = createTab()
  // Two tabs reconcile at the same time and must end up with one subscription between them.
  await Promise.all([push.reconcile(), createTab().reconcile()])
  expect([browser.made, isInStep()]).toEqual([1, true])
  expect(published()?.wp.vk).toHaveLength(43)
  const { vp } = published()!.wp

  await browser.subscription?.unsubscribe()
  await push.reconcile()
  // A lost subscription is made anew, hence 2, but under the same vp as before.
  expect([browser.made, isInStep(), published()?.wp.vp]).toEqual([2, true, vp])

  // Swaps the first nine characters of vp, so the binding names a key that the subscription was
  // not made with, while its endpoint still matches.
  browser.binding = {
    ...browser.binding,
    wp: { ...published()!.wp, vp: vp.replace(/^.{9}/, 'BAAAAAAAA') },
  }
  await push.reconcile()
  expect(isInStep()).toBe(true)

  // Without permission, reconcile() has to clear both records, not just stop renewing them.
  browser.isGranted = false
  await push.reconcile()
  expect([browser.subscription, browser.binding]).toEqual([null, undefined])
})

it('stays off after it was turned off, even while a subscription is being made', async () => {
  const { browser, createTab } = createBrowser()
  const push = createTab()
  let finish = (): void => {}
  // The request hangs until finish() is called, which lets the test decide when it ends.
  browser.subscribe = () => new Promise((resolve) => (finish = resolve))
  const subscribing = push.reconcile()
  await vi.waitFor(() => expect(finish).not.toHaveLength(1))
  await push.disable()
  finish()
  await subscribing
  // Neither the earlier reconcile() nor this one may leave a subscription or a binding behind
  // after disable().
  await push.reconcile()
  expect([browser.subscription, browser.binding]).toEqual([null, undefined])
})

it('tells the senders that pushes are off even if the browser fails to unsubscribe', async () => {
  const { browser, createTab } = createBrowser()
  const push = createTab()
  await push.reconcile()
  browser.subscription!.unsubscribe = () => Promise.reject(new DOMException('', 'NetworkError'))
  // The error still reaches the caller, yet the binding must be gone: it is cleared whether or not
  // the browser unsubscribes.
  await expect(push.disable()).rejects.toThrow()
  expect(browser.binding).toBeUndefined()
})

it('never touches a binding of another kind', async () => {
  const { browser, createTab } = createBrowser()
  browser.binding = { s: 'other', a: 'x' }
  await createTab().reconcile()
  await createTab().disable()
  // A count of 0 shows that reconcile() did not even subscribe next to the foreign binding.
  expect([browser.binding, browser.made]).toEqual([{ s: 'other', a: 'x' }, 0])
})

it('notes a push service that cannot be reached, until it can', async () => {
  const { browser, createTab } = createBrowser()
  const unreachable = { code: 'push-unreachable' }
  browser.subscribe = () => Promise.reject(new DOMException('Registration failed', 'AbortError'))
  await expect(createTab().reconcile()).rejects.toMatchObject(unreachable)

  vi.useFakeTimers()
  // A promise that never settles plays a push service that gives no answer, so only a time limit
  // in the service can end the wait.
  const silent = vi.fn<() => Promise<void>>(() => new Promise(() => {}))
  browser.subscribe = silent
  // The expectation is attached before the clock moves, so the rejection has a handler when it
  // comes.
  const failing = expect(createTab().reconcile()).rejects.toMatchObject(unreachable)
  // Moves on only once the request has begun; the 31 s below are meant to pass while it is
  // pending.
  await vi.waitFor(() => expect(silent).toHaveBeenCalled())
  await vi.advanceTimersByTimeAsync(31_000)
  await failing
  vi.useRealTimers()
  expect(startupHealth.problem('push')).toMatchObject(unreachable)
  browser.subscribe = () => Promise.resolve()
  // Another tab's success clears the problem, since startupHealth is shared by the services.
  await createTab().reconcile()
  expect(startupHealth.problem('push')).toBeUndefined()
})
