/*
 * Runs sync between members of a simulated room and checks which frames travel and which events
 * arrive. Anna and Boris begin with the same old events; a test then gives one of them something
 * more, takes one away or delivers an announce again. Most assertions read `room.frames`, the
 * shared record of what was sent: CSA is an announce, CRQ a question and CRS an answer. Time is
 * faked, so pauses end only when a test advances the clock.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { CHAT, event, type SyncMember, SyncRoom, talk } from '@test/support/sync/sync-room'
import { PEERS_KEPT } from './announcing'
import type { ChunkStateAnnounce, SyncFrame } from './frames'

const START = Date.parse('2024-05-10T12:00:00Z')

let room: SyncRoom
let anna: SyncMember
let boris: SyncMember

beforeEach(async () => {
  // Only the clock and timeouts are faked. Other scheduling, such as setImmediate, stays real, so
  // asynchronous work that relies on it still runs.
  vi.useFakeTimers({ now: START, toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  room = new SyncRoom()
  anna = await room.join('anna')
  boris = await room.join('boris')
  const old = talk(3, '2024-05-01T10:00:00Z')
  await anna.log(...old)
  await boris.log(...old)
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * The async variant also lets promises settle between timers, so work that a timer starts can go
 * on.
 */
const later = (ms: number) => vi.advanceTimersByTimeAsync(ms)

describe('a gap in a quiet chat', () => {
  it('is filled when the connection returns, however often it came and went', async () => {
    // Six reconnects within twelve seconds find nothing missing. They must not use up the right to
    // sync when there is a gap at last.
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
    // Two syncs in a row that nobody asked for by hand give one exchange, not two.
    await boris.sync()
    await boris.sync()
    expect(room.sentSince(before)).toEqual(['boris CSA', 'boris CRQ', 'anna CRS'])
  })

  it('is filled by somebody who comes later', async () => {
    boris.isAway = true
    await anna.log(event('missed', '2024-05-10T11:00:00Z'))
    ;[anna.isAway, boris.isAway] = [true, false]
    // Nobody who is present holds the event, so these attempts bring nothing. Anna's own sync on
    // her return has to close the gap.
    for (let times = 0; times < 3; times++) await boris.sync({ byHand: true })
    anna.isAway = false
    await anna.sync({ byHand: true })
    expect(boris.applied).toEqual(['missed'])
  })

  it('is filled again after an answer was lost', async () => {
    // The gap lies before an event that both hold, so comparing only their newest events would not
    // reveal it.
    await anna.log(event('missed', '2024-05-02T11:00:00Z'))
    await anna.log(event('known', '2024-05-03T11:00:00Z'))
    await boris.log(event('known', '2024-05-03T11:00:00Z'))
    const [announce] = await announcesOf(boris)
    await anna.receive(announce!)
    // The same announce at once again gets no second answer. After 30 seconds it does, since the
    // first may have been lost.
    await anna.receive(announce!)
    const direct = () =>
      room.frames.filter(({ from, frame }) => from === 'anna' && frame.T === 'CRS')
    expect(direct()).toHaveLength(1)
    await later(30_000)
    await anna.receive(announce!)
    expect(direct()).toHaveLength(2)
  })
})

/**
 * Returns the frames recorded while the member announces its state, so that a test can deliver the
 * same announce as often as it likes. The cast holds only if nothing but announces is sent
 * meanwhile.
 */
async function announcesOf(member: SyncMember): Promise<ChunkStateAnnounce[]> {
  const start = room.frames.length
  await member.coordinator.broadcastAnnounce(CHAT)
  return room.frames.slice(start).map(({ frame }) => frame as ChunkStateAnnounce)
}

it('runs one cycle for whoever asks meanwhile', async () => {
  // Both calls start before either is awaited, so the second comes while the first cycle is still
  // running.
  const cycles = [1, 2].map(() => anna.coordinator.initiateSync(CHAT))
  await later(3000)
  await Promise.all(cycles)
  expect(room.sentSince(0)).toEqual(['anna CSA', 'anna CRQ'])
})

it('makes up for a sync that a pause held', async () => {
  const refusal = { T: 'CRS', S: boris.did, D: '', rid: 'r', chunks: [], why: 'cool' }
  const year = 365 * 24 * 3_600_000
  // The refusal asks for a wait of a year. Until the pause ends, even a sync by hand sends
  // nothing.
  await anna.coordinator.handleSyncEnvelope(CHAT, { ...refusal, wait_ms: year })
  await anna.sync()
  await anna.sync({ byHand: true })
  expect(room.frames).toEqual([])
  // After 20 minutes the held sync goes out without a new call, so a peer cannot impose its whole
  // year.
  await later(1_200_000)
  await later(3000)
  expect(room.sentSince(0)).toEqual(['anna CSA', 'anna CRQ'])
})

describe('the questions that an announce gives rise to', () => {
  /** What somebody announces who holds one more event than Anna. */
  async function news(name: string): Promise<SyncFrame> {
    // Each name adds another event to Boris's log, so the announce differs from his earlier ones
    // and is not taken for a repeat.
    await boris.log(event(name, Date.now() - 1000))
    return (await announcesOf(boris))[0]!
  }
  const questions = () =>
    room.frames.filter(({ from, frame }) => from === 'anna' && frame.T === 'CRQ').length

  it('are asked once for the same states, and again when nobody answered', async () => {
    const announce = await news('one')
    await anna.receive(announce)
    await anna.receive(announce)
    expect(questions()).toBe(1)
    await later(30_000)
    await anna.receive(announce)
    expect(questions()).toBe(2)
  })

  it('wait for their turn, and are asked half a minute later', async () => {
    // Of ten different announces, eight lead to a question at once. The other two share one
    // deferred question, which makes nine after 30 seconds.
    for (let times = 0; times < 10; times++) await anna.receive(await news(`news ${times}`))
    expect(questions()).toBe(8)
    expect(anna.coordinator.deferredAskCount).toBe(1)
    await later(29_000)
    expect(questions()).toBe(8)
    await later(1000)
    expect(questions()).toBe(9)
    expect(anna.coordinator.deferredAskCount).toBe(0)
  })

  it('wait while the relay still delivers, but not for ever', async () => {
    let backlog = 0
    const wakeWhenQuiet = vi.fn()
    // Anna joins anew with a backlog that the test can change: the callback reads the variable at
    // each call.
    anna = await room.join('anna', { relayBacklog: () => backlog, wakeWhenQuiet })
    await anna.receive(await news('first'))
    expect(questions()).toBe(1)
    backlog = 5000
    await anna.receive(await news('second'))
    expect(questions()).toBe(1)
    expect(wakeWhenQuiet).toHaveBeenCalled()
    backlog = 0
    // With the backlog gone, a retry asks at once, without the half-minute wait.
    await anna.coordinator.retryDeferredAsks()
    expect(questions()).toBe(2)

    backlog = 5000
    await anna.receive(await news('third'))
    // The backlog stays at 5000 this time. The question is still held after 30 seconds but goes
    // out within the next two milliseconds.
    await later(30_000)
    expect(questions()).toBe(2)
    await later(2)
    expect(questions()).toBe(3)
  })
})

it('tells new members of the chat once they may know, at most every ten seconds', async () => {
  const { coordinator } = anna
  const refuse = () => coordinator.gateRefusals.add(CHAT)
  // No refusal is on record for the chat yet, so there is nobody to tell.
  await coordinator.notifyMembershipChanged(CHAT)
  expect(room.frames).toEqual([])
  // The first round announces at once. The other two fall within the ten seconds and together give
  // one more announce when these are over.
  for (let times = 0; times < 3; times++) {
    refuse()
    await coordinator.notifyMembershipChanged(CHAT)
  }
  expect(room.sentSince(0)).toEqual(['anna CSA'])
  await later(10_000)
  expect(room.sentSince(0)).toEqual(['anna CSA', 'anna CSA'])
})

it('remembers those who announced themselves last, however many there are', async () => {
  const [announce] = await announcesOf(boris)
  const names = Array.from({ length: PEERS_KEPT + 5 }, (_, at) => `did:${at}`)
  // The five names over the limit push out did:0 to did:4. Then did:5 speaks again and moves to
  // the end instead of being listed twice, so did:6 comes first.
  for (const S of [...names, 'did:5']) await anna.receive({ ...announce!, S })
  const kept = [...anna.coordinator.peers.get(CHAT)!.values()].map(({ did }) => did)
  expect(kept).toEqual([...names.slice(6), 'did:5'])
})

it('speaks as the identity that takes part, and hears none of its own identities', async () => {
  const own = ['did:anna', 'did:other anna']
  const other = await room.join('other anna', {
    currentAvatarDid: 'did:anna',
    didOf: async () => 'did:other anna',
    isOwnDid: async (did) => own.includes(did),
  })
  await other.sync()
  const sent = room.frames.filter(({ from }) => from === 'other anna')
  expect(new Set(sent.map(({ frame }) => frame.S))).toEqual(new Set(['did:other anna']))
  const { coordinator } = other
  // A frame is the member's own only if S is one of its identities and D is its device. The same
  // identity on a tablet must still be heard.
  const frame = { T: 'CSA', D: "other anna's phone" } as SyncFrame
  expect(await coordinator.isSelfEnvelope({ ...frame, S: 'did:anna' })).toBe(true)
  expect(await coordinator.isSelfEnvelope({ ...frame, S: 'did:anna', D: 'tablet' })).toBe(false)
  expect(await coordinator.isSelfEnvelope({ ...frame, S: 'did:boris' })).toBe(false)
})
