/*
 * Plays one prepared announce of Boris to Anna and checks the chunk requests that she sends for
 * it. The announce is the first frame that the room records, and the helper that reads requests
 * skips it, so nothing else may be sent before it. Some tests hand frames to Anna by hand and fake
 * the answers; others let the room settle, so that real answers follow. Date and timers are faked,
 * so request timeouts pass only when a test moves the clock.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { CHAT, event, type SyncMember, SyncRoom, talk } from '@test/support/sync/sync-room'
import type { ChunkRequest, ChunkResponse, SyncFrame } from './frames'
import { PLANS_AT_ONCE, REQUEST_TIMEOUT_MS } from './requests'
import { eventsIn } from './serving'

let room: SyncRoom
let boris: SyncMember
let announce: SyncFrame

// The events are logged before the announce is broadcast, since it can tell only of what Boris has
// by then. They lie on three days in three streams, which lets the tests cut by time and by
// stream.
beforeEach(async () => {
  vi.useFakeTimers({ now: Date.parse('2024-05-10T12:00:00Z'), toFake: ['Date', 'setTimeout'] })
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  room = new SyncRoom()
  boris = await room.join('boris')
  await boris.log(
    event('join', '2024-04-01', { st: 'membership', et: 'J' }),
    event('old', '2024-04-30'),
    event('reaction', '2024-05-02', { st: 'reactions', et: 'RC' }),
    ...talk(3, '2024-05-02T10:00:00Z'),
  )
  await boris.coordinator.broadcastAnnounce(CHAT)
  announce = room.frames[0]!.frame
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * Casts without looking at the frame type: after a settled room the list can hold answers too, so
 * take the index before that.
 */
const requests = () => room.frames.slice(1).map(({ frame }) => frame as ChunkRequest)

// The cutoff on May 1 leaves out April 1 and April 30, though both are announced. A start time of
// 1 is likewise raised to the cutoff.
it('asks for nothing that the chat no longer keeps, and tells what is missing', async () => {
  const onMissingHistory = vi.fn()
  const cutoff = Date.parse('2024-05-01T15:00:00Z')
  const anna = await room.join('anna', { horizonMs: () => cutoff, onMissingHistory })
  await anna.receive(announce)
  expect(requests()).toMatchObject([{ need: ['messages:2024-05-02:0', 'reactions:2024-05-02:0'] }])
  expect(onMissingHistory).toHaveBeenLastCalledWith(CHAT, '2024-05-02')
  await anna.coordinator.requestSinceLastReceived(CHAT, 1)
  expect(requests()[1]!.since).toBe(cutoff)
  await room.settle()
  expect(onMissingHistory).toHaveBeenLastCalledWith(CHAT, null)
})

// Receiving the announce already causes a full request, so the restricted one is the last. The
// reactions of May 2 drop out.
it('asks for some streams only', async () => {
  const anna = await room.join('anna')
  await anna.receive(announce)
  const [peer] = anna.coordinator.peers.get(CHAT)!.values()
  await anna.coordinator.requestFromPeer(CHAT, peer!, ['membership', 'messages'])
  expect(requests().at(-1)!.need).toEqual([
    'membership:2024-04-01:0',
    'messages:2024-04-30:0',
    'messages:2024-05-02:0',
  ])
})

// Anna starts with the older events, so just the 4 * 1600 = 6400 new ones may travel. A larger sum
// would mean that some were sent twice.
it('gets a long history that it lacks once', async () => {
  const anna = await room.join('anna')
  await anna.log(...boris.storage.events.values())
  const days = ['03', '04', '05', '06'].map((day) => talk(1600, `2024-05-${day}T10:00:00Z`, day))
  await boris.log(...days.flat())
  await boris.coordinator.broadcastAnnounce(CHAT)
  await room.settle()
  expect(anna.ids).toEqual(boris.ids)
  const answers = room.frames.flatMap(({ frame }) => (frame.T === 'CRS' ? frame : []))
  const carried = answers.map((frame) => eventsIn(frame as ChunkResponse))
  expect(carried.reduce((sum, count) => sum + count)).toBe(4 * 1600)
})

// Each answer is empty but claims more. The first 32 requests leave a follow-up, which sends 32
// again; after those, Anna's history and the peer's announce are unchanged, so the third round is
// not asked. The bound of 1000 ends the loop should that stop fail.
it('soon leaves a member alone who promises more than it has', async () => {
  const anna = await room.join('anna')
  const day = (at: number) => new Date(Date.UTC(2000, 0, at)).toISOString().slice(0, 10)
  const days = Array.from({ length: 100 }, (_, at) => [`${day(at)}:0`, { h: 'x', n: 3000 }])
  await anna.receive({ ...announce, cst: { messages: Object.fromEntries(days) } } as SyncFrame)
  for (let at = 0; at < requests().length && at < 1000; at++) {
    const { rid, mt } = requests()[at]!
    const { S, D } = announce
    await anna.receive({ T: 'CRS', S, D, rid, rt: mt, chunks: [], more: true } as SyncFrame)
  }
  expect(requests()).toHaveLength(2 * PLANS_AT_ONCE)
})

// While the request is pending, the same announce asks nothing. The timeout drops the request and
// forgets the guard for that peer, so the announce then leads to a second request.
it('goes on waiting for the member that has it when another one has nothing', async () => {
  const anna = await room.join('anna')
  await anna.receive(announce)
  const { rid, mt } = requests()[0]!
  const refusal = { T: 'CRS', S: 'did:vera', D: '', rid, rt: mt, chunks: [], why: 'nothing' }
  await anna.receive(refusal as SyncFrame)
  expect(anna.coordinator.getPendingRequestsForChat(CHAT)).toEqual([rid])
  await anna.receive(announce)
  expect(requests()).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(REQUEST_TIMEOUT_MS)
  await anna.receive(announce)
  expect(requests()).toHaveLength(2)
})
