/*
 * Checks `listPins` on its own, then the object from `setUpChatPins`, which runs on a real
 * `MessagePins` over a fake contract and fake timers. Each chat's collection already holds one
 * pin, but it can only be watched once `showMembers` has supplied a creator, whose DID is the
 * collection's owner. The tests judge the result by `has`, by the collections still watched and by
 * the commands the contract was asked to run.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { measureClock } from '@test/support/measure-clock'
import { fakeContract } from '@test/support/fakes/contract'
import type { MemberEntry } from '@/client/contract/types'
import { PINS_RETRY_MS, setUpChatPins } from '.'
import { listPins, MessagePins } from './message-pins'

afterEach(() => void vi.useRealTimers())

const CREATOR: MemberEntry = {
  did: 'did:anna',
  avatarId: 'anna',
  hotPublicKey: '',
  joinedAt: new Date(0),
  isCreator: true,
}

function setUp() {
  vi.useFakeTimers()
  const contract = fakeContract()
  const showMembers = (active: MemberEntry[]) =>
    contract.push('members', ({ chat }) => ({ chatId: chat, active, former: [], loaded: true }))
  contract.push('collection', ({ chat, owner, name }) => ({
    chatId: chat,
    owner,
    name,
    values: [{ key: `msg:${chat}-1`, state: { t: 1 }, ts: 1, author: { id: owner, name: '' } }],
  }))
  return { contract, showMembers, pins: setUpChatPins(new MessagePins(contract.client)) }
}

it('lists pins newest first, but not by a time in the future, and skips malformed records', () => {
  const states = {
    'msg:lie': { t: Number.MAX_SAFE_INTEGER },
    'msg:b': { t: 2 },
    'msg:c': { t: 3 },
    'msg:a': { t: 2 },
    'msg:d': { t: '9' },
    'msg:e': null,
    x: { t: 9 },
  }
  const pins = listPins(Object.entries(states).map(([key, state]) => ({ key, state })))
  // The first two share the time 2 with nobody else, so the smaller id `a` goes above `b`; `lie`
  // counts as time 0 and sinks to the end. A time given as text, a null state and a key without
  // the prefix drop the other three.
  expect(pins.map(({ messageId }) => messageId)).toEqual(['c', 'a', 'b', 'lie'])
})

it('keeps the pins of each chat until its last user closes it', async () => {
  const { contract, showMembers, pins } = setUp()
  showMembers([CREATOR])
  // `tea` gets two users and `work` one, so a single close of each leaves only `tea` watched.
  for (const chat of ['tea', 'tea', 'work']) pins.open(chat)
  await vi.advanceTimersByTimeAsync(10)
  pins.close('tea')
  pins.close('work')
  expect([pins.has('tea', 'tea-1'), pins.has('work', 'work-1')]).toEqual([true, false])
  expect(contract.watched('collection')).toEqual([{ chat: 'tea', owner: 'did:anna', name: 'pins' }])
})

it("retries watching pins until the chat's creator is known, unless the chat was closed", async () => {
  const { contract, showMembers, pins } = setUp()
  // Without a creator among the members, `watch` resolves with undefined, which is what leads to
  // the retry.
  showMembers([])
  pins.open('tea')
  pins.open('work')
  await vi.advanceTimersByTimeAsync(10)
  pins.close('work')
  showMembers([CREATOR])
  await vi.advanceTimersByTimeAsync(PINS_RETRY_MS + 10)
  expect(contract.watched('collection').map(({ chat }) => chat)).toEqual(['tea'])
})

it('pins in an open chat while a local node is away and tells no members', async () => {
  const { contract, showMembers, pins } = setUp()
  showMembers([CREATOR])
  pins.open('tea')
  await vi.advanceTimersByTimeAsync(10)
  // The owner was remembered when the chat was opened, so the write goes out without asking for
  // the members again.
  contract.hold('members')
  void pins.toggle('tea', 'one')
  await vi.advanceTimersByTimeAsync(10)
  expect(contract.asked).toMatchObject([{ name: 'collection.write', params: { key: 'msg:one' } }])
})

it('dates a pin by the clock of the relay, so that the newest is on top for everybody', async () => {
  const { contract, showMembers, pins } = setUp()
  showMembers([CREATOR])
  // Two hours ahead of the local clock, turned from milliseconds into microseconds.
  const relayTime = (Date.now() + 7_200_000) * 1000
  measureClock(-7_200_000)
  // The chat was never opened here, so the write has to look up the owner itself.
  await pins.toggle('dev:tea', 'one')
  const { state } = contract.asked[0]!.params as { state: { t: number } }
  expect(Math.abs(state.t - relayTime)).toBeLessThan(1_000_000)
})

it('sends a pin and its removal at once', async () => {
  const { contract, showMembers, pins } = setUp()
  showMembers([CREATOR])
  pins.open('tea')
  await vi.advanceTimersByTimeAsync(10)
  await pins.toggle('tea', 'two')
  // `tea-1` is the pin the collection starts with, so this toggle removes it, while the one before
  // adds a pin.
  await pins.toggle('tea', 'tea-1')
  expect(contract.asked.map(({ params }) => params)).toMatchObject([
    { key: 'msg:two', now: true },
    { key: 'msg:tea-1', now: true },
  ])
})
