import { afterEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import { fakeStores } from '@test/support/fakes/stores'
import { NO_ACTIONS } from '@/calls/service/idle-view'
import type { CallView } from '@/calls/service/types'
import { type Calls, callStorePorts } from '@/stores/calls'
import { useSilentCall } from './use-silent-call'

afterEach(() => void vi.useRealTimers())

test('tells whether anybody is heard in a call, but not while we are offline', async () => {
  vi.useFakeTimers()
  const { contract } = fakeStores()
  const news = shallowRef<Partial<CallView>>({})
  const viewFor = () => ({ actions: { ...NO_ACTIONS, canCall: true }, ...news.value }) as CallView
  callStorePorts.fill({ calls: { viewFor } as Partial<Calls> as Calls })
  const call = { cid: 'ours', chatId: 'tea', initiator: 'anna', startedAt: 0, participants: [] }
  const now = shallowRef(new Date())
  const isSilent = effectScope().run(() =>
    useSilentCall(
      () => 'tea',
      () => ({ ...call, media: 'audio' }),
      now,
    ),
  )!
  const isSilentAfter = async (heard: Partial<CallView>) => {
    news.value = heard
    await nextTick()
    await vi.advanceTimersByTimeAsync(30_000)
    return isSilent.value
  }
  expect(await isSilentAfter({ phase: 'idle' })).toBe(false)
  contract.push('connection', () => ({ online: true, relays: [] }))
  expect(await isSilentAfter({ phase: 'idle' })).toBe(true)
  expect(await isSilentAfter({ phase: 'ringing_in', cid: 'ours' })).toBe(false)
  expect(await isSilentAfter({ phase: 'active', cid: 'next' })).toBe(true)
  // Others go on with a call that the user has declined.
  expect(await isSilentAfter({ phase: 'idle', cid: 'ours' })).toBe(false)
  // A new call has a card before its first heartbeat comes.
  call.startedAt = Date.now()
  now.value = new Date()
  expect(await isSilentAfter({ phase: 'idle' })).toBe(false)
})
