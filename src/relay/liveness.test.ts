import { expect, test, vi } from 'vitest'
import { routerWithFakeRelay } from '@test/support/relay/fake-relay'

test('reconnects when a relay stops answering pings, but not when it is merely idle', async () => {
  const { line, router } = routerWithFakeRelay()
  await router.connectToServer('ws://relay.example/ws', [])
  const states: boolean[] = []
  router.onConnection((_, connected) => states.push(connected))
  await vi.advanceTimersByTimeAsync(600_000)
  line.answers = false
  await vi.advanceTimersByTimeAsync(60_000)
  // Simulates waking from sleep: a message that arrived meanwhile is only delivered now.
  line.sendPong()
  await vi.advanceTimersByTimeAsync(59_999)
  expect(states).toEqual([])
  await vi.advanceTimersByTimeAsync(2000)
  expect(states).toEqual([false, true])
})
