/*
 * Checks the functions behind the call screens one at a time, with plain data in place of a
 * running call. Only the ringing test needs stores, for the list of blocked people. The toast is
 * replaced for the whole module, so that the failure test can read the text the user would get.
 */
import { expect, test, vi } from 'vitest'
import type { CallView } from '@/calls/service/types'
import { showOutcome } from '@/shell/dialogs/toast'
import { useBlockedList } from '@/stores/blocked-list'
import { fakeStores } from '@test/support/fakes/stores'
import { callDuration } from './call-duration'
import { callNoSoundNotice } from './starting/no-sound-notice'
import { commonTrouble, silenceTextKey } from './participant-state'
import { ringingChatOf } from './overlay/ringing'
import { reportCallFailure } from './starting/report-call-failure'
import { columnsFor } from './stage/stage-grid'

test.each([
  [undefined, ''],
  [1000, '00:00'],
  [-74_600, '01:15'],
  [-4_500_000, '75:00'],
])('formats the time since %s ms as "%s"', (startedAt, text) => {
  // With `now` at 1, a start at 1000 lies in the future and is held at zero. A start at -74600
  // gives 74.601 seconds, rounded to 75. Minutes run on past 60.
  expect(callDuration(startedAt, 1)).toBe(text)
})

test('rings for the first call that is announced, confirmed and neither muted nor blocked', () => {
  const { contract } = fakeStores()
  useBlockedList()
  contract.push('blocked', { blocked: [{ did: 'did:boris', ts: 1 }] })
  const call = (chatId: string, facts: Partial<CallView> = {}) =>
    ({ chatId, phase: 'ringing_in', ...facts }) as CallView
  // Each of the first four calls fails exactly one condition. The last has no `live` at all, which
  // still rings, since only `false` means unconfirmed.
  const calls = [
    call('running', { joinable: true }),
    call('unconfirmed', { live: false }),
    call('muted'),
    call('blocked', { caller: { did: 'did:boris', name: 'Boris' } }),
    call('tea'),
  ]
  expect(ringingChatOf(calls, (chatId) => chatId === 'muted')).toBe('tea')
  expect(ringingChatOf(calls.slice(0, 4), (chatId) => chatId === 'muted')).toBeUndefined()

  // The user's answer to one call may wait for a password while another begins to ring.
  const [first, second] = [call('tea', { cid: 'first' }), call('work', { cid: 'second' })]
  // The answered call is recognised by its `cid`, so it falls silent while the other one rings.
  expect(ringingChatOf([first], () => false, first)).toBeUndefined()
  expect(ringingChatOf([first, second], () => false, first)).toBe('work')
})

// The name "constructor" is inherited by every ordinary object, so looking a code up in one must
// not find it. It gets the same result as "crashed".
test.each([
  [undefined, true, false],
  ['no-calls', false, true],
  ['no-mic', true, false],
  ['crashed', true, true],
  ['constructor', true, true],
])('with calls unavailable as "%s", shows the button: %s, and blocks it: %s', (code, ...facts) => {
  const { shown, blocks } = callNoSoundNotice(code)
  expect([shown, blocks]).toEqual(facts)
})

// Vitest moves this above the imports, so the tested modules already load the replaced toast.
vi.mock('@/shell/dialogs/toast', () => ({ showOutcome: vi.fn<typeof showOutcome>() }))

test.each([
  ['NotAllowedError', 'microphone not allowed'],
  ['NotFoundError', 'no working microphone found'],
])('explains a %s of the microphone', (name, reason) => {
  vi.spyOn(console, 'error').mockReturnValueOnce()
  // The message is empty, so the reason can come only from the error's name.
  reportCallFailure(new DOMException('', name))
  expect(showOutcome).toHaveBeenLastCalledWith('danger', `Call did not start: ${reason}`)
})

test('names a trouble for everybody only if it is the same with everybody', () => {
  const busy = { trouble: 'relay_busy' } as const
  expect(commonTrouble([busy, busy])).toBe('relay_busy')
  expect(commonTrouble([busy, { trouble: 'no_route' }])).toBeUndefined()
  // One participant without a trouble is enough to have no common one.
  expect(commonTrouble([busy, {}])).toBeUndefined()
  expect(commonTrouble([])).toBeUndefined()
})

test('says that nobody can be heard only if all connections are down', () => {
  const keyFor = (...states: RTCPeerConnectionState[]) => {
    const others = states.map((state) => ({ state, isThisDevice: false }))
    // This device is always connected here, yet the results below follow the others alone. One
    // connected participant is enough to say nothing.
    return silenceTextKey({ participants: [{ state: 'connected', isThisDevice: true }, ...others] })
  }
  expect(keyFor()).toBeUndefined()
  expect(keyFor('disconnected', 'connected')).toBeUndefined()
  expect(keyFor('disconnected', 'disconnected')).toBe('call.reconnecting')
  expect(keyFor('new')).toBe('call.state.connecting')
})

// The shape of the area counts as well as the number of tiles: two are stacked in a narrow area
// and side by side in a wide one. Ten in three columns make four rows, about 130 × 150 pixels each
// without gaps.
test.each([
  [2, 390, 600, 1],
  [2, 1280, 600, 2],
  [5, 1280, 600, 3],
  [10, 390, 600, 3],
])(
  'lays %d tiles out in an area of %d × %d pixels in %d columns',
  (tiles, width, height, columns) => {
    expect(columnsFor(tiles, width, height)).toBe(columns)
  },
)
