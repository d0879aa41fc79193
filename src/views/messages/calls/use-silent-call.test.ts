/*
 * Drives the check for silent calls on a fake clock. `follow` sets up one call, with stores whose
 * connection and call view the test controls; `isSilentAfter` then swaps the view, lets time pass
 * and reads the result. The steps of a test build on each other, since elapsed time, the
 * connection and changes to `call` carry over.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import { fakeStores } from '@test/support/fakes/stores'
import { NO_ACTIONS } from '@/calls/service/idle-view'
import type { CallView } from '@/calls/service/types'
import type { CallRecord } from '@/protocol/events/calls'
import { type Calls, callStorePorts } from '@/stores/calls'
import { useSilentCall } from './use-silent-call'

afterEach(() => void vi.useRealTimers())

/** Follows a call as Anna. */
function follow(facts: Partial<CallRecord> = {}) {
  vi.useFakeTimers()
  const { contract } = fakeStores()
  const news = shallowRef<Partial<CallView>>({})
  // An idle view counts as silence only if `canCall` is set, so without it no idle step could
  // yield true.
  const viewFor = () => ({ actions: { ...NO_ACTIONS, canCall: true }, ...news.value }) as CallView
  callStorePorts.fill({ calls: { viewFor } as Partial<Calls> as Calls })
  const call: CallRecord = {
    cid: 'ours',
    chatId: 'tea',
    initiator: 'anna',
    startedAt: 0,
    media: 'audio',
    participants: [],
    ...facts,
  }
  const now = shallowRef(new Date())
  const isSilent = effectScope().run(() =>
    useSilentCall(
      () => 'tea',
      () => call,
      now,
    ),
  )!
  const isSilentAfter = async (heard: Partial<CallView>, ms = 30_000) => {
    news.value = heard
    // Lets the watchers see the new view, so that their delays start before the clock moves.
    await nextTick()
    await vi.advanceTimersByTimeAsync(ms)
    return isSilent.value
  }
  return { contract, call, now, isSilentAfter }
}

test('tells whether anybody is heard in a call, but not before we have been online', async () => {
  const { contract, call, now, isSilentAfter } = follow()
  expect(await isSilentAfter({ phase: 'idle' })).toBe(false)
  contract.push('connection', () => ({ online: true, relays: [] }))
  // The 30 seconds offline have used up the delay of the silence itself, so only the time of
  // listening since the connection is left to wait for.
  expect(await isSilentAfter({ phase: 'idle' }, 9000)).toBe(true)
  expect(await isSilentAfter({ phase: 'idle' })).toBe(true)
  expect(await isSilentAfter({ phase: 'ringing_in', cid: 'ours' })).toBe(false)
  expect(await isSilentAfter({ phase: 'active', cid: 'next' })).toBe(true)
  // Without a connection, nobody tells that the call has ended.
  contract.push('connection', () => ({ online: false, relays: [] }))
  expect(await isSilentAfter({ phase: 'idle' })).toBe(true)
  // Others go on with a call that the user has declined.
  expect(await isSilentAfter({ phase: 'idle', cid: 'ours' })).toBe(false)
  // A new call has a card before its first heartbeat comes.
  call.startedAt = Date.now()
  now.value = new Date()
  expect(await isSilentAfter({ phase: 'idle' })).toBe(false)
  // Once somebody has answered, both would be heard.
  call.spots = ['anna#phone', 'boris#phone']
  // `call` is not reactive, and while it counted as new the view was not read, so a new `now`
  // makes the result take up the spots.
  now.value = new Date()
  expect(await isSilentAfter({ phase: 'idle' }, 9000)).toBe(true)
})

test('need not listen for a call that everybody else has left', async () => {
  const spots = ['anna#phone', 'boris#phone']
  const left = follow({ spots, leftSpots: ['boris#phone'] })
  expect(await left.isSilentAfter({ phase: 'active', cid: 'ours' }, 3000)).toBe(false)
  expect(await left.isSilentAfter({ phase: 'idle' }, 3000)).toBe(true)
  const running = follow({ spots: [...spots, 'clara#phone'], leftSpots: ['boris#phone'] })
  // Anna and Clara are both still present, so the short delay of 2000 ms for a deserted call does
  // not apply.
  expect(await running.isSilentAfter({ phase: 'idle' }, 3000)).toBe(false)
  // Without a line, the user does not hear that the other one hangs up as well.
  const hungUp = follow({ spots, leftSpots: ['anna#phone'] })
  expect(await hungUp.isSilentAfter({ phase: 'idle' }, 3000)).toBe(true)
})
