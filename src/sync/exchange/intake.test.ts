/*
 * Tests how a member takes in sync responses, from the raw frame to stored events, applied events
 * and follow-up requests. Each test starts with a fresh group in which Anna and Boris hold
 * nothing. Some tests hand Anna a response built by hand, which pins down one branch of the
 * intake; others let both members exchange frames until the group settles. Results are read from
 * Anna's storage, from the list of events applied to her, and from the frames recorded by the
 * group. The clock stands still unless a test advances it.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import {
  CHAT,
  event,
  type SyncMember,
  SyncGroup,
  messageEvents,
} from '@test/support/sync/sync-group'
import { encodePayload } from '@/protocol/events/envelope'
import type { RawEventRow } from '@/storage/schema'
import type { StateSyncProvider } from '../sync-context'
import type { ChunkRequest, ChunkResponse, PartitionLists, WireChunk } from '../wire/frames'
import { withChunkHashes, toSyncEvent } from '../wire/wire-chunks'
import { until } from '@test/support/until'

const START = Date.parse('2024-05-10T12:00:00Z')
const DAY = '2024-05-01'

let room: SyncGroup
let anna: SyncMember
let boris: SyncMember

beforeEach(async () => {
  // Only these three are faked. Promises still settle by themselves, but whatever waits on a
  // timeout needs the clock to be advanced.
  vi.useFakeTimers({ now: START, toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  // The spies also record the calls, which the first test counts.
  for (const level of ['log', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockReturnValue()
  room = new SyncGroup()
  anna = await room.join('anna')
  boris = await room.join('boris')
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * Without a `rid` in `rest`, the response names no request, so the intake treats it as
 * unsolicited.
 */
const answer = (rest: Partial<ChunkResponse>): ChunkResponse => ({
  T: 'CRS',
  S: boris.did,
  D: 'phone',
  chunks: [],
  ...rest,
})
/**
 * Goes straight to the coordinator, so the intake has finished when the promise resolves, without
 * settling the group.
 */
const take = (rest: Partial<ChunkResponse>, member = anna) =>
  member.coordinator.handleSyncEnvelope(CHAT, answer(rest))
/**
 * The cast does not filter: announcements and responses are included, so a test that provokes
 * those has to select by `T`.
 */
const requests = (start = 0) => room.frames.slice(start).map(({ frame }) => frame as ChunkRequest)

/**
 * The hashes are computed here, so changing a chunk afterwards makes them stale. `date` and
 * `chatId` are not checked against the rows, which lets tests build chunks that claim a wrong day
 * or chat.
 */
const chunkOf = (rows: RawEventRow[], date = DAY, chatId = CHAT): Promise<WireChunk> =>
  withChunkHashes({
    id: `${chatId}:messages:${date}:0`,
    streamType: 'messages',
    date,
    seq: 0,
    events: rows.map(toSyncEvent),
    previousChunkHash: null,
  })

describe('handling a sync response', () => {
  it('drops tampered chunks and invalid events and keeps the rest', async () => {
    // Rejects whatever it is given. The join event `j` still gets through, because only an
    // unencrypted genesis is passed to the verifier.
    const verify = async () => ({ valid: false, error: 'no signature' })
    anna = await room.join('anna', { genesisVerifier: verify })
    const good = messageEvents(3, `${DAY}T10:00:00Z`)
    const tampered = await chunkOf([event('x', '2024-05-02')], '2024-05-02')
    // Altered after hashing, so the chunk's hashes no longer match its content.
    tampered.events[0]!.env = tampered.events[0]!.env.replace('sealed', 'forged')
    const genesis = encodePayload({ T: 'G', S: boris.did })
    const hers = event('hers', `${DAY}T11:00:00Z`)
    await take({
      chunks: [
        tampered,
        await chunkOf([event('other', DAY, { chatId: 'dev:other:1' })], DAY, 'dev:other:1'),
        await chunkOf(good),
      ],
      events: [
        { ...toSyncEvent(event('bad', DAY)), id: 'hers' },
        { ...toSyncEvent(event('timeless', DAY)), ts: Number.NaN },
        { ...toSyncEvent(event('streamless', DAY)), st: 'nonsense' as 'media' },
        toSyncEvent(event('forged', DAY, { st: 'membership', et: 'G', e: genesis })),
        toSyncEvent(event('j', DAY, { st: 'membership', et: 'J' })),
      ],
    })
    const ids = ['j', ...good.map(({ id }) => id)]
    expect(anna.ids).toEqual(ids)
    expect([...anna.applied].sort()).toEqual(ids)
    expect([...anna.storage.chunks.keys()]).toEqual([`${CHAT}:messages:${DAY}:0`])
    const lines = [console.warn, console.error].flatMap((log) => vi.mocked(log).mock.calls)
    // Two chunks and four loose events are bad, which matches the six lines expected from warnings
    // and errors together.
    expect(lines).toHaveLength(6)

    // The rejected event `bad` had claimed the id `hers`. It must not have occupied that id, or
    // the real event would now count as known.
    await take({ events: [toSyncEvent(hers)] })
    expect(anna.applied).toContain('hers')
  })

  it('files an event by its envelope time and type, ignoring the claimed time, stream and chunk', async () => {
    const row = event('m', `${DAY}T10:00:00Z`)
    // `ts` is in microseconds, hence the factor 1000. It claims May 10, while the envelope says
    // May 1.
    const misdated = { ...toSyncEvent(row), ts: START * 1000, st: 'reactions' as const }
    await take({ events: [misdated], chunks: [await chunkOf([row], '2024-05-09')] })
    const { wallClockTime, timestamp, streamType, chunkId } = row
    const place = { wallClockTime, timestamp, streamType, chunkId }
    expect(anna.storage.events.get('m')).toMatchObject(place)
    expect([...anna.storage.days.keys()]).toEqual([chunkId])
  })

  it('merges a conflicting day with our own events', async () => {
    const [a, b, c] = messageEvents(3, `${DAY}T10:00:00Z`) as [
      RawEventRow,
      RawEventRow,
      RawEventRow,
    ]
    await anna.log(a, b)
    await boris.log(b, c)
    await boris.sync()
    expect(anna.ids).toEqual(boris.ids)
    // Only `c` was new to Anna; `a` and `b` were in her log already.
    expect(anna.applied).toEqual([c.id])
    // The stored hash has to cover the union of both sides. Keeping the hash of the received chunk
    // would describe a day without `a`.
    const both = await chunkOf([a, b, c])
    expect(anna.storage.chunks.get(both.id)).toMatchObject({ hash: both.hash })
  })

  it('applies new events and logged ones that are still pending', async () => {
    // Logged but not applied, unlike the events that go through `anna.log`.
    await anna.storage.logRawEvents([event('waiting', DAY)])
    await anna.log(event('known', DAY))
    await take({ events: ['waiting', 'known', 'new'].map((id) => toSyncEvent(event(id, DAY))) })
    expect([...anna.applied].sort()).toEqual(['new', 'waiting'])
  })

  it('marks our own events as synced when a peer returns them, so they are not requested again', async () => {
    const own = { ...event('own', '2024-05-09'), syncedAt: undefined } as unknown as RawEventRow
    await anna.log(event('old', DAY), own)
    await boris.log(event('old', DAY), own)
    const since = () =>
      requests()
        .filter(({ T }) => T === 'CRQ')
        .at(-1)!.since
    await anna.sync()
    // `own` is newer but not yet marked as synced, so the request starts at `old`. Boris's answer
    // contains `own`, and that marks it, which moves the next request to May 9.
    expect(since()).toBe(Date.parse(DAY))
    await anna.sync({ byHand: true })
    expect(since()).toBe(Date.parse('2024-05-09'))
  })

  it('requests the rest of a truncated response, even from a peer that never announced', async () => {
    await anna.coordinator.requestSinceLastReceived(CHAT, 1)
    const [{ rid }] = requests() as [ChunkRequest]
    const events = messageEvents(3, `${DAY}T10:00:00Z`).map(toSyncEvent)
    await take({ rid, events, more: true })
    const [, next] = requests()
    // The newest of the three events is at 10:00:02. The request starts one millisecond earlier,
    // in case the response was cut between events of the same time.
    expect(next!.since).toBe(Date.parse(`${DAY}T10:00:02Z`) - 1)
    // Repeats only the newest event, so the next start would equal the current one. Asking again
    // would loop forever, despite `more`.
    await take({ rid: next!.rid, events: events.slice(2), more: true })
    expect(requests()).toHaveLength(2)
  })

  it('syncs again once a member who refused its request has proved their new key', async () => {
    const change = toSyncEvent(event('k', DAY, { st: 'membership', et: 'K' }))
    await take({ rt: 'tag', events: [change] })
    // The repeated key change brings nothing unapplied, so it must not start a second sync.
    await take({ rt: 'tag', events: [change] })
    await vi.advanceTimersByTimeAsync(3000)
    expect(room.sentSince(0)).toEqual(['anna CRQ'])
  })

  it('requests the missing events from an id list only once', async () => {
    const rows = messageEvents(15, `${DAY}T10:00:00Z`)
    await anna.log(...rows.slice(0, 14))
    const dd = [{ st: 'messages' as const, d: DAY, events: [], ids: rows.map(({ id }) => id) }]
    await take({ dd })
    // The id is still missing, but it was requested a moment ago and is skipped until that request
    // expires.
    await take({ dd })
    expect(requests()).toMatchObject([{ dd: [{ st: 'messages', d: DAY, ids: ['m00014'] }] }])
  })
})

it.each([
  ['a day', '2024-05-01T00:00:00Z', 7000],
  ['a single hour', '2024-05-01T10:00:00Z', 3500],
])('syncs %s that has more events than fit in one response', async (_, start, count) => {
  const horizon = 24 * 3600
  const rows = messageEvents(count, start).map((row, at) => {
    // 7000 events get a gap of floor(86400 / 7000) = 12 seconds, so the last is at 23:19:48, still
    // on the same day. 3500 events one second apart end at 10:58:19, within the hour.
    const gap = count === 7000 ? Math.floor(horizon / count) : 1
    return event(row.id, Date.parse(start) + at * gap * 1000)
  })
  await boris.log(...rows, event('today', '2024-05-10T11:00:00Z'))
  await anna.sync()
  await until(async () => {
    await room.settle()
    expect(anna.ids).toEqual(boris.ids)
  })
  // Overlapping responses must not apply an event twice.
  expect(new Set(anna.applied).size).toBe(anna.applied.length)
  for (const { chunks = [], events = [], dd = [] } of room.frames.map(
    ({ frame }) => frame as never as Partial<ChunkResponse>,
  )) {
    // Events travel in three places, and the limit holds for their sum. Frames of other kinds lack
    // these fields and count as empty.
    const carried = [
      events,
      ...chunks.map((each) => each.events),
      ...dd.map((each) => each.events ?? []),
    ]
    expect(carried.flat().length).toBeLessThanOrEqual(3000)
  }
})

it('fetches events that a relay evicted, and gives up on those that no peer has', async () => {
  await anna.log(event('newest', '2024-05-09'))
  await boris.log(event('newest', '2024-05-09'), event('lost', DAY))
  const ts = Date.parse(DAY) * 1000
  anna.coordinator.noteLost(CHAT, [
    { id: 'lost', ts },
    { id: 'nowhere', ts },
  ])
  const { lostLedger } = anna.coordinator
  // START is later than both of Boris's events, so a request by time alone could not bring `lost`.
  await anna.coordinator.requestSinceLastReceived(CHAT, START)
  await room.settle()
  expect(anna.applied).toEqual(['lost'])
  // The one left is `nowhere`, which Boris does not have either.
  expect(lostLedger.pending(CHAT)).toBe(1)
  for (let times = 0; times < 3; times++) {
    await anna.coordinator.requestSinceLastReceived(CHAT, START)
    await room.settle()
  }
  expect(lostLedger.pending(CHAT)).toBe(0)
})

it('syncs a collection with more records than fit in one response', async () => {
  // Keeps all records in one bucket of one partition. The digest depends only on their number,
  // which is enough here because the two sides differ in size until Anna has everything.
  const provider = (records: string[]): StateSyncProvider => {
    const held = new Set(records)
    const lists = (): PartitionLists => (held.size ? { notes: { 0: [...held] } } : {})
    return {
      announce: async () => (held.size ? { notes: `digest of ${held.size}` } : {}),
      partitions: async () => lists(),
      envelopes: async (chatId, ids) =>
        ids.map((id) => ({ v: 3, id, c: chatId, ts: 1, e: 'sealed' })),
      receive: async (_, envelopes) => envelopes.forEach(({ id }) => held.add(id)),
    }
  }
  const own = provider([])
  anna.coordinator.setStateSync(own)
  boris.coordinator.setStateSync(provider(Array.from({ length: 1300 }, (_, at) => `record ${at}`)))
  await boris.coordinator.broadcastAnnounce(CHAT)
  await room.settle()
  expect(await own.announce(CHAT)).toEqual({ notes: 'digest of 1300' })
})

describe('waitForSync', () => {
  it('resolves every waiter with the event count once the responses have arrived', async () => {
    const { coordinator } = anna
    expect(await coordinator.waitForSync(CHAT)).toEqual({ completed: true, eventsReceived: 0 })
    await boris.log(...messageEvents(3, `${DAY}T10:00:00Z`))
    await boris.coordinator.broadcastAnnounce(CHAT)
    // Delivers only the announcement, so Anna's request is still open when the waiters register.
    await anna.receive(room.frames[0]!.frame)
    const waits = [coordinator.waitForSync(CHAT), coordinator.waitForSync(CHAT)]
    await room.settle()
    for (const wait of waits) expect(await wait).toEqual({ completed: true, eventsReceived: 3 })
  })

  it('resolves as incomplete after the timeout', async () => {
    await boris.log(...messageEvents(3, `${DAY}T10:00:00Z`))
    await boris.coordinator.broadcastAnnounce(CHAT)
    await anna.receive(room.frames[0]!.frame)
    // The group is not settled here, so no answer arrives before the timeout.
    const wait = anna.coordinator.waitForSync(CHAT)
    await vi.advanceTimersByTimeAsync(5000)
    expect(await wait).toEqual({ completed: false, eventsReceived: 0 })
  })
})

it('cleans up one chat’s sync state without affecting other chats', async () => {
  const { coordinator } = anna
  const other = 'dev:other:1'
  anna.storage.chats.set(other, {})
  await boris.log(...messageEvents(3, `${DAY}T10:00:00Z`))
  await boris.coordinator.broadcastAnnounce(CHAT)
  const { frame } = room.frames[0]!
  // The same announcement under two chat ids leaves one open request in each chat.
  for (const chatId of [CHAT, other]) await coordinator.handleSyncEnvelope(chatId, frame)
  coordinator.cleanupChat(CHAT)
  expect([CHAT, other].map((id) => coordinator.getPendingRequestsForChat(id).length)).toEqual([
    0, 1,
  ])
  expect([...coordinator.peers.keys()]).toEqual([other])
  coordinator.cleanup()
  // A request timeout left behind would still be counted here.
  expect(vi.getTimerCount()).toBe(0)
})
