/*
 * Checks what a member gives away when asked, and what it tells unasked. Anna mostly serves and
 * Boris asks: a test fills her log, hands her a frame and looks at the frames that the room
 * recorded after it. The groups cover who may read a closed chat, what one answer carries, and how
 * days are summed up for an announce; the last two tests let Boris announce and look at what Anna
 * offers in return. Pauses and repeated comparisons depend on the faked clock, so time passes only
 * where a test advances it.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { CHAT, event, type SyncMember, SyncRoom, talk } from '@test/support/sync/sync-room'
import type { SeatRow } from '@/storage/schema'
import { COMPARE_AGAIN_MS, drillDownOf, readDays } from './days'
import type { ChunkRequest, ChunkResponse, SyncFrame } from './frames'
import { flawIn } from './wire-chunks'

const START = Date.parse('2024-05-10T12:00:00Z')

let room: SyncRoom
let anna: SyncMember
let boris: SyncMember

beforeEach(() => {
  vi.useFakeTimers({ now: START, toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * Builds a new room each time, so logs and the memory of earlier questions do not leak between
 * tests. It has to run before the request and seat helpers, which read the keys and DIDs of Boris
 * when they are called.
 */
async function meet(chat = {}): Promise<void> {
  room = new SyncRoom(chat)
  anna = await room.join('anna')
  boris = await room.join('boris')
}

/**
 * By itself this asks for nothing; a test adds the part that it is about. The tag in `mt` comes
 * back as `rt` in the answer.
 */
const request = (rest: Partial<ChunkRequest>): ChunkRequest => ({
  T: 'CRQ',
  S: boris.did,
  D: 'phone',
  rid: 'r',
  need: [],
  mt: 'tag',
  ...rest,
})

/** What Anna answers. */
async function ask(rest: Partial<ChunkRequest>): Promise<ChunkResponse[]> {
  // Counting the frames first separates the answers to this question from those to earlier ones.
  const start = room.frames.length
  await anna.receive(request(rest))
  return room.frames.slice(start).map(({ frame }) => frame as ChunkResponse)
}

describe('the history of a closed chat', () => {
  const seat = (rest: Partial<SeatRow>): SeatRow => ({
    id: 'seat',
    chatId: CHAT,
    avatarId: boris.did,
    avatarDid: boris.did,
    hotPublicKey: boris.keys.publicKey,
    isActive: true,
    introducedAt: new Date(0),
    ...rest,
  })
  const gone = { isActive: false }

  // Each row holds the expected claim, what differs from a good seat (null for no seat at all) and
  // what differs from an enhanced, closed chat. Having left does not end the right to the history,
  // being removed does. Without a seat, an open basic chat or an unencrypted one still serves.
  // With an unknown invite mode even a good seat does not help.
  it.each<[string, Partial<SeatRow> | null, chat?: object]>([
    ['serve', {}],
    ['serve', { ...gone, leftReason: 'left' }],
    ['excluded', { ...gone, leftReason: 'removed' }],
    ['exit_reason_unnamed', gone],
    ['seat_without_key', { hotPublicKey: '' }],
    ['signature_unverified', { hotPublicKey: 'another key' }],
    ['seat_unknown', null],
    ['seat_unknown', null, { encryptionMode: 'basic', inviteMode: 'closed' }],
    ['serve', null, { encryptionMode: 'basic', inviteMode: 'open' }],
    ['serve', null, { encryptionMode: 'none' }],
    ['chat_class_unknown', {}, { inviteMode: undefined }],
  ])('answers "%s" to a seat with %o in %o', async (claim, facts, chat = {}) => {
    await meet({ encryptionMode: 'enhanced', inviteMode: 'closed', ...chat })
    await anna.log(event('m', '2024-05-01T10:00:00Z'))
    if (facts) anna.storage.seats.push(seat(facts))
    // `since: 1` makes the logged event newer than the question, so a served request has something
    // to send. A refusal sends no frame and leaves its trace only in `gateRefusals`.
    const signed = await boris.signed(request({ since: 1 }))
    const frame = { ...request({}), signed }
    expect(await anna.coordinator.historyClaim(CHAT, frame)).toBe(claim)
    await anna.receive(signed)
    expect(room.frames).toHaveLength(claim === 'serve' ? 1 : 0)
    expect(anna.coordinator.gateRefusals.has(CHAT)).toBe(claim !== 'serve')
  })

  // The frame lacks a signature in both cases, yet Vera names the block: that reason comes before
  // the signature.
  it('is not for a person who is blocked, nor for a frame without signature', async () => {
    await meet({ encryptionMode: 'enhanced', inviteMode: 'closed' })
    anna.storage.seats.push(seat({}))
    const frame: SyncFrame = request({})
    expect(await anna.coordinator.historyClaim(CHAT, frame)).toBe('signature_unverified')
    const vera = await room.join('vera', { isPersonBlocked: async (did) => did === boris.did })
    expect(await vera.coordinator.historyClaim(CHAT, frame)).toBe('person_blocked')
  })
})

describe('an answer', () => {
  beforeEach(() => meet())

  // The three messages fall at 09:59:58, 09:59:59 and 10:00:00, so they span two hours of one day.
  // `since` is in milliseconds and `after` in microseconds, and both leave out an event of exactly
  // that time: m00002 is not among the later events, and m00000 is not in the first drill-down. A
  // day without events, an unknown id and the second question for j add nothing. The parts may
  // overlap, as m00001 is in the chunk and in a drill-down.
  it('carries whole days, later events, hours and listed ids', async () => {
    await anna.log(
      ...talk(3, '2024-05-01T09:59:58Z'),
      event('j', '2024-05-02', { st: 'membership' }),
    )
    const day = { st: 'messages', d: '2024-05-01' } as const
    const [answer] = await ask({
      need: ['messages:2024-05-01:0', 'messages:2024-05-07:0'],
      since: Date.parse('2024-05-01T10:00:00Z'),
      dd: [
        { ...day, hrs: ['09', '10'], after: Date.parse('2024-05-01T09:59:58Z') * 1000 },
        { ...day, hrs: ['10'], want: 'ids' },
        { ...day, ids: ['m00000', 'j', 'stranger'] },
        { ...day, st: 'media', ids: ['j'] },
      ],
    })
    const ids = (events: { id: string }[] = []) => events.map(({ id }) => id)
    expect(answer).toMatchObject({ rid: 'r', rt: 'tag' })
    expect(answer!.chunks.map(({ events }) => ids(events))).toEqual([
      ['m00000', 'm00001', 'm00002'],
    ])
    // The chunk also has to pass the check for chunks from the wire, which returns undefined when
    // it finds no flaw.
    expect(await flawIn(answer!.chunks[0]!)).toBeUndefined()
    expect(ids(answer!.events)).toEqual(['j'])
    // An entry that was asked for with `want: 'ids'` lists ids in place of events.
    expect(answer!.dd!.map(({ events, ids: listed }) => listed ?? ids(events))).toEqual([
      ['m00001', 'm00002'],
      ['m00002'],
      ['m00000', 'j'],
    ])
    expect(answer).not.toHaveProperty('more')
  })

  // The 100 later events and the first day make 2100. The second day would bring that to 4100, so
  // it is left out whole rather than cut, and `more` tells the asker to come back.
  it('keeps to what one answer may carry', async () => {
    await anna.log(
      ...talk(2000, '2024-05-01T00:00:00Z', 'a'),
      ...talk(2000, '2024-05-02T00:00:00Z', 'b'),
      ...talk(100, '2024-05-03T00:00:00Z', 'c'),
    )
    const [answer] = await ask({
      need: ['messages:2024-05-01:0', 'messages:2024-05-02:0'],
      since: Date.parse('2024-05-02T23:00:00Z'),
    })
    expect(answer!.chunks.map(({ date }) => date)).toEqual(['2024-05-01'])
    expect(answer!.events).toHaveLength(100)
    expect(answer!.more).toBe(true)
  })

  // Two answers are given at once. After 4 seconds the pause has 6 of its 10 seconds left, which
  // is told once; the next try gets silence. When those 6 seconds are over, the question is
  // answered again.
  it('to the same question comes twice, and then after a pause that is told once', async () => {
    await anna.log(event('m', '2024-05-01T10:00:00Z'))
    const kinds = (answers: ChunkResponse[]) => answers.map(({ why = 'events' }) => why)
    const again = () => ask({ since: 1 })
    expect(kinds([...(await again()), ...(await again())])).toEqual(['events', 'events'])
    vi.advanceTimersByTime(4000)
    expect(await again()).toMatchObject([{ why: 'cool', wait_ms: 6000 }])
    expect(await again()).toEqual([])
    vi.advanceTimersByTime(6000)
    expect(kinds(await again())).toEqual(['events'])
  })

  // The only event has exactly the time in `since`, so nothing is later. Such an answer brings no
  // pause, even five times in a row. A request without `mt` gets no frame, so the count stays at
  // 5.
  it('says when there is nothing, to those who can be told', async () => {
    const at = '2024-05-01T10:00:00Z'
    await anna.log(event('m', at))
    for (let times = 0; times < 5; times++)
      expect(await ask({ since: Date.parse(at) })).toMatchObject([{ why: 'nothing', rt: 'tag' }])
    const { mt: _, ...untagged } = request({ since: Date.parse(at) })
    await anna.receive(untagged)
    expect(room.frames).toHaveLength(5)
  })
})

describe('what is announced', () => {
  beforeEach(() => meet())

  const days = () => readDays(anna.coordinator, CHAT)
  const drillDown = async () => drillDownOf(anna.coordinator, CHAT, await days())

  // The border lies between 100 and 101 events. The second talk starts at 09:59:00 with one event
  // a second, which puts 60 into hour 09 and 41 into hour 10. `t` is the time of the newest event
  // in microseconds: 99 seconds after 10:00:00 for the first day.
  it('names the events of small days and the hours of large ones', async () => {
    await anna.log(
      ...talk(100, '2024-05-01T10:00:00Z', 'a'),
      ...talk(101, '2024-05-02T09:59:00Z', 'b'),
    )
    const [small, large] = await drillDown()
    expect(small).toMatchObject({ m: 'ids', n: 100, t: Date.parse('2024-05-01T10:01:39Z') * 1000 })
    expect(large).toMatchObject({
      m: 'hours',
      n: 101,
      data: { hrs: { '09': { n: 60 }, 10: { n: 41 } } },
    })
  })

  // The late event is older than the others of its day, so a change has to be noticed even when
  // the newest time stays the same. One call with one span shows that the untouched day is not
  // read.
  it('reads only days again that have changed', async () => {
    await anna.log(...talk(5, '2024-05-01T10:00:00Z', 'a'), ...talk(5, '2024-05-02T10:00:00Z', 'b'))
    await drillDown()
    const read = vi.spyOn(anna.storage, 'readSpans')
    await drillDown()
    expect(read).not.toHaveBeenCalled()
    await anna.log(event('late', '2024-05-02T08:00:00Z'))
    const [, changed] = await drillDown()
    expect(changed).toMatchObject({
      n: 6,
      data: { ids: expect.arrayContaining(['late', 'b00004']) },
    })
    expect(read.mock.calls.map(([, spans]) => spans.length)).toEqual([1])
  })

  // Deleting straight from the map goes past the bookkeeping of days, so the stored digests are
  // out of date until the clock reaches the next comparison. The emptied day vanishes from the
  // result, but its row stays with a count of 0.
  it('is counted anew when the log tells otherwise', async () => {
    await anna.log(...talk(3, '2024-05-01T10:00:00Z', 'a'), event('b', '2024-05-02'))
    const before = await days()
    const { storage } = anna
    for (const id of ['a00001', 'b']) storage.events.delete(id)
    vi.advanceTimersByTime(COMPARE_AGAIN_MS)
    const [day, ...others] = await days()
    expect(others).toEqual([])
    expect(day).toMatchObject({ count: 2, dirty: false, hours: { 10: { n: 2 } } })
    expect(day!.hash).not.toBe(before[0]!.hash)
    expect([...storage.days.values()].map(({ count }) => count)).toEqual([2, 0])
  })

  // The deleted event is one second older than the cutoff. Unlike in the test above, its loss does
  // not lead to a recount: the day keeps its count of 3 and its hash.
  it('goes on telling the whole day on which the history of the chat begins', async () => {
    const cutoff = Date.parse('2024-05-01T10:00:01Z')
    anna = await room.join('anna', { horizonMs: () => cutoff })
    await anna.log(...talk(3, '2024-05-01T10:00:00Z', 'a'), event('b', '2024-05-02'))
    const before = await days()
    anna.storage.events.delete('a00000')
    vi.advanceTimersByTime(COMPARE_AGAIN_MS)
    expect(await days()).toEqual(before)
  })
})

// Boris lacks an hour of a day large enough to be announced by hours, one id of a small day, and a
// whole day that he does not know. Anna sends all of it on his announce alone. The 3102 events
// need at least two answers, and comparing the sorted ids also rules out duplicates and shared
// events.
it('hands a peer that is behind just what it lacks', async () => {
  await meet()
  const shared = [
    ...talk(150, '2024-05-01T10:30:00Z', 'a'),
    ...talk(2, '2024-05-02T10:00:00Z', 'b'),
  ]
  const missed = [
    event('hour', '2024-05-01T12:00:00Z'),
    event('day', '2024-05-02T12:00:00Z'),
    ...talk(3100, '2024-05-03T00:00:00Z', 'c'),
  ]
  await anna.log(...shared, ...missed)
  await boris.log(...shared)
  await boris.coordinator.broadcastAnnounce(CHAT)
  await anna.receive(room.frames[0]!.frame)
  const answers = room.frames.slice(1).map(({ frame }) => frame as ChunkResponse)
  const sent = answers.map(({ dd = [] }) => dd.flatMap(({ events }) => events.map(({ id }) => id)))
  expect(sent.flat().sort()).toEqual(missed.map(({ id }) => id).sort())
  for (const events of sent) expect(events.length).toBeLessThanOrEqual(3000)
})

it('offers a peer less and less often what it does not take', async () => {
  await meet()
  const old = talk(5, '2024-01-01T10:00:00Z', 'old')
  await anna.log(...old, ...talk(2, '2024-05-09T10:00:00Z', 'a'))
  const offers = async () => {
    // A new event in each round makes his announce differ from the last one. The clock has moved
    // between rounds, so the id made from it is new too.
    await boris.log(event(`b${Date.now()}`, Date.now() - 1000))
    const start = room.frames.length
    await boris.coordinator.broadcastAnnounce(CHAT)
    await anna.receive(room.frames[start]!.frame)
    const answers = room.frames.slice(start + 1).map(({ frame }) => frame as ChunkResponse)
    return answers.flatMap(({ dd = [] }) => dd.map(({ d }) => d)).includes('2024-01-01')
  }
  const heard = []
  // Each number is the pause after a round, so the offers fall at 0, 1, 2, 3 and 13 seconds. The
  // old day is offered twice, held back at 2 and 3 seconds, and offered again after the longer
  // pause.
  for (const ms of [1000, 1000, 1000, 10_000, 10_000]) {
    heard.push(await offers())
    vi.advanceTimersByTime(ms)
  }
  expect(heard).toEqual([true, true, false, false, true])
})
