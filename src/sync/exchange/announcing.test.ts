/*
 * Runs sync members in one shared chat against a simulated clock and checks which frames they send
 * and which events reach whom. Each test starts from a fresh group in which Anna and Boris hold
 * the same history, so a difference comes from what the test logs. The group records the frames in
 * order. Tests therefore note the length of that record, act, move the clock on and compare what
 * was added. Timers fire only when the clock is moved, so a sync that waits on one must be started
 * without awaiting it.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { sleep } from '@/base/sleep'
import {
  CHAT,
  event,
  type SyncMember,
  SyncGroup,
  messageEvents,
} from '@test/support/sync/sync-group'
import { MAX_PEERS_PER_CHAT } from './comparing'
import { FLOW_GAP_MS } from './history-flow'
import { countResponseEvents } from './responses'
import { type ChunkStateAnnounce, MAX_EVENTS_PER_CRS, type SyncFrame } from '../wire/frames'

const START = Date.parse('2024-05-10T12:00:00Z')

let room: SyncGroup
let anna: SyncMember
let boris: SyncMember

beforeEach(async () => {
  vi.useFakeTimers({ now: START, toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  room = new SyncGroup()
  anna = await room.join('anna')
  boris = await room.join('boris')
  const old = messageEvents(3, '2024-05-01T10:00:00Z')
  await anna.log(...old)
  await boris.log(...old)
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * The async variant lets promise callbacks run between timers, so a timer armed by awaited code is
 * reached in the same call.
 */
const later = (ms: number) => vi.advanceTimersByTimeAsync(ms)

describe('events missed in an idle chat', () => {
  it('are fetched after a reconnect, even after repeated syncs that found nothing', async () => {
    for (let times = 0; times < 6; times++) {
      await boris.sync({ byHand: true })
      await later(2000)
    }
    boris.isAway = true
    await anna.log(event('missed', '2024-05-10T11:00:00Z'))
    boris.isAway = false
    await boris.sync({ byHand: true })
    expect(boris.applied).toEqual(['missed'])

    const before = room.frames.length
    await boris.sync()
    await boris.sync()
    // Two syncs give a single request: the second finds nothing that calls for another one.
    expect(room.sentSince(before)).toEqual(['boris CRQ', 'anna CRS', 'anna CSA'])
  })

  it('are supplied by a peer that comes online later', async () => {
    boris.isAway = true
    await anna.log(event('missed', '2024-05-10T11:00:00Z'))
    ;[anna.isAway, boris.isAway] = [true, false]
    // Anna is away, so these rounds go unanswered. Boris starts no sync after her return; hers has
    // to set off the transfer.
    for (let times = 0; times < 3; times++) await boris.sync({ byHand: true })
    anna.isAway = false
    await anna.sync({ byHand: true })
    expect(boris.applied).toEqual(['missed'])
  })

  it('are fetched if the connection returns just after an announce was lost', async () => {
    // The type is spelled out because the initializer refers to `vera` itself. `didOf` must not
    // run before `join` has resolved, since `vera` cannot be read until then.
    const vera: SyncMember = await room.join('vera', {
      async didOf() {
        if (vera.isAway) await sleep(1000)
        return vera.did
      },
    })
    await anna.log(event('missed', '2024-05-10T11:00:00Z'))
    // This event is newer than the missed one and known to both, so Vera's latest timestamp equals
    // Anna's and does not reveal the gap behind it.
    for (const member of [anna, vera]) await member.log(event('known', '2024-05-10T11:30:00Z'))
    vera.isAway = true
    // Awaiting this here would hang, because the sleep in `didOf` ends only when the clock is
    // moved below.
    const lost = vera.coordinator.initiateSync(CHAT)
    await later(1600)
    vera.isAway = false
    await vera.sync({ byHand: true })
    await lost
    expect(vera.applied).toContain('missed')
  })

  it('are pushed again for a repeated announce only after 30 seconds', async () => {
    await anna.log(event('missed', '2024-05-02T11:00:00Z'))
    await anna.log(event('known', '2024-05-03T11:00:00Z'))
    await boris.log(event('known', '2024-05-03T11:00:00Z'))
    const announce = await boris.olderAnnounce()
    await anna.receive(announce)
    await anna.receive(announce)
    // Counts from the start of the test, so the final 2 is the first push plus one repeat.
    const direct = () =>
      room.frames.filter(({ from, frame }) => from === 'anna' && frame.T === 'CRS')
    expect(direct()).toHaveLength(1)
    await later(30_000)
    await anna.receive(announce)
    expect(direct()).toHaveLength(2)
  })
})

/**
 * The cast holds as long as nothing but announces is sent during the call. Callers may take the
 * first element, because an empty history is announced with one frame too.
 */
async function announcesOf(member: SyncMember): Promise<ChunkStateAnnounce[]> {
  const start = room.frames.length
  await member.coordinator.broadcastAnnounce(CHAT)
  return room.frames.slice(start).map(({ frame }) => frame as ChunkStateAnnounce)
}

it('shares one sync cycle between concurrent callers', async () => {
  const cycles = [1, 2].map(() => anna.coordinator.initiateSync(CHAT))
  await later(3000)
  await Promise.all(cycles)
  expect(room.sentSince(0)).toEqual(['anna CRQ'])
})

describe('requests triggered by an announce', () => {
  /** Gives Boris one more event than Anna and returns his announce. */
  async function news(name: string): Promise<SyncFrame> {
    await boris.log(event(name, Date.now() - 1000))
    return (await announcesOf(boris))[0]!
  }
  const questions = () =>
    room.frames.filter(({ from, frame }) => from === 'anna' && frame.T === 'CRQ').length

  it('are sent once for unchanged states, and again after a timeout', async () => {
    const announce = await news('one')
    await anna.receive(announce)
    await anna.receive(announce)
    expect(questions()).toBe(1)
    await later(30_000)
    expect(questions()).toBe(2)
    // Only a new announce leads to a third.
    await later(300_000)
    expect(questions()).toBe(2)
    await anna.receive(announce)
    expect(questions()).toBe(3)
  })

  it('are deferred for 30 seconds when the rate limit is exhausted', async () => {
    // Every round adds an event, so these are ten different states and not repeats of one
    // announce.
    for (let times = 0; times < 10; times++) await anna.receive(await news(`news ${times}`))
    expect(questions()).toBe(8)
    // Ten announces led to eight requests, and the remaining two share one deferred entry.
    expect(anna.coordinator.deferredAskCount).toBe(1)
    await later(29_000)
    expect(questions()).toBe(8)
    await later(1000)
    // The deferred request, and one repeat of those that have timed out.
    expect(questions()).toBe(10)
    expect(anna.coordinator.deferredAskCount).toBe(0)
  })

  it('stay deferred when another member announces that she has nothing new', async () => {
    // The callback reads this variable whenever it is called, so assigning it later changes the
    // backlog that Anna sees.
    let backlog = 0
    anna = await room.join('anna', { relayBacklog: () => backlog })
    const vera = await room.join('vera')
    await anna.receive(await news('first'))
    backlog = 5000
    await anna.receive(await news('second'))
    await anna.receive((await announcesOf(vera))[0]!)
    backlog = 0
    // The count goes from 1 to 2 here. Had Vera's announce cleared the deferred request, it would
    // stay at 1.
    await anna.coordinator.retryDeferredAsks()
    expect(questions()).toBe(2)
  })

  it('are deferred while the relay has a backlog, for at most 30 seconds', async () => {
    let backlog = 0
    // The mock never wakes anybody, so the test calls `retryDeferredAsks` itself.
    const wakeWhenQuiet = vi.fn()
    anna = await room.join('anna', { relayBacklog: () => backlog, wakeWhenQuiet })
    await anna.receive(await news('first'))
    expect(questions()).toBe(1)
    backlog = 5000
    await anna.receive(await news('second'))
    expect(questions()).toBe(1)
    expect(wakeWhenQuiet).toHaveBeenCalled()
    backlog = 0
    await anna.coordinator.retryDeferredAsks()
    expect(questions()).toBe(2)

    backlog = 5000
    await anna.receive(await news('third'))
    // The backlog stays at 5000 from here on, so passing time alone has to release the request.
    await later(29_999)
    expect(questions()).toBe(2)
    await later(3)
    // The deferred request, and one repeat of those that have timed out.
    expect(questions()).toBe(4)
  })
})

it('re-announces after a membership change only if someone was refused, at most every 10 seconds', async () => {
  const { coordinator } = anna
  const refuse = () => coordinator.gateRefusals.add(CHAT)
  await coordinator.notifyMembershipChanged(CHAT)
  expect(room.frames).toEqual([])
  // The first round announces at once and clears the refusal, which is why each round refuses
  // anew. The other two fall within the 10 seconds and together lead to one later announce.
  for (let times = 0; times < 3; times++) {
    refuse()
    await coordinator.notifyMembershipChanged(CHAT)
  }
  expect(room.sentSince(0)).toEqual(['anna CSA'])
  await later(10_000)
  expect(room.sentSince(0)).toEqual(['anna CSA', 'anna CSA'])
})

describe('a long history', () => {
  // The events lie 100 ms apart, so all 7000 fit into less than 12 minutes of one day, and a
  // single differing digest stands for them all.
  const rows = messageEvents(7000, '2024-05-09T10:00:00Z').map(({ id }, at) =>
    event(id, Date.parse('2024-05-09T10:00:00Z') + at * 100),
  )
  // Counts events in every response, so one that is sent twice counts twice.
  const eventsSent = () =>
    room.frames.reduce(
      (sum, { frame }) => sum + (frame.T === 'CRS' ? countResponseEvents(frame) : 0),
      0,
    )

  it.each([
    ['pushed', () => boris.sync()],
    [
      'requested by id',
      async () => {
        await anna.coordinator.broadcastAnnounce(CHAT)
        // Hands the announce over directly, so that Boris has begun asking by id before he also
        // asks by time for a span that includes the same events.
        await boris.receive(room.frames.pop()!.frame)
        await boris.coordinator.requestSinceLastReceived(CHAT, Date.parse('2024-05-02'))
        await room.settle()
      },
    ],
  ])('is %s once, apart from one response to the request by time', async (_, fetch) => {
    await anna.log(...rows)
    await fetch()
    expect(boris.ids).toEqual(anna.ids)
    // The two requests overlap, so one full response may be sent in duplicate, but no more.
    expect(eventsSent()).toBeLessThanOrEqual(rows.length + MAX_EVENTS_PER_CRS)
    // The newest events have to arrive first: the last one is applied before one from the middle.
    expect(boris.applied.indexOf('m06999')).toBeLessThan(boris.applied.indexOf('m03500'))
  })

  it('is announced to a newcomer at once, even while we wait for an answer ourselves', async () => {
    await anna.log(...rows)
    anna.coordinator.flow.noteListedAsk(CHAT, 'unanswered')
    await boris.coordinator.requestSinceLastReceived(CHAT, 1)
    const start = room.frames.length
    await anna.receive(room.frames.at(-1)!.frame)
    // An ordinary announce would wait 1000 ms for outstanding answers, so 200 ms suffice only if
    // that wait is skipped.
    await later(200)
    expect(room.sentSince(start)).toEqual(['anna CRS', 'anna CSA'])
  })

  it('puts off our announces until it has stopped arriving', async () => {
    // The empty task makes the flow count as arriving without transferring anything.
    await boris.coordinator.flow.during(CHAT, rows.length, async () => {})
    const start = room.frames.length
    // Without a refusal the membership change would announce nothing, and the silence below would
    // prove nothing.
    boris.coordinator.gateRefusals.add(CHAT)
    await boris.coordinator.notifyMembershipChanged(CHAT)
    void boris.coordinator.initiateSync(CHAT)
    await later(FLOW_GAP_MS - 1)
    expect(room.sentSince(start)).toEqual([])
    await later(2 * FLOW_GAP_MS)
    expect(room.sentSince(start)).toEqual(['boris CSA', 'boris CRQ'])
  })
})

it('keeps only the most recent peers when too many announce', async () => {
  const [announce] = await announcesOf(boris)
  const names = Array.from({ length: MAX_PEERS_PER_CHAT + 5 }, (_, at) => `did:${at}`)
  for (const S of [...names, 'did:5']) await anna.receive({ ...announce!, S })
  const kept = [...anna.coordinator.peers.get(CHAT)!.values()].map(({ did }) => did)
  // The five oldest names, 0 to 4, are pushed out. `did:5` survives and moves to the end because
  // it announced again, which leaves exactly the maximum.
  expect(kept).toEqual([...names.slice(6), 'did:5'])
})

it('syncs as the chat’s participating identity and ignores only frames from this device', async () => {
  const own = ['did:anna', 'did:other anna']
  // The general identity and the one used in this chat differ on purpose: frames must carry the
  // latter, while both count as the user's own.
  const other = await room.join('other anna', {
    currentDid: () => 'did:anna',
    didOf: async () => 'did:other anna',
    isOwnDid: async (did) => own.includes(did),
  })
  await other.sync()
  const sent = room.frames.filter(({ from }) => from === 'other anna')
  expect(new Set(sent.map(({ frame }) => frame.S))).toEqual(new Set(['did:other anna']))
  const { coordinator } = other
  const frame = { T: 'CSA', D: "other anna's phone" } as SyncFrame
  // A frame is our own only if both the identity and the device match. The user's tablet shares
  // the identity but must still be heard, and a matching device name under Boris's identity is not
  // enough.
  expect(await coordinator.isSelfEnvelope({ ...frame, S: 'did:anna' })).toBe(true)
  expect(await coordinator.isSelfEnvelope({ ...frame, S: 'did:anna', D: 'tablet' })).toBe(false)
  expect(await coordinator.isSelfEnvelope({ ...frame, S: 'did:boris' })).toBe(false)
})
