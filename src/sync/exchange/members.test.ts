/*
 * Lets several members of one chat sync with each other in a simulated group and checks which
 * frames they send and which events each one ends up with. Every test starts with five members who
 * hold the same 40 events. It then creates a difference by logging events at some of them, marking
 * members as away or intercepting `receive`, and runs a sync. The frames of all members pile up in
 * `room.frames`, so a test that judges a later phase first remembers the length of that list. Time
 * is faked, so pauses and repeats happen only when the clock is advanced.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import {
  CHAT,
  event,
  type SyncMember,
  SyncGroup,
  messageEvents,
} from '@test/support/sync/sync-group'
import type { SyncCoordinatorDeps } from '../sync-context'
import { ANNOUNCE_WAIT_MS } from './cycles'
import { COMPARE_AFTER_MS, COMPARE_INTERVAL_MS } from './announcing'
import { ASK_ALL_AFTER_MS } from './older-history'
import type { ChunkRequest, SyncFrame } from '../wire/frames'
import { countResponseEvents } from './responses'
import { OPEN_REQUEST_TTL_MS } from './sessions'

const START = Date.parse('2024-05-10T12:00:00Z')
const NAMES = ['anna', 'boris', 'vera', 'gleb', 'dora']

let room: SyncGroup
let anna: SyncMember
let others: SyncMember[]

/**
 * The list of members names the five regulars even when somebody else joins, unless a test
 * overrides `memberDids`. The options are spread last so that they win.
 */
const joined = (name: string, options: Partial<SyncCoordinatorDeps> = {}) =>
  room.join(name, { memberDids: async () => NAMES.map((each) => `did:${each}`), ...options })

beforeEach(async () => {
  // The clock must be faked before anybody joins, so that timers set by the members run on it.
  // Only these three functions are replaced; other ways to schedule work stay real.
  vi.useFakeTimers({ now: START, toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  room = new SyncGroup()
  const members: SyncMember[] = []
  // They join one after another, which fixes the order: `others[0]` is Boris and `others[1]` is
  // Vera.
  for (const name of NAMES) members.push(await joined(name))
  ;[anna, ...others] = members as [SyncMember, ...SyncMember[]]
  const known = messageEvents(40, '2024-05-08T10:00:00Z')
  for (const member of members) await member.log(...known)
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * Adds up the events in all responses from frame `start` on, whoever sent them. An event that two
 * members send counts twice, which is how the tests notice duplicate answers.
 */
const eventsSent = (start = 0) =>
  room.frames
    .slice(start)
    .reduce((sum, { frame }) => sum + (frame.T === 'CRS' ? countResponseEvents(frame) : 0), 0)

/** Logs events at all members but Anna, as if they had arrived live. */
async function missedByAnna(...rows: ReturnType<typeof messageEvents>): Promise<void> {
  for (const member of others) await member.log(...rows)
  // Several rows can fall on one day, so each day is reported once. Anna is neither given the rows
  // nor told about the days.
  const days = [...new Set(rows.map(({ chunkId }) => chunkId))]
  for (const { coordinator } of others) coordinator.noteChangedDays(days)
}

describe('a member who comes back', () => {
  it('sends one small request if nobody is there', async () => {
    for (const member of others) member.isAway = true
    await anna.sync({ byHand: true })
    // A full hour passes so that a repeated request would show up as a second frame.
    await vi.advanceTimersByTimeAsync(3_600_000)
    expect(room.sentSince(0)).toEqual(['anna CRQ'])
  })

  it('gets what she missed from one member only', async () => {
    const missed = messageEvents(200, '2024-05-10T10:00:00Z', 'missed')
    await missedByAnna(...missed)
    await anna.sync({ byHand: true })
    expect(anna.ids).toEqual(others[0]!.ids)
    expect(eventsSent()).toBe(missed.length)
    // Two senders are Anna, who asks, and the one member who answers. The sum above also shows
    // that none of the 200 events was sent twice.
    const senders = new Set(room.frames.map(({ from }) => from))
    expect(senders.size).toBe(2)
  })

  it('also gets events that were written long ago but sent in her absence', async () => {
    // This falls on the same day as the 40 events that everybody has, while the next one is more
    // than three months old. The total of three below proves that none of the 40 is sent along.
    const late = event('late', '2024-05-08T09:00:00Z')
    const veryLate = event('very late', '2024-02-01T09:00:00Z')
    await missedByAnna(late, veryLate, event('new', '2024-05-10T11:00:00Z'))
    // The others have restarted since, and remember only what they have stored.
    for (const { coordinator } of others) coordinator.cleanup()
    await anna.sync({ byHand: true })
    expect([...anna.applied].sort()).toEqual(['late', 'new', 'very late'])
    expect(eventsSent()).toBe(3)
  })

  // The exchange works in both directions: Anna starts the sync, yet the others are the ones who
  // gain an event.
  it('passes on what only she has', async () => {
    await anna.log(event('hers', '2024-05-08T11:00:00Z'))
    await anna.sync({ byHand: true })
    for (const member of others) expect(member.applied).toEqual(['hers'])
  })

  it('gets what another member announces, but does not send', async () => {
    // The gap in the pattern skips Vera. She stays present and is the only one left who can
    // deliver the event, because Boris's `receive` is replaced below.
    const [boris, , ...away] = others as [SyncMember, ...SyncMember[]]
    await missedByAnna(event('missed', '2024-05-10T10:00:00Z'))
    for (const member of away) member.isAway = true
    await boris.coordinator.broadcastAnnounce(CHAT)
    // The announcement is taken off the list and kept, so that it can be played again after each
    // of Boris's empty answers.
    const { frame: announce } = room.frames.pop()!
    const { S, D } = announce
    boris.receive = async ({ T, S: asker, rid, mt }) => {
      // Boris ignores everything except requests from Anna. The answer carries her `rid` and her
      // `mt` as `rt`, so that it belongs to the request she has just made.
      if (asker !== anna.did || T !== 'CRQ') return
      // This is long enough to pass for an answer with events.
      const answer = { T: 'CRS', S, D, rid, rt: mt, chunks: [], padding: ' '.repeat(400) }
      room.frames.push({ from: 'boris', frame: answer as unknown as SyncFrame })
      room.frames.push({ from: 'boris', frame: announce })
    }
    await anna.sync({ byHand: true })
    // She asks again, and Vera first leaves it to Boris. In an unlucky order of turns, that takes minutes.
    for (let round = 0; round < 10 && !anna.applied.length; round++) {
      // At most ten rounds of 20 seconds are played, that is 200 seconds of faked time, and the
      // loop stops as soon as something has been applied.
      await vi.advanceTimersByTimeAsync(20_000)
      await room.settle()
    }
    expect(anna.applied).toEqual(['missed'])
  })

  it('is served by another member if the first response gets lost', async () => {
    await missedByAnna(event('missed', '2024-05-10T10:00:00Z'))
    // The original must be bound before the spy takes its place. Fetched later, `receive` would be
    // the spy itself, and passing frames on would call it endlessly.
    const receive = anna.receive.bind(anna)
    const lost = vi.spyOn(anna, 'receive').mockResolvedValue()
    await anna.sync({ byHand: true })
    lost.mockImplementation(receive)
    await anna.sync({ byHand: true })
    expect(anna.applied).toEqual(['missed'])
  })
})

it('gives a newcomer each event once, however many members there are', async () => {
  const egor = await joined('egor')
  await egor.sync()
  expect(egor.ids).toEqual(anna.ids)
  // Five members hold the same 40 events, so 40 means one full answer, whereas 200 would mean that
  // everybody had replied.
  expect(eventsSent()).toBe(anna.ids.length)
})

it('sends it once too if the newcomer opens the chat before the answer has come', async () => {
  const egor = await joined('egor')
  // Neither call is followed by `settle`, so the second sync starts before the test has let the
  // room deliver an answer to the first.
  await egor.coordinator.initiateSync(CHAT)
  await egor.coordinator.initiateSync(CHAT, undefined, { byHand: true })
  await room.settle()
  expect(egor.ids).toEqual(anna.ids)
  expect(eventsSent()).toBe(anna.ids.length)
})

it('asks again if the request was lost with a connection that came back at once', async () => {
  for (const member of others) await member.log(event('missed', '2024-05-10T10:00:00Z'))
  // She is away only while this request goes out, so nobody gets it. Her next sync must not take
  // it for one that is still being answered.
  anna.isAway = true
  await anna.coordinator.initiateSync(CHAT)
  anna.isAway = false
  await anna.sync({ byHand: true })
  expect(anna.applied).toEqual(['missed'])
})

it('asks again at once for a day whose events were lost with the connection', async () => {
  for (const member of [anna, ...others]) await member.sync({ byHand: true })
  const rows = messageEvents(4, '2024-05-10T11:00:00Z', 'new')
  await missedByAnna(...rows)
  // She has the first and the last of the four events, so the day is known to her but has a gap in
  // the middle.
  await anna.log(rows[0]!, rows[3]!)
  const receive = anna.receive.bind(anna)
  let isCut = false
  const cut = vi.spyOn(anna, 'receive').mockImplementation(async (frame) => {
    // The frame is passed on before the flag is set, so the first `CSA` still reaches her and
    // everything after it is lost.
    if (!isCut) await receive(frame)
    // It names the day, which she then requests.
    isCut ||= frame.T === 'CSA'
  })
  await anna.sync({ byHand: true })
  // `applied` leaves out the two rows that she logged herself, so an empty list means that nothing
  // has come through the sync.
  expect(anna.applied).toEqual([])
  cut.mockRestore()
  const backAt = Date.now()
  // Without waiting for the open request to expire, she drops it here. The time check at the end
  // fails if the sync has to sit out even half of that lifetime.
  anna.coordinator.forgetRequests(CHAT)
  await anna.sync({ byHand: true })
  expect(anna.applied).toEqual(['new00001', 'new00002'])
  expect(Date.now() - backAt).toBeLessThan(OPEN_REQUEST_TTL_MS / 2)
})

it('requests all messages if it has only membership events, as from an account file', async () => {
  const egor = await joined('egor')
  await egor.storage.setLacksHistory(CHAT, true)
  // The join is a second older than now, so his newest event is later than all 40 messages. Asking
  // only for what came after it would bring him none of them.
  const join = event('join', START - 1000, { st: 'membership', et: 'J' })
  await egor.log({ ...join, syncedAt: new Date() })
  const receive = egor.receive.bind(egor)
  vi.spyOn(egor, 'receive').mockImplementation(async (frame) => {
    // Announcements are withheld from him, so he cannot learn from them what he lacks. The request
    // itself has to bring all messages.
    if (frame.T !== 'CSA') await receive(frame)
  })
  await egor.sync()
  expect(egor.applied).toEqual(anna.ids)
})

/** The number of frames of one type that Anna has sent. */
const sentByAnna = (type: SyncFrame['T']) =>
  room.sentSince(0).filter((frame) => frame === `anna ${type}`).length

it('repeats a request if only collections have come since', async () => {
  await anna.coordinator.initiateSync(CHAT)
  const head = { T: 'CRS', S: others[0]!.did, D: 'phone' } as const
  // The response has an empty `rid` and no chunks, only `spl`. It must not pass for an answer, so
  // the request goes out again within three seconds.
  await anna.receive({ ...head, rid: '', chunks: [], spl: {} })
  await vi.advanceTimersByTimeAsync(3000)
  expect(sentByAnna('CRQ')).toBe(2)
})

it('announces its history if whoever has answered the latest request does not', async () => {
  const boris = others[0]!
  const ask = async () => {
    await anna.coordinator.initiateSync(CHAT, undefined, { byHand: true })
    // This relies on the request being the last frame in the room, so nothing may be sent between
    // the sync and this line.
    const { rid } = room.frames.at(-1)!.frame as ChunkRequest
    await anna.receive({ T: 'CRS', S: boris.did, D: 'phone', rid, chunks: [] })
  }
  await ask()
  await boris.coordinator.broadcastAnnounce(CHAT)
  // Boris's announcement is handed to Anna directly, without `settle`, so that no other member
  // reacts first.
  await anna.receive(room.frames.at(-1)!.frame)
  await ask()
  await vi.advanceTimersByTimeAsync(ANNOUNCE_WAIT_MS * 2)
  // Both requests were answered without chunks although Boris had announced his history. She then
  // announces hers, and does so once even after twice the waiting time.
  expect(sentByAnna('CSA')).toBe(1)
})

it('repeats an unanswered request only three seconds after the latest one', async () => {
  const requests = () => sentByAnna('CRQ')
  const { did } = others[0]!
  await anna.coordinator.initiateSync(CHAT)
  await anna.receive({ T: 'CSA', S: did, D: 'phone', cst: {}, lt: 0, pv: 1 })
  // The first request goes out at 0 s and the second at 2 s. At 4 s there are still two, although
  // 3 s have passed since the first. The third comes at 5 s, which is 3 s after the second.
  await vi.advanceTimersByTimeAsync(2000)
  await anna.coordinator.initiateSync(CHAT, undefined, { byHand: true })
  await vi.advanceTimersByTimeAsync(2000)
  expect(requests()).toBe(2)
  await vi.advanceTimersByTimeAsync(1000)
  expect(requests()).toBe(3)
})

it('asks the only other member again once the pause that he named is over', async () => {
  const [boris, ...away] = others
  for (const member of away) member.isAway = true
  await boris!.log(event('missed', '2024-05-10T10:00:00Z'))
  const lost = vi.spyOn(anna, 'receive').mockResolvedValue()
  // Boris receives both requests, but whatever he sends back is lost. With the others away, nobody
  // can step in for him.
  for (const _ of [1, 2]) await anna.sync({ byHand: true })
  lost.mockRestore()
  await anna.sync({ byHand: true })
  expect(anna.applied).toEqual(['missed'])
})

it('finds an event that the relay never delivered while everybody stays connected', async () => {
  for (const member of [anna, ...others]) await member.sync({ byHand: true })
  // Everybody is in step before this event, and no connection breaks afterwards, so only a
  // comparison started by a timer can reveal the gap.
  await missedByAnna(event('dropped', START))
  const start = room.frames.length
  await vi.advanceTimersByTimeAsync(COMPARE_AFTER_MS)
  await room.settle()
  expect(anna.applied).toEqual(['dropped'])
  // One announcement in the whole room is enough: the members must not all start comparing at the
  // same moment.
  expect(room.sentSince(start).filter((frame) => frame.endsWith('CSA'))).toHaveLength(1)
})

it('finds it in a quiet chat even if the relay also drops the comparison', async () => {
  for (const member of [anna, ...others]) await member.sync({ byHand: true })
  await missedByAnna(event('dropped', START))
  // Anna loses everything during the first comparison. Her `receive` comes back before the next
  // interval, which has to bring the event.
  const lost = vi.spyOn(anna, 'receive').mockResolvedValue()
  await vi.advanceTimersByTimeAsync(COMPARE_AFTER_MS)
  await room.settle()
  lost.mockRestore()
  await vi.advanceTimersByTimeAsync(COMPARE_INTERVAL_MS)
  await room.settle()
  expect(anna.applied).toEqual(['dropped'])
  const start = room.frames.length
  await vi.advanceTimersByTimeAsync(3_600_000)
  // Once all members agree, an hour must pass without a single frame, so comparing does not go on
  // forever in an idle chat.
  expect(room.sentSince(start)).toEqual([])
})

it('comes to an end in a group of slow devices', async () => {
  // The group from the common setup is replaced, because all ten members here need a queue and a
  // list with all ten names.
  room = new SyncGroup()
  const names = [...NAMES, 'egor', 'zoya', 'ivan', 'kira', 'lev']
  const queues = new Map(names.map((name): [string, SyncFrame[]] => [name, []]))
  for (const [name, queue] of queues) {
    const memberDids = async () => names.map((each) => `did:${each}`)
    // `receiveLoad` reports how many frames are still waiting, so a member can tell how far behind
    // its own device is.
    const member = await joined(name, { memberDids, receiveLoad: () => queue.length })
    // Each member has the 40 shared events and one of its own, named after it. Everybody therefore
    // has something to give, and all should end with 50.
    await member.log(...messageEvents(40, '2024-05-08T10:00:00Z'), event(name, START - 1000))
    void member.coordinator.initiateSync(CHAT)
  }
  // This is kept outside `pass` so that the second call goes on where the first one stopped and
  // hands out no frame twice.
  let passed = 0
  /** Lets every device handle one frame in each half second. */
  const pass = async (seconds: number) => {
    for (let frames = 0; frames < seconds * 2; frames++) {
      // The length is read anew each time, so frames sent while others are being handed out are
      // distributed in the same step.
      for (; passed < room.frames.length; passed++) {
        const { from, frame } = room.frames[passed]!
        for (const member of room.members) {
          // A frame addressed to another session is handled at once and takes up no turn. The rest
          // wait in the queue, except at their sender.
          const isOthers = frame.rt && frame.rt !== member.coordinator.sessionTag(CHAT)
          if (isOthers) await member.receive(frame)
          else if (member.name !== from) queues.get(member.name)!.push(frame)
        }
      }
      for (const member of room.members) {
        const frame = queues.get(member.name)!.shift()
        if (frame) await member.receive(frame)
      }
      await vi.advanceTimersByTimeAsync(500)
    }
  }
  // Three minutes are 360 turns for each device. In the minute after that, fewer than 30 frames
  // may still be sent by the ten members.
  await pass(180)
  const { length } = room.frames
  await pass(60)
  // A single request may still be repeated, and answered by everybody.
  expect(room.frames.length - length).toBeLessThan(3 * names.length)
  for (const { ids } of room.members) expect(ids).toHaveLength(40 + names.length)
})

describe('a newcomer who lacks old history', () => {
  // These are 4000 events: 200 on each of 20 days, from 10 to 29 days before START. The day in the
  // prefix keeps the ids of different days apart.
  const old = Array.from({ length: 20 }, (_, day) =>
    messageEvents(200, new Date(START - (day + 10) * 86_400_000).toISOString(), `${day}-`),
  ).flat()
  let egor: SyncMember
  beforeEach(async () => {
    for (const member of [anna, ...others]) await member.log(...old)
    egor = await joined('egor')
    await egor.storage.setLacksHistory(CHAT, true)
  })

  it('gets the rest after a restart in the middle of it, and nothing twice', async () => {
    const receive = egor.receive.bind(egor)
    const cutOff = vi.spyOn(egor, 'receive').mockImplementation(async (frame) => {
      // The count is checked before the frame is taken in. The frame that takes him past 1000
      // events is still stored, and the next one finds him away. He stays away until the test
      // brings him back.
      egor.isAway ||= egor.ids.length > 1000
      if (!egor.isAway) await receive(frame)
    })
    await egor.sync()
    const { length: before } = egor.ids
    expect(before).toBeLessThan(anna.ids.length)
    // The coordinator forgets its running work, while the storage keeps the events received so far
    // and the mark that history is lacking.
    egor.coordinator.cleanup()
    await vi.advanceTimersByTimeAsync(60_000)
    cutOff.mockImplementation(receive)
    egor.isAway = false

    const start = room.frames.length
    await egor.sync({ byHand: true })
    await vi.advanceTimersByTimeAsync(ASK_ALL_AFTER_MS)
    await room.settle()
    expect(egor.ids).toEqual(anna.ids)
    // Only the remainder may be sent after the restart. A higher sum would mean that stored days
    // were requested again or that two members answered.
    expect(eventsSent(start)).toBe(anna.ids.length - before)
    expect(await egor.storage.lacksHistory(CHAT)).toBe(false)
  })

  it('gets it once somebody is there who has it', async () => {
    for (const member of [anna, ...others]) member.isAway = true
    const fedor = await joined('fedor')
    await fedor.storage.setLacksHistory(CHAT, true)
    await fedor.log(event('hello', START - 1000))
    await egor.sync()
    await fedor.sync()
    // Fedor lacks the old history as well, so meeting him brings only his own event and must not
    // pass for having everything.
    expect(egor.ids).toEqual(['hello'])

    anna.isAway = false
    await anna.sync({ byHand: true })
    await vi.advanceTimersByTimeAsync(ASK_ALL_AFTER_MS)
    await room.settle()
    // Both lists contain `hello`, so this also requires that Anna has received it from the
    // newcomers.
    for (const newcomer of [egor, fedor]) expect(newcomer.ids).toEqual(anna.ids)
  })

  it('goes on asking while all who answered were away when the latest events were written', async () => {
    // The storage is made to say that the latest events are lacking. Egor then keeps the mark
    // although he already holds everything that Anna has.
    const lacksLatest = vi.spyOn(egor.storage, 'lacksLatest').mockResolvedValue(true)
    const meetAll = async () => {
      await egor.sync({ byHand: true })
      await vi.advanceTimersByTimeAsync(ASK_ALL_AFTER_MS)
      await room.settle()
    }
    await meetAll()
    expect(egor.ids).toEqual(anna.ids)
    expect(await egor.storage.lacksHistory(CHAT)).toBe(true)
    lacksLatest.mockResolvedValue(false)
    // The coordinator starts afresh, so the next round meets the members anew and can clear the
    // mark.
    egor.coordinator.cleanup()
    await meetAll()
    expect(await egor.storage.lacksHistory(CHAT)).toBe(false)
  })
})

describe('a member who keeps no old history', () => {
  // A date without a time is read as UTC midnight. The 40 events of 8 May lie before this limit
  // and `today` lies after it, so Egor has all that he wants to keep.
  const horizonMs = () => Date.parse('2024-05-09')
  const today = event('today', '2024-05-10T10:00:00Z')
  beforeEach(async () => {
    for (const member of [anna, ...others]) await member.log(today)
  })

  it('is not sent it again', async () => {
    const egor = await joined('egor', { horizonMs })
    await egor.log(today)
    await egor.sync({ byHand: true })
    expect(eventsSent()).toBe(0)
  })

  it('is not sent it again either if her client is an older one', async () => {
    const egor = await joined('egor', { horizonMs })
    await egor.log(today)
    const announce = await egor.olderAnnounce()
    // The announcement is handed to the others directly and Egor starts no sync, so any events
    // sent would be a reaction to this frame alone.
    for (const member of others) await member.receive(announce)
    await room.settle()
    expect(eventsSent()).toBe(0)
  })
})

it('asks a member again only after the pause that he named, and the others at once', async () => {
  const [boris, vera] = others as [SyncMember, SyncMember]
  // This is 31,536,000,000 ms, about 15 times the longest delay that `setTimeout` can hold, so it
  // cannot simply be passed to a timer.
  const year = 365 * 24 * 3_600_000
  const refusal = { T: 'CRS', S: boris.did, D: "boris's phone", rid: 'r', chunks: [], why: 'cool' }
  await anna.coordinator.handleSyncEnvelope(CHAT, { ...refusal, wait_ms: year })
  const requests = () => room.sentSince(0).filter((frame) => frame === 'anna CRQ').length
  const announce = async (member: SyncMember, name: string) => {
    await member.log(event(name, START - 1000))
    const start = room.frames.length
    await member.coordinator.broadcastAnnounce(CHAT)
    // The first frame after `start` is the announcement itself. Taking the last one instead could
    // pick up something sent in reaction to it.
    await anna.receive(room.frames[start]!.frame)
  }
  await announce(boris, 'one')
  expect(requests()).toBe(0)
  await announce(vera, 'two')
  expect(requests()).toBe(1)
  await vi.advanceTimersByTimeAsync(1_200_000)
  // Twenty minutes are enough for another request although a year was named. The count does not
  // tell whom it is meant for.
  expect(requests()).toBeGreaterThan(1)
})

it('asks a member in whose name somebody else has told it to wait', async () => {
  const [boris, vera] = others as [SyncMember, SyncMember]
  // Only Anna and Boris get a seat with their public key, so the group knows which key belongs to
  // Boris's name.
  for (const { did, keys } of [anna, boris])
    anna.storage.seats.push({
      id: did,
      chatId: CHAT,
      avatarId: did,
      avatarDid: did,
      hotPublicKey: keys.publicKey,
      isActive: true,
      introducedAt: new Date(0),
    })
  const refusal = { T: 'CRS', S: boris.did, D: "boris's phone", rid: 'r', chunks: [], why: 'cool' }
  await anna.log({ ...event('received', START - 5000), syncedAt: new Date(START) })
  // The frame names Boris as its sender but is signed by Vera. If it counted, Anna would leave
  // Boris alone for 20 minutes and his announcement below would bring her nothing.
  const forged = await vera.signed({ ...refusal, wait_ms: 1_200_000 } as SyncFrame)
  await anna.coordinator.handleSyncEnvelope(CHAT, forged)
  await boris.log(event('missed', START - 1000))
  await boris.coordinator.broadcastAnnounce(CHAT)
  await room.settle()
  expect(anna.applied).toEqual(['missed'])
})
