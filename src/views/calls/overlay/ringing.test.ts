/*
 * Checks `watchNodeCalls` against a replaced call store that has no call service and takes its
 * incoming calls from the test.
 */
import { expect, it, vi } from 'vitest'
import { nextTick, shallowRef } from 'vue'
import type { CallView } from '@/calls/service/types'
import { watchNodeCalls } from './ringing'

const incoming = shallowRef<readonly Partial<CallView>[]>([])
vi.mock('@/stores/calls', () => ({
  callService: () => undefined,
  calls: () => ({ overview: () => ({ incoming: incoming.value }) }),
}))

it('announces a call in a local node at once, and again when its caller becomes known', async () => {
  const onIncoming = vi.fn<Parameters<typeof watchNodeCalls>[0]>()
  watchNodeCalls(onIncoming)
  const call = { chatId: 'tea', phase: 'ringing_in' } as const
  const named = { ...call, caller: { did: 'anna', name: 'Anna' } }
  // The last view is a mere copy, so it must not be reported again.
  for (const view of [call, named, { ...named }]) {
    incoming.value = [view]
    // The watcher runs once per tick, so without this wait it would see only the last view.
    await nextTick()
  }
  expect(onIncoming.mock.calls).toMatchObject([
    [{ chatId: 'tea', isCallerUnknown: true }],
    [{ chatId: 'tea', from: 'anna', isCallerUnknown: false }],
  ])
})
