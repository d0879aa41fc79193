/*
 * Exercises the answering side of the history exchange, mostly with Anna holding the history and
 * Boris asking for it. The tests cover who may have the history of a chat, what an answer contains
 * and when it is cut, split, paused or refused, how day digests are kept up to date, and what is
 * pushed to older clients. Frames are handed straight to a member's `receive`, and the outcome is
 * read from `room.frames`. The group and its two main members are shared variables, so a test has
 * to set them up, usually with `meet`, before it uses `request` or `ask`.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import {
  CHAT,
  event,
  type SyncMember,
  SyncGroup,
  messageEvents,
} from '@test/support/sync/sync-group'
import type { SeatRow } from '@/storage/schema'
import { idSetDigest } from '../chunks/chunks'
import { DAY_COUNT_CHECK_INTERVAL_MS, buildDrillDown, loadDayDigests } from '../chunks/day-digests'
import {
  type ChunkRequest,
  type ChunkResponse,
  NOTHING_RECEIVED,
  type SyncFrame,
} from '../wire/frames'
import { findChunkError } from '../wire/wire-chunks'

/**
 * The fake clock starts here, and the tests place joining and leaving one millisecond before or
 * after it to check which side of the boundary counts.
 */
const START = Date.parse('2024-05-10T12:00:00Z')

let room: SyncGroup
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
 * The order of joining matters: a test below skips Anna and Boris with `room.members.slice(2)`.
 */
async function meet(chat = {}): Promise<void> {
  room = new SyncGroup(chat)
  anna = await room.join('anna')
  boris = await room.join('boris')
}

/**
 * Reads `boris` when called, so it works only after he has joined. Fields in `rest` replace the
 * defaults, and repeated calls yield the same request id and tag unless a test changes them.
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

/** Sends Anna a request and returns her responses. */
async function ask(rest: Partial<ChunkRequest>): Promise<ChunkResponse[]> {
  // Remembers how many frames there were, so that answers to earlier requests are left out. It
  // does not settle the group, so a delayed answer would not be included.
  const start = room.frames.length
  await anna.receive(request(rest))
  return room.frames.slice(start).flatMap(({ frame }) => (frame.T === 'CRS' ? frame : []))
}

describe('access to a closed chat’s history', () => {
  // By default this is an active seat of Boris with the key he really signs with, introduced long
  // before the clock starts. Each test overrides just the fact it is about.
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

  // Each row gives the expected claim, the facts of Boris's seat and the chat options. An empty
  // object means an ordinary active seat, and null means that Anna knows no seat for him. Someone
  // who left by himself is still served, while someone who was removed is not.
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
  ])('returns "%s" for a seat with %o in a chat with %o', async (claim, facts, chat = {}) => {
    await meet({ encryptionMode: 'enhanced', inviteMode: 'closed', ...chat })
    await anna.log(event('m', '2024-05-01T10:00:00Z'))
    if (facts) anna.storage.seats.push(seat(facts))
    const signed = await boris.signed(request({ since: 1 }))
    // `historyClaim` gets the plain request with the signed frame attached, while `receive` below
    // gets the signed frame itself. This checks both the verdict and that the verdict decides what
    // is sent.
    const frame = { ...request({}), signed }
    expect(await anna.coordinator.historyClaim(CHAT, frame)).toBe(claim)
    await anna.receive(signed)
    // A refused requester gets no frame at all, not even a refusal. Anna only notes the chat in
    // `gateRefusals`.
    expect(room.frames).toHaveLength(claim === 'serve' ? 1 : 0)
    expect(anna.coordinator.gateRefusals.has(CHAT)).toBe(claim !== 'serve')
  })

  it('refuses an unsigned frame and a blocked member', async () => {
    await meet({ encryptionMode: 'enhanced', inviteMode: 'closed' })
    anna.storage.seats.push(seat({}))
    const frame: SyncFrame = request({})
    // The seat alone is not enough: Boris has a valid one, but nothing proves that the frame is
    // his.
    expect(await anna.coordinator.historyClaim(CHAT, frame)).toBe('signature_unverified')
    const vera = await room.join('vera', { isPersonBlocked: async (did) => did === boris.did })
    // The frame is still unsigned, so this result also shows that blocking takes precedence over
    // the missing signature.
    expect(await vera.coordinator.historyClaim(CHAT, frame)).toBe('person_blocked')
  })

  it.each([
    ['serves an earlier member', START - 1, 1],
    ['does not serve a later guest', START + 1, 0],
  ])('%s once we have been removed', async (_, joinedAt, answers) => {
    await meet()
    await anna.log(event('m', '2024-05-01T10:00:00Z'))
    const removal = { ...gone, leftReason: 'removed', leftAt: new Date(START) } as const
    // Anna's own seat ended at START. What counts is whether Boris was introduced before that
    // moment, so one millisecond decides between one answer and none.
    anna.storage.seats.push(seat({ avatarDid: anna.did, ...removal }))
    anna.storage.seats.push(seat({ introducedAt: new Date(joinedAt) }))
    expect(await ask({ since: 1 })).toHaveLength(answers)
  })

  it.each<[string, Partial<SeatRow> | null]>([
    ['have left', { ...gone, leftReason: 'left', leftAt: new Date(START) }],
    ['wait to be let in', null],
  ])('serves only those who were members before while we %s', async (_, own) => {
    room = new SyncGroup({ encryptionMode: 'basic', inviteMode: 'open' })
    anna = await room.join('anna', { waitsToJoinSince: async () => new Date(START) })
    boris = await room.join('boris')
    if (own) anna.storage.seats.push(seat({ avatarDid: anna.did, ...own }))
    const signed = await boris.signed(request({}))
    const claim = (frame: SyncFrame) => anna.coordinator.historyClaim(CHAT, frame)
    // In the table above, an open chat with basic encryption serves a sender without a seat. That
    // does not hold while we are outside the chat ourselves.
    expect(await claim({ ...request({}), signed })).toBe('seat_unknown')
    anna.storage.seats.push(seat({ introducedAt: new Date(START + 1) }))
    expect(await claim({ ...request({}), signed })).toBe('excluded')
    // Changes the row that was just added, so the same signed request is now judged for a member
    // who joined before START.
    anna.storage.seats.at(-1)!.introducedAt = new Date(START - 1)
    expect(await claim({ ...request({}), signed })).toBe('serve')
    // An early seat does not replace the signature: the same request without it is turned down.
    expect(await claim(request({}))).toBe('signature_unverified')
  })

  it.each([
    ['answers another device of ours itself once we have been removed', false, 1],
    ['leaves the answer to a member who was faster while we are one', true, 0],
  ])('%s', async (_, isActive, answers) => {
    room = new SyncGroup()
    const others = ['boris', 'vera', 'gleb', 'dora'].map((name) => `did:${name}`)
    anna = await room.join('anna', { memberDids: async () => others })
    await anna.log(event('m', '2024-05-01T10:00:00Z'))
    const exit = isActive ? {} : ({ leftReason: 'removed', leftAt: new Date(START) } as const)
    anna.storage.seats.push(seat({ avatarDid: anna.did, isActive, ...exit }))
    await anna.receive(request({ S: anna.did, D: 'laptop', since: 1 }))
    // Neither case answers at once. The delay leaves time for the response of another member,
    // which is passed in next.
    expect(room.frames).toEqual([])
    // After a removal, this is sealed with a key that neither device has.
    const response = {
      v: 3,
      id: 'r',
      c: CHAT,
      ts: 1,
      rt: 'tag',
      cl: 'r',
      e: 'e'.repeat(2000),
    } as const
    anna.coordinator.noteOthersResponse(response)
    await room.settle()
    // While Anna is a member, the response she noticed settles the matter and she stays silent.
    // After her removal it must not count, because her other device could not read it, so she
    // answers herself.
    expect(room.frames.filter(({ frame }) => frame.T === 'CRS')).toHaveLength(answers)
  })

  it('lets one member tell a requester that his hot key was replaced', async () => {
    await meet({ encryptionMode: 'enhanced', inviteMode: 'closed' })
    const change = event('k', '2024-05-01', { st: 'membership', et: 'K', e: 'k'.repeat(300) })
    const names = ['vera', 'gleb', 'dora']
    const options = {
      memberDids: async () => [boris.did, ...names.map((name) => `did:${name}`)],
      // Only a lookup for Boris finds the key change, so an answer can contain this event only if
      // it was looked up for the requester.
      eventsOf: async (_: string, did: string) =>
        did === boris.did ? [{ ...change, materialized: true }] : [],
    }
    // These three know Boris by another key than the one he signs with, so none of them can verify
    // his request.
    for (const name of names)
      (await room.join(name, options)).storage.seats.push(seat({ hotPublicKey: 'another key' }))
    const signed = await boris.signed(request({ since: 1 }))
    for (const member of room.members.slice(2)) await member.receive(signed)
    await room.settle()
    const answers = room.frames.flatMap(({ frame }) => (frame.T === 'CRS' ? frame : []))
    // All three got the request, but there is one answer in total. It holds the key change alone,
    // although the request asked for everything since 1.
    expect(answers.map(({ events }) => events?.map(({ id }) => id))).toEqual([['k']])
  })

  it('answers a refused request once its sender has become a member', async () => {
    await meet({ encryptionMode: 'enhanced', inviteMode: 'closed' })
    await anna.log(event('m', '2024-05-01T10:00:00Z'))
    await anna.receive(await boris.signed(request({ since: 1 })))
    // A notification by itself must not release the request, since Boris still has no seat.
    await anna.coordinator.notifyMembershipChanged(CHAT)
    const isAnswered = () => room.frames.some(({ frame }) => frame.T === 'CRS')
    expect(isAnswered()).toBe(false)
    anna.storage.seats.push(seat({}))
    // Boris does not ask again. Anna has kept the refused request and judges it anew once the
    // members have changed.
    await anna.coordinator.notifyMembershipChanged(CHAT)
    expect(isAnswered()).toBe(true)
  })

  it.each(['before', 'meanwhile'])(
    'answers a request once if the members change while it is judged, its sender having joined %s',
    async (joined) => {
      await meet({ encryptionMode: 'enhanced', inviteMode: 'closed' })
      const { storage, coordinator } = anna
      await anna.log(event('m', '2024-05-01T10:00:00Z'))
      if (joined === 'before') storage.seats.push(seat({}))
      // Bound before the spy is installed, as the mocks would otherwise call themselves.
      const read = storage.getChatIntroduction.bind(storage)
      vi.spyOn(storage, 'getChatIntroduction')
        .mockImplementationOnce(read)
        .mockImplementationOnce(async (...sender) => {
          // Reads first and changes the members afterwards, so the judgement goes on with an
          // outdated result. With the seat there from the start, the notification must not cause a
          // second answer. With the seat added here, the outdated result says there is none, and
          // the notification must still lead to an answer.
          const found = await read(...sender)
          if (!found) storage.seats.push(seat({}))
          await coordinator.notifyMembershipChanged(CHAT)
          return found
        })
      await anna.receive(await boris.signed(request({ since: 1 })))
      expect(room.frames.map(({ frame }) => frame.T)).toEqual(['CRS'])
    },
  )
})

describe('responding to a request', () => {
  beforeEach(() => meet())

  it('returns whole days, recent events, hours and events by id', async () => {
    await anna.log(
      ...messageEvents(3, '2024-05-01T09:59:58Z'),
      event('j', '2024-05-02', { st: 'membership' }),
    )
    const day = { st: 'messages', d: '2024-05-01' } as const
    // The messages fall at 09:59:58, 09:59:59 and 10:00:00. Anna has nothing on 7 May, so that day
    // yields no chunk. Both `since` and `after` exclude their own instant, which is why the first
    // `dd` entry returns the last two messages only. `after` is given in microseconds, hence the
    // factor of 1000.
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
    expect(await findChunkError(answer!.chunks[0]!)).toBeUndefined()
    expect(ids(answer!.events)).toEqual(['j'])
    // The unknown id is skipped without an error, and the fourth entry brings no part, so three
    // parts answer four entries.
    expect(answer!.dd!.map(({ events, ids: listed }) => listed ?? ids(events))).toEqual([
      ['m00001', 'm00002'],
      ['m00002'],
      ['m00000', 'j'],
    ])
    expect(answer).not.toHaveProperty('more')
  })

  it('truncates a response at the event limit and sets `more`', async () => {
    await anna.log(
      ...messageEvents(2000, '2024-05-01T00:00:00Z', 'a'),
      ...messageEvents(2000, '2024-05-02T00:00:00Z', 'b'),
      ...messageEvents(100, '2024-05-03T00:00:00Z', 'c'),
    )
    const [answer] = await ask({
      need: ['messages:2024-05-01:0', 'messages:2024-05-02:0'],
      since: Date.parse('2024-05-02T23:00:00Z'),
    })
    // The first day and the 100 recent events make 2100. The second day would raise this to 4100,
    // so it is left out whole and `more` tells the requester to ask again.
    expect(answer!.chunks.map(({ date }) => date)).toEqual(['2024-05-01'])
    expect(answer!.events).toHaveLength(100)
    expect(answer!.more).toBe(true)
  })

  it('sends the first events of a long response ahead, but no message that has changed since', async () => {
    const events = messageEvents(40, '2024-05-01T10:00:00Z')
    await anna.log(...events)
    const lengths = async (since: number) =>
      (await ask({ since })).map((answer) => answer.events?.length)
    // A response is split only above 32 events, and then 8 go ahead. Each call uses another
    // `since`, because a third identical request would be paused.
    expect(await lengths(2)).toEqual([8, 32])
    anna.storage.changedMessages.add('m00003')
    // The changed message is the fourth, so only the three before it go ahead.
    expect(await lengths(3)).toEqual([3, 37])
    anna.storage.changedMessages.add('m00000')
    // With the very first message changed nothing is left to send ahead, and all 40 go out in one
    // frame.
    expect(await lengths(4)).toEqual([40])
  })

  it('sends a newcomer the members ahead, and no old message before the newest', async () => {
    const member = (id: string, at: string, et: string) => event(id, at, { st: 'membership', et })
    await anna.log(
      member('genesis', '2024-05-01T09:00:00Z', 'G'),
      ...messageEvents(40, '2024-05-01T10:00:00Z'),
      member('closing', '2024-05-01T12:00:00Z', 'AC'),
    )
    const [ahead, rest] = await ask({ since: NOTHING_RECEIVED })
    // Both membership events go ahead, although 40 messages lie between them in time. The messages
    // follow in the second frame.
    expect(ahead!.events?.map(({ id }) => id)).toEqual(['genesis', 'closing'])
    expect(rest!.events).toHaveLength(40)
  })

  it('answers a repeated request twice, then pauses and says so once', async () => {
    await anna.log(event('m', '2024-05-01T10:00:00Z'))
    const kinds = (answers: ChunkResponse[]) => answers.map(({ why = 'events' }) => why)
    const again = () => ask({ since: 1 })
    expect(kinds([...(await again()), ...(await again())])).toEqual(['events', 'events'])
    vi.advanceTimersByTime(4000)
    // The pause ends 10 seconds after the first answer: 4 have passed and 6 remain. The next
    // request within it gets no reply, as the requester has already been told how long to wait.
    expect(await again()).toMatchObject([{ why: 'cool', wait_ms: 6000 }])
    expect(await again()).toEqual([])
    vi.advanceTimersByTime(6000)
    expect(kinds(await again())).toEqual(['events'])
  })

  it('stops serving a member who fetches a chat again and again as different devices', async () => {
    await anna.log(...messageEvents(1500, '2024-05-01T10:00:00Z'))
    const served: unknown[] = []
    for (let n = 0; n < 15; n++) {
      const answers = await ask({ D: `device ${n}`, since: n })
      served.push(answers.some(({ why }) => why === 'cool') ? 'cool' : 'events')
    }
    // Eleven fetches of 1500 events, 16,500 in all, are served before the pause. A new device name
    // each time does not help, since the amount is counted for the member.
    expect(served).toEqual([...Array(11).fill('events'), ...Array(4).fill('cool')])
    vi.advanceTimersByTime(3_600_000)
    expect(await ask({ D: 'phone', since: 1 })).not.toMatchObject([{ why: 'cool' }])
  })

  it('goes on serving a member in whose name somebody else fetches a chat again and again', async () => {
    await anna.log(...messageEvents(1500, '2024-05-01T10:00:00Z'))
    const { did, keys } = boris
    // Gives Anna the key that Boris's signature is checked against.
    anna.storage.seats.push({
      id: 'seat',
      chatId: CHAT,
      avatarId: did,
      avatarDid: did,
      hotPublicKey: keys.publicKey,
      isActive: true,
      introducedAt: new Date(0),
    })
    for (let n = 0; n < 15; n++) await ask({ D: `device ${n}`, since: n })
    const start = room.frames.length
    // The 15 requests before were unsigned and merely named Boris as the sender. What they used up
    // must not count against a request that he has signed.
    await anna.receive(await boris.signed(request({ since: 1 })))
    expect(room.frames[start]?.frame).not.toMatchObject({ why: 'cool' })
  })

  it('stops naming all days to a member who claims again and again to have no history', async () => {
    const day = 86_400_000
    await anna.log(...Array.from({ length: 500 }, (_, at) => event(`m${at}`, START - at * day)))
    for (let n = 0; n < 40; n++) {
      // An empty state claims that the sender has no history at all, which would make every one of
      // the 500 days worth naming. Changing the device name keeps the announces from looking like
      // repeats of one device.
      await anna.receive({ T: 'CSA', S: boris.did, D: `device ${n}`, cst: {}, lt: 0, pv: 1 })
      await vi.advanceTimersByTimeAsync(2000)
    }
    expect(room.frames).toHaveLength(21)
  })

  it('answers "nothing" only to requests that have a session tag', async () => {
    const at = '2024-05-01T10:00:00Z'
    await anna.log(event('m', at))
    // The event lies exactly at `since` and is therefore not newer. Unlike a repeated request that
    // brings events, this one gets the same reply all five times.
    for (let times = 0; times < 5; times++)
      expect(await ask({ since: Date.parse(at) })).toMatchObject([{ why: 'nothing', rt: 'tag' }])
    const { mt: _, ...untagged } = request({ since: Date.parse(at) })
    await anna.receive(untagged)
    // Still the five refusals from the loop: `refuse` sends nothing if the request has no tag.
    expect(room.frames).toHaveLength(5)
  })
})

describe('announced days', () => {
  beforeEach(() => meet())

  const days = () => loadDayDigests(anna.coordinator, CHAT)
  const drillDown = async () => buildDrillDown(anna.coordinator, CHAT, await days())

  it('lists event ids for small days and hourly digests for large ones', async () => {
    await anna.log(
      ...messageEvents(100, '2024-05-01T10:00:00Z', 'a'),
      ...messageEvents(101, '2024-05-02T09:59:00Z', 'b'),
    )
    // The limit lies between 100 and 101 events. The last of the 100 messages falls at 10:01:39,
    // and the 101 from 09:59:00 on split into 60 before ten o'clock and 41 after.
    const [small, large] = await drillDown()
    expect(small).toMatchObject({ m: 'ids', n: 100, t: Date.parse('2024-05-01T10:01:39Z') * 1000 })
    expect(large).toMatchObject({
      m: 'hours',
      n: 101,
      data: { hrs: { '09': { n: 60 }, 10: { n: 41 } } },
    })
  })

  it('re-reads only the days that changed', async () => {
    await anna.log(
      ...messageEvents(5, '2024-05-01T10:00:00Z', 'a'),
      ...messageEvents(5, '2024-05-02T10:00:00Z', 'b'),
    )
    const [, before] = await days()
    // Installed after the first load, so that only later reads are counted.
    const read = vi.spyOn(anna.storage, 'readSpans')
    await days()
    expect(read).not.toHaveBeenCalled()
    await anna.log(event('late', '2024-05-02T08:00:00Z'))
    const [, changed] = await days()
    expect(changed).toMatchObject({ count: 6, hours: { '08': { n: 1 }, 10: { n: 5 } } })
    expect(changed!.hash).not.toBe(before!.hash)
    // One call with one span: the late event made only its own day stale, and the digest of 1 May
    // was reused.
    expect(read.mock.calls.map(([, spans]) => spans.length)).toEqual([1])
  })

  it('reads neighbouring changed days with one query', async () => {
    const dates = ['2024-05-01', '2024-05-02', '2024-05-04']
    for (const [at, date] of dates.entries())
      await anna.log(...messageEvents(at + 2, `${date}T10:00:00Z`, date))
    const read = vi.spyOn(anna.storage, 'readSpans')
    const hashes = (await days()).map(({ date, hash }) => [date, hash])
    // No event falls on 3 May, yet the days on both sides of it are read in the same query.
    expect(read).toHaveBeenCalledOnce()
    const idsOn = (date: string) =>
      [...anna.storage.events.keys()].filter((id) => id.startsWith(date))
    // Recomputes each digest from the stored ids, which start with their date here, so days mixed
    // up by the shared query would show.
    expect(hashes).toEqual(dates.map((date) => [date, idSetDigest(idsOn(date))]))
  })

  it('rebuilds the day counts when they disagree with the log', async () => {
    await anna.log(...messageEvents(3, '2024-05-01T10:00:00Z', 'a'), event('b', '2024-05-02'))
    const before = await days()
    const { storage } = anna
    // Deletes events behind the back of the day counts, which still say 3 and 1.
    for (const id of ['a00001', 'b']) storage.events.delete(id)
    vi.advanceTimersByTime(DAY_COUNT_CHECK_INTERVAL_MS)
    const [day, ...others] = await days()
    expect(others).toEqual([])
    expect(day).toMatchObject({ count: 2, dirty: false, hours: { 10: { n: 2 } } })
    expect(day!.hash).not.toBe(before[0]!.hash)
    // The emptied day is no longer returned, but its row stays in storage with a count of zero.
    expect([...storage.days.values()].map(({ count }) => count)).toEqual([2, 0])
  })

  it('keeps the cutoff day’s digest after retention deletes some of its events', async () => {
    const cutoff = Date.parse('2024-05-01T10:00:01Z')
    anna = await room.join('anna', { horizonMs: () => cutoff })
    await anna.log(...messageEvents(3, '2024-05-01T10:00:00Z', 'a'), event('b', '2024-05-02'))
    const before = await days()
    // This message lies one second before the cutoff, so its absence is expected and no reason to
    // rebuild the day. A digest over the two remaining ids would differ from that of a member who
    // still has all three.
    anna.storage.events.delete('a00000')
    vi.advanceTimersByTime(DAY_COUNT_CHECK_INTERVAL_MS)
    expect(await days()).toEqual(before)
  })
})

it('pushes exactly the missing events to an older client that is behind', async () => {
  await meet()
  const shared = [
    ...messageEvents(150, '2024-05-01T10:30:00Z', 'a'),
    ...messageEvents(2, '2024-05-02T10:00:00Z', 'b'),
  ]
  // Covers three kinds of gap: a new hour in a day of more than 100 events, a single event in a
  // small day, and a whole day that Boris lacks.
  const missed = [
    event('hour', '2024-05-01T12:00:00Z'),
    event('day', '2024-05-02T12:00:00Z'),
    ...messageEvents(3100, '2024-05-03T00:00:00Z', 'c'),
  ]
  await anna.log(...shared, ...missed)
  await boris.log(...shared)
  await anna.receive(await boris.olderAnnounce())
  const answers = room.frames.flatMap(({ frame }) => (frame.T === 'CRS' ? frame : []))
  const sent = answers.map(({ dd = [] }) => dd.flatMap(({ events }) => events.map(({ id }) => id)))
  // Sorted lists keep duplicates, so an event that was pushed twice would fail here as well as one
  // left out.
  expect(sent.flat().sort()).toEqual(missed.map(({ id }) => id).sort())
  // The 3100 messages of 3 May exceed this limit and have to be spread over several frames.
  for (const events of sent) expect(events.length).toBeLessThanOrEqual(3000)
})

it('backs off from pushing events that a peer keeps ignoring', async () => {
  await meet()
  await boris.log(event('first', '2023-12-31'))
  const old = messageEvents(5, '2024-01-01T10:00:00Z', 'old')
  await anna.log(...old, ...messageEvents(2, '2024-05-09T10:00:00Z', 'a'))
  const offers = async () => {
    // Gives every announce something new. The pushed events are never passed on to Boris, so to
    // Anna he seems to ignore them.
    await boris.log(event(`b${Date.now()}`, Date.now() - 1000))
    const start = room.frames.length
    await anna.receive(await boris.olderAnnounce())
    const answers = room.frames.slice(start).map(({ frame }) => frame as ChunkResponse)
    return answers.flatMap(({ dd = [] }) => dd.map(({ d }) => d)).includes('2024-01-01')
  }
  const heard = []
  for (const ms of [1000, 1000, 1000, 10_000, 10_000]) {
    heard.push(await offers())
    vi.advanceTimersByTime(ms)
  }
  // The offers are made at 0, 1, 2, 3 and 13 seconds. The old day is pushed twice, then held back,
  // and tried again after the longer wait.
  expect(heard).toEqual([true, true, false, false, true])
})
