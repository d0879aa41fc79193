/*
 * Drives a `ConnectionManager` with a fake page, so that visibility, network and app events happen
 * exactly when a test triggers them. The router is real, and spies on it show which events lead to
 * a reconnect. The tests cover normal start-up and teardown, start-up without a reachable relay,
 * and events that arrive before start-up has finished.
 */
import { expect, test, vi } from 'vitest'
import { testClient, testPool, testRelay } from '@test/support/relay/relay-client'
import { ConnectionManager } from './connection-manager'

/** A fake document, window and native shell whose events the test triggers. */
function fakePage() {
  const document = Object.assign(new EventTarget(), { visibilityState: 'visible' as const })
  const window = new EventTarget()
  const listeners = new Set<(isActive: boolean) => void>()
  const platform = {
    initialize: async () => {},
    // The returned function removes the listener; the manager keeps it and calls it in `destroy`.
    onAppStateChange(listener: (isActive: boolean) => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
  return {
    deps: { document, window, platform } as ConstructorParameters<typeof ConnectionManager>[1],
    // Sets the state before dispatching, because the manager's handler reads `visibilityState`
    // when the event arrives.
    show: (visibilityState: string) => {
      Object.assign(document, { visibilityState })
      document.dispatchEvent(new Event('visibilitychange'))
    },
    goOnline: () => window.dispatchEvent(new Event('online')),
    setAppActive: (isActive: boolean) => listeners.forEach((listener) => listener(isActive)),
  }
}

test('connects once, then reconnects when the tab becomes visible, the network returns or the app resumes', async () => {
  const relay = await testRelay()
  // A delay of ten minutes keeps the router's own retries out of the test.
  const { router } = testClient({ reconnectDelay: 600_000 })
  await router.initialize()
  await router.addPool(await testPool(relay.url))
  const page = fakePage()
  const manager = new ConnectionManager(router, page.deps)
  // The second call starts while the first is running, and both wait for the same initialization.
  await Promise.all([manager.initialize(), manager.initialize()])
  expect([manager.isInitialized, manager.isConnecting]).toEqual([true, false])
  expect(router.getConnections()).toMatchObject([{ status: 'connected' }])

  // The spies come after start-up, so the counts below cover the page events alone: hidden adds 0,
  // visible and online make 2, and resuming makes 3.
  const back = vi.spyOn(router, 'networkMayBeBack')
  const ping = vi.spyOn(router, 'setPingInterval')
  page.show('hidden')
  expect(back).toHaveBeenCalledTimes(0)
  page.show('visible')
  page.goOnline()
  expect(back).toHaveBeenCalledTimes(2)
  page.setAppActive(false)
  expect([manager.isBackground, ping.mock.lastCall, back.mock.calls.length]).toEqual([
    true,
    [60_000],
    2,
  ])
  page.setAppActive(true)
  expect([manager.isBackground, ping.mock.lastCall, back.mock.calls.length]).toEqual([
    false,
    [30_000],
    3,
  ])

  // The same three events follow, and the count has to stay at 3 now that the listeners are gone.
  manager.destroy()
  page.show('visible')
  page.goOnline()
  page.setAppActive(true)
  expect(back).toHaveBeenCalledTimes(3)
  expect([manager.isInitialized, router.getConnections()]).toEqual([false, []])
})

test('initializes even with no pools or an unreachable relay', async () => {
  const relay = await testRelay()
  // Starting and then stopping the relay leaves an address at which nothing answers.
  await relay.stop()
  const { router } = testClient()
  const page = fakePage()
  const manager = new ConnectionManager(router, page.deps)
  await manager.initialize()
  expect(router.getConnections()).toEqual([])
  // Destroying also clears `isInitialized`; without that, the next `initialize` would return at
  // once and never try the new pool.
  manager.destroy()

  await router.addPool(await testPool(relay.url))
  await manager.initialize()
  expect(manager.isInitialized).toBe(true)
  await relay.start()
  page.goOnline()
  await expect.poll(() => router.getReadyPoolIds().length).toBe(1)
})

test('reconnects when the network returns while the first connections are still being opened', async () => {
  const { router } = testClient()
  await router.initialize()
  await router.addPool(await testPool('ws://127.0.0.1:9'))
  // This promise never settles, which holds the manager in the middle of connecting. For the same
  // reason `initialize` is not awaited below.
  const connectAll = vi.spyOn(router, 'connectAll').mockReturnValue(new Promise(() => {}))
  const back = vi.spyOn(router, 'networkMayBeBack')
  const page = fakePage()
  void new ConnectionManager(router, page.deps).initialize()
  await vi.waitFor(() => expect(connectAll).toHaveBeenCalled())
  page.goOnline()
  expect(back).toHaveBeenCalledOnce()
})
