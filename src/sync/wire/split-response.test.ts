/*
 * Checks how `splitResponseFrames` divides a response whose JSON is longer than a limit. The cases
 * use a small limit and envelopes of chosen length, then look at which ids land in which frame and
 * measure each frame's JSON. Together they require that nothing is lost and that only a single
 * oversized event may break the limit.
 */
import { expect, it, vi } from 'vitest'
import type { ChunkResponse, SyncEvent, WireChunk } from './frames'
import { splitResponseFrames } from './split-response'

const LIMIT = 1000
const event = (id: string, size: number): SyncEvent => ({
  id,
  ts: 0,
  env: 'x'.repeat(size),
  st: 'messages',
  et: 'M',
})
const chunk = (id: string, ...events: SyncEvent[]): WireChunk => ({
  id,
  streamType: 'messages',
  date: '2024-05-01',
  seq: 0,
  events,
  merkleRoot: '',
  hash: '',
  previousChunkHash: null,
})
const answer = (rest: Partial<ChunkResponse>): ChunkResponse => ({
  T: 'CRS',
  S: 'did:anna',
  D: 'phone',
  rid: 'rid',
  rt: 'tag',
  chunks: [],
  ...rest,
})
/**
 * Chunks appear under their own id and loose events under theirs, so the result shows whether a
 * chunk stayed whole.
 */
const idsIn = ({ chunks, events = [], dd = [] }: ChunkResponse) =>
  [...chunks, ...events, ...dd.flatMap((each) => each.events)].map(({ id }) => id)

it('leaves a response within the limit unchanged', () => {
  const short = answer({ events: [event('a', 10)], more: true })
  expect(splitResponseFrames(short, LIMIT)).toEqual([short])
})

it('splits a long response into valid frames within the limit', () => {
  const long = answer({
    srec: [],
    chunks: [chunk('small', event('a', 300)), chunk('large', event('b', 600), event('c', 600))],
    dd: [{ st: 'messages', d: '2024-05-01', events: [event('d', 300)] }],
    events: [event('e', 200), event('f', 100)],
    more: true,
  })
  const frames = splitResponseFrames(long, LIMIT)
  // The large chunk has 1200 characters of envelopes and cannot fit, so its events travel one by
  // one. The last three need only 600 and share a frame.
  expect(frames.map(idsIn)).toEqual([['small'], ['b'], ['c'], ['e', 'f', 'd']])
  for (const frame of frames) {
    expect(frame).toMatchObject({ T: 'CRS', S: 'did:anna', D: 'phone', rid: 'rid', rt: 'tag' })
    expect(JSON.stringify(frame).length).toBeLessThanOrEqual(LIMIT)
  }
  // Only the last frame may ask the requester to come back.
  expect(frames.map(({ more }) => more)).toEqual([undefined, undefined, undefined, true])
  expect(frames.map((frame) => 'srec' in frame)).toEqual([true, false, false, false])
})

it('splits collection records and id lists like events', () => {
  // Each record is over 600 characters, so two never fit into one frame.
  const srec = ['a', 'b'].map((id) => ({ v: 3 as const, id, c: 'chat', ts: 1, e: id.repeat(600) }))
  const buckets = { 0: ['x'.repeat(600)], 1: ['y'.repeat(600)] }
  const frames = splitResponseFrames(answer({ srec, spl: { pins: buckets } }), LIMIT)
  for (const frame of frames) expect(JSON.stringify(frame).length).toBeLessThanOrEqual(LIMIT)
  expect(frames.flatMap((frame) => frame.srec ?? [])).toEqual(srec)
  expect(Object.assign({}, ...frames.map(({ spl }) => spl?.pins))).toEqual(buckets)
})

it('sends and reports a single event that exceeds the limit', () => {
  const onOversize = vi.fn()
  const frames = splitResponseFrames(answer({ events: [event('huge', 2000)] }), LIMIT, onOversize)
  expect(frames.map(idsIn)).toEqual([['huge']])
  // The callback gets the event's id and a number, once.
  expect(onOversize).toHaveBeenCalledExactlyOnceWith('huge', expect.any(Number))
})
