/*
 * Exercises the asking side of the history exchange: which days a member requests after an
 * announce, when she repeats a request or gives up, and when the notice about missing history is
 * cleared. Before each test Boris logs six events and announces them, and that announce is kept so
 * that a test can hand it to Anna itself. Her requests are then read back from the frames recorded
 * by the group. Answers come through `room.settle()` or are built by hand, and a fake clock lets
 * request timeouts pass at once.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import {
  CHAT,
  event,
  type SyncMember,
  SyncGroup,
  messageEvents,
} from '@test/support/sync/sync-group'
import type { ChunkRequest, ChunkResponse, ChunkStateAnnounce, SyncFrame } from '../wire/frames'
import { MAX_REQUESTS_AT_ONCE, REQUEST_TIMEOUT_MS } from './requests'
import { countResponseEvents } from './responses'

let room: SyncGroup
let boris: SyncMember
let announce: SyncFrame

beforeEach(async () => {
  vi.useFakeTimers({ now: Date.parse('2024-05-10T12:00:00Z'), toFake: ['Date', 'setTimeout'] })
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  room = new SyncGroup()
  boris = await room.join('boris')
  await boris.log(
    event('join', '2024-04-01', { st: 'membership', et: 'J' }),
    event('old', '2024-04-30'),
    event('reaction', '2024-05-02', { st: 'reactions', et: 'RC' }),
    ...messageEvents(3, '2024-05-02T10:00:00Z'),
  )
  await boris.coordinator.broadcastAnnounce(CHAT)
  announce = room.frames[0]!.frame
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * Frame 0 is Boris's announce. The cast holds only while nobody but Anna has sent anything since,
 * so the tests read this before settling, or feed her the answers by hand.
 */
const requests = () => room.frames.slice(1).map(({ frame }) => frame as ChunkRequest)

it('requests only membership events before the retention horizon, and reports the earliest missing day', async () => {
  const onMissingHistory = vi.fn()
  const cutoff = Date.parse('2024-05-01T15:00:00Z')
  const anna = await room.join('anna', { horizonMs: () => cutoff, onMissingHistory })
  await anna.receive(announce)
  // The cutoff at 15:00 on 1 May rules out the messages of 30 April, while the membership day of 1
  // April is requested although it is older.
  expect(requests()).toMatchObject([
    { need: ['membership:2024-04-01:0', 'messages:2024-05-02:0', 'reactions:2024-05-02:0'] },
  ])
  // Membership days do not count as missing history, or this would be 1 April.
  expect(onMissingHistory).toHaveBeenLastCalledWith(CHAT, '2024-05-02')
  await anna.coordinator.requestSinceLastReceived(CHAT, 1)
  // A start of 1 lies before the horizon, so the request has to carry the cutoff instead.
  expect(requests()[1]!.since).toBe(cutoff)
  await room.settle()
  expect(onMissingHistory).toHaveBeenLastCalledWith(CHAT, null)
})

it('reports no missing day once its messages have arrived live before the answer', async () => {
  const onMissingHistory = vi.fn()
  const anna = await room.join('anna', { onMissingHistory })
  await anna.receive(announce)
  expect(onMissingHistory).toHaveBeenLastCalledWith(CHAT, '2024-04-30')
  // Anna now holds all that she asked for, so the answer applies nothing, and the notice has to be
  // cleared all the same.
  await anna.log(...boris.storage.events.values())
  await room.settle()
  expect(anna.applied).toEqual([])
  expect(onMissingHistory).toHaveBeenLastCalledWith(CHAT, null)
})

it('reports no missing day once nobody has answered for it', async () => {
  const onMissingHistory = vi.fn()
  const anna = await room.join('anna', { onMissingHistory })
  await anna.receive(announce)
  await vi.advanceTimersByTimeAsync(REQUEST_TIMEOUT_MS)
  // She asks once more.
  expect(onMissingHistory).toHaveBeenLastCalledWith(CHAT, '2024-04-30')
  // The history has not changed since the repeated request, so `requestRemaining` finds the same
  // fingerprint and stops. No pending request names a missing day any more.
  await vi.advanceTimersByTimeAsync(REQUEST_TIMEOUT_MS)
  expect(onMissingHistory).toHaveBeenLastCalledWith(CHAT, null)
})

it('reports no missing day once the member who announced it has refused to send it', async () => {
  const onMissingHistory = vi.fn()
  const anna = await room.join('anna', { onMissingHistory })
  const { S, D, cst } = announce as ChunkStateAnnounce
  // This request stays open.
  await anna.receive({ ...announce, cst: { membership: cst.membership } } as SyncFrame)
  await anna.receive(announce)
  expect(onMissingHistory).toHaveBeenLastCalledWith(CHAT, '2024-04-30')
  const { rid, mt } = requests()[1]!
  // Refuses the second request only. The first one is still pending, but it covers just membership
  // and has no missing day, so it must not keep the notice up.
  await anna.receive({ T: 'CRS', S, D, rid, rt: mt, chunks: [], why: 'nothing' } as SyncFrame)
  expect(onMissingHistory).toHaveBeenLastCalledWith(CHAT, null)
})

it('restricts a request to the given streams', async () => {
  const anna = await room.join('anna')
  await anna.receive(announce)
  const [peer] = anna.coordinator.peers.get(CHAT)!.values()
  await anna.coordinator.requestFromPeer(CHAT, peer!, ['membership', 'messages'])
  expect(requests().at(-1)!.need).toEqual([
    'membership:2024-04-01:0',
    'messages:2024-05-02:0',
    'messages:2024-04-30:0',
  ])
})

it('goes on fetching history after the clock of the device was set back', async () => {
  const anna = await room.join('anna')
  await anna.receive(announce)
  await room.settle()
  // The next announce is thus received at an earlier clock time than the first one.
  vi.setSystemTime(Date.now() - 2 * 3_600_000)
  await boris.log(event('new', '2024-05-10'))
  await boris.coordinator.broadcastAnnounce(CHAT)
  await room.settle()
  expect(anna.ids).toEqual(boris.ids)
})

it('transfers each event of a long missing history exactly once', async () => {
  const anna = await room.join('anna')
  await anna.log(...boris.storage.events.values())
  const days = ['03', '04', '05', '06'].map((day) =>
    messageEvents(1600, `2024-05-${day}T10:00:00Z`, day),
  )
  await boris.log(...days.flat())
  await boris.coordinator.broadcastAnnounce(CHAT)
  await room.settle()
  expect(anna.ids).toEqual(boris.ids)
  const answers = room.frames.flatMap(({ frame }) => (frame.T === 'CRS' ? frame : []))
  const carried = answers.map((frame) => countResponseEvents(frame as ChunkResponse))
  // Equal ids would not reveal an event that was sent twice, but the total of 6400 carried events
  // does.
  expect(carried.reduce((sum, count) => sum + count)).toBe(4 * 1600)
})

it('fills a gap in the middle of a day that is too large for one response', async () => {
  const anna = await room.join('anna')
  const day = messageEvents(3500, '2024-05-03T10:30:00Z', 'day')
  // Messages are one second apart, so the five that Anna lacks run from 10:46:40 to 10:46:44.
  await anna.log(...boris.storage.events.values(), ...day.slice(0, 1000), ...day.slice(1005))
  await boris.log(...day)
  await boris.coordinator.broadcastAnnounce(CHAT)
  await room.settle()
  expect(anna.ids).toEqual(boris.ids)
})

it('stops requesting from a peer that announces more than it delivers', async () => {
  const anna = await room.join('anna')
  const day = (at: number) => new Date(Date.UTC(2000, 0, at)).toISOString().slice(0, 10)
  const days = Array.from({ length: 100 }, (_, at) => [`${day(at)}:0`, { h: 'x', n: 3000 }])
  await anna.receive({ ...announce, cst: { messages: Object.fromEntries(days) } } as SyncFrame)
  // The list grows while the loop answers it. The bound of 1000 ends the test if the requests
  // never stop.
  for (let at = 0; at < requests().length && at < 1000; at++) {
    const { rid, mt } = requests()[at]!
    const { S, D } = announce
    await anna.receive({ T: 'CRS', S, D, rid, rt: mt, chunks: [], more: true } as SyncFrame)
  }
  // The first 32 requests leave a follow-up, which sends 32 more. After those, nothing has changed
  // in the log, so no third round starts.
  expect(requests()).toHaveLength(2 * MAX_REQUESTS_AT_ONCE)
})

it('keeps a request pending when a different peer answers "nothing"', async () => {
  const anna = await room.join('anna')
  await anna.receive(announce)
  const { rid, mt } = requests()[0]!
  // Request id and tag are right, and only the sender is wrong.
  const refusal = { T: 'CRS', S: 'did:vera', D: '', rid, rt: mt, chunks: [], why: 'nothing' }
  await anna.receive(refusal as SyncFrame)
  expect(anna.coordinator.getPendingRequestsForChat(CHAT)).toEqual([rid])
  await anna.receive(announce)
  expect(requests()).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(REQUEST_TIMEOUT_MS)
  expect(requests()).toHaveLength(2)
})
