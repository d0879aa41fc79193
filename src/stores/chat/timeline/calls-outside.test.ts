/*
 * Plays one call, split into start, refusal and end events, through `createCallFinder` over a fake
 * contract that answers the one-off read once the test pushes rows.
 */
import { expect, test, vi } from 'vitest'
import { fakeContract } from '@test/support/fakes/contract'
import type { TimelineRow } from '@/client/contract/types'
import type { CallFacts } from '@/protocol/types'
import { createCallFinder } from './calls-outside'

const event = (id: string, facts: Partial<CallFacts>): TimelineRow => ({
  id,
  chatId: 'tea',
  senderAvatarId: 'anna',
  type: 'call',
  content: '',
  createdAt: new Date(0),
  ts: 0,
  status: 'sent',
  call: {
    cid: 'call',
    chatId: 'tea',
    initiator: '',
    startedAt: 0,
    media: 'audio',
    participants: [],
    ...facts,
  },
})
const offer = event('offer', { initiator: 'anna' })
const decline = event('decline', { rejectedBy: ['clara'] })
const end = event('end', { durationSec: 60, endedTs: 60_000 })

test('finds the events of a call whose start is not loaded, and keeps those that no longer are', async () => {
  const { client, push, watched } = fakeContract()
  const onFound = vi.fn()
  const findCalls = createCallFinder('tea', client, onFound)
  const newest = { messages: [end], hasOlder: true, hasNewer: false }
  // Only `end` is loaded, its `initiator` is empty and `hasOlder` is true, so this call starts a
  // search; no event outside the window is known yet.
  expect(findCalls(newest)).toBeUndefined()
  const whole = { chatId: 'tea', hasOlder: false, hasNewer: false }
  push('timeline', ({ around }) => ({ ...whole, messages: around ? [offer, decline, end] : [] }))
  await vi.waitFor(() => expect(onFound).toHaveBeenCalledTimes(1))
  expect(findCalls(newest)).toEqual([offer, decline])
  expect(watched('timeline')).toEqual([])

  const follow = createCallFinder('tea', client, onFound)
  // A fresh finder sees the start, and with `hasNewer` false the absent end causes no read. Once
  // the window moves to `end`, both earlier rows come from memory.
  expect(follow({ ...newest, messages: [offer, decline], hasOlder: false })).toBeUndefined()
  expect(follow(newest)).toEqual([offer, decline])
  expect(watched('timeline')).toEqual([])
})
