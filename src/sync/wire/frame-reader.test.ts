/*
 * Feeds hand-built announce, request and response frames to `readSyncFrame` and checks what
 * survives. The helpers build a valid frame, event and envelope for one chat, and the cases then
 * damage parts of them. The expected outcome is mostly the same: the damaged entry is missing, its
 * valid neighbours remain and nothing throws. Responses get the closest look, because their
 * events, chunks and collection records must also belong to the chat.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { ProtocolEvent } from '@/protocol/types'
import { readSyncFrame } from './frame-reader'
import type { ChunkResponse } from './frames'

const CHAT = 'dev:tea:1'

// Restoring before spying gives each test new console spies, so the count of three warnings below
// includes no calls from earlier cases.
beforeEach(() => {
  vi.restoreAllMocks()
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
})

const frame = (T: string, rest: object) =>
  ({ T, S: 'did:boris', D: 'phone', ...rest }) as ProtocolEvent
const read = (event: ProtocolEvent) => readSyncFrame(event, CHAT)
const envelope = (id: string, c = CHAT) => JSON.stringify({ v: 3, id, c, ts: 5, e: 'e' })
const event = (id: string, rest: object = {}) => ({
  id,
  ts: 5000,
  env: envelope(id),
  st: 'messages',
  et: 'M',
  ...rest,
})
const idsOf = (events: { id: string }[] = []) => events.map(({ id }) => id)

it('parses an announce, drops its invalid entries and keeps the signed event', () => {
  const announce = frame('CSA', {
    cst: {
      messages: { '2024-05-01:0': { h: 'h', n: 1 }, __proto__: { h: 'h', n: 1 }, today: {} },
      strange: { '2024-05-01:0': { h: 'h', n: 1 } },
    },
    lt: 7,
    dd: [
      { st: 'messages', d: '2024-05-01', m: 'ids', n: 1, t: 5, data: { ids: ['a', 5] } },
      {
        st: 'media',
        d: '2024-05-01',
        m: 'hours',
        n: 1,
        t: 5,
        data: { hrs: { '09': { n: 1, h: 'h' }, '99': { n: 1, h: 'h' } } },
      },
      { st: 'media', d: '2024-05-01', m: 'minutes', n: 1, t: 5, data: {} },
      { st: 'strange', d: 'today' },
    ],
  })
  // `pv` appears although the input has none, because the reader sets it itself. The id 5, the
  // hour 99, the mode `minutes` and the entries for `strange` are gone.
  expect(read(announce)).toEqual({
    T: 'CSA',
    S: 'did:boris',
    D: 'phone',
    signed: announce,
    pv: 1,
    lt: 7,
    cst: { messages: { '2024-05-01:0': { h: 'h', n: 1 } } },
    dd: [
      { st: 'messages', d: '2024-05-01', m: 'ids', n: 1, t: 5, data: { ids: ['a'] } },
      {
        st: 'media',
        d: '2024-05-01',
        m: 'hours',
        n: 1,
        t: 5,
        data: { hrs: { '09': { n: 1, h: 'h' } } },
      },
    ],
  })
  expect(read(frame('M', {}))).toBeNull()
})

it.each(['CSA', 'CRQ', 'CRS'])('parses a %s frame with malformed fields without throwing', (T) => {
  const members =
    'D cst lt dd sst rid need conf since sneed sids mt rt chunks events more why wait_ms spl srec'
  // Each value fills all the listed fields at once. The last one is a list of mixed items, so it
  // gets past the `Array.isArray` checks and also tries the readers of single entries.
  for (const nonsense of [null, 'x', -1, {}, [null, 7, 'x', [], {}]]) {
    const event = frame(T, Object.fromEntries(members.split(' ').map((name) => [name, nonsense])))
    expect(read(event)).toMatchObject({ T, S: 'did:boris', signed: event })
  }
})

describe('parsing a response', () => {
  const answer = (rest: object) => read(frame('CRS', rest)) as ChunkResponse

  it.each([
    ['no time', { ts: undefined }],
    ['a time beyond all days', { ts: 1e300 }],
    ['an unknown stream', { st: 'strange' }],
    ['a text that is no envelope', { env: 'x' }],
    ['the envelope of another event', { env: envelope('other') }],
    ['the envelope of another chat', { env: envelope('bad', 'dev:other:1') }],
  ])('drops only the event that has %s', (_, damage) => {
    const events = [event('a'), event('bad', damage), event('b')]
    const day = { st: 'messages', d: '2024-05-01' }
    const place = {
      id: `${CHAT}:messages:2024-05-01:0`,
      streamType: 'messages',
      date: '2024-05-01',
      seq: 0,
    }
    const chunk = { ...place, events, merkleRoot: 'r', hash: 'h', previousChunkHash: null }
    const { chunks, ...rest } = answer({ events, dd: [{ ...day, events }], chunks: [chunk] })
    expect(idsOf(rest.events)).toEqual(['a', 'b'])
    expect(idsOf(rest.dd![0]!.events)).toEqual(['a', 'b'])
    expect(idsOf(chunks[0]!.events)).toEqual(['a', 'b'])
    // The dropped event stays listed, because the chunk's hashes cover it.
    expect(idsOf(chunks[0]!.listed)).toEqual(['a', 'bad', 'b'])
    // One warning for each place that carried the bad event: the plain list, the drill-down day
    // and the chunk.
    expect(console.warn).toHaveBeenCalledTimes(3)
  })

  it.each([
    ['of another chat', { id: 'dev:other:1:messages:2024-05-01:0' }],
    ['that names another day', { date: '2024-05-02' }],
    ['that names another stream', { streamType: 'media' }],
    ['without an id', { id: undefined }],
  ])('drops a chunk %s', (_, damage) => {
    const chunk = {
      id: `${CHAT}:messages:2024-05-01:0`,
      streamType: 'messages',
      date: '2024-05-01',
      seq: 0,
      events: [event('a')],
      merkleRoot: 'r',
      hash: 'h',
      previousChunkHash: null,
    }
    // The intact chunk comes after the damaged one, so a length of 1 also shows that reading went
    // on past the failure.
    expect(answer({ chunks: [{ ...chunk, ...damage }, chunk] }).chunks).toHaveLength(1)
  })

  it('drops collection records of other chats', () => {
    // Collection records travel as objects rather than as JSON text, so the envelopes are parsed
    // first.
    const records = [envelope('a'), envelope('b', 'dev:other:1')].map((text) => JSON.parse(text))
    expect(idsOf(answer({ srec: records }).srec)).toEqual(['a'])
  })
})
