/*
 * Checks that reading a file transfer frame and building it again restores the same event, and
 * that one malformed field makes the reader reject the whole frame with null. Rows are merged over
 * a valid base, so a rejection stems from what the row itself sets.
 */
import { expect, test } from 'vitest'
import { buildBlobFrame, readBlobFrame } from './blob-frames'

const [A, B] = ['a'.repeat(64), 'b'.repeat(64)]
const BASE = { S: 'did:anna', D: 'phone', fid: 'file-1' }
/**
 * Lists two chunks, so shares must end at index 2 or earlier. Without arguments `to` is an empty
 * list, which must survive as such and not turn into a missing field.
 */
const beacon = (...to: unknown[]) => ({ T: 'BRA', need: [A, B], to })

test.each([
  { T: 'BRQ', need: [A, B] },
  { T: 'BRA', need: [A] },
  beacon(),
  beacon({ d: 'did:boris', dv: 'laptop', f: 0, n: 1 }, { d: 'did:clara', f: 1, n: 1 }),
  { T: 'BSC', claim: [] },
  { T: 'BRS', bchunks: [{ h: A, d: 'AAAA' }] },
  { T: 'BRN', absent: [B] },
  { T: 'BRC' },
])('reads a $T frame and builds the same one from it', (fields) => {
  const event = { ...BASE, ...fields }
  // `toStrictEqual` also fails on fields that are present but undefined, so the builder has to
  // leave out `D`, `dv` and `to` entirely when they are not set.
  expect(buildBlobFrame(readBlobFrame(event)!)).toStrictEqual(event)
})

// In the last row the first share covers indices 0 and 1, so a second one starting at 1 overlaps
// it.
test.each([
  ['a path as file id', { T: 'BRC', fid: '../x' }],
  ['an overlong file id', { T: 'BRC', fid: 'x'.repeat(65) }],
  ['a device that is not a string', { T: 'BRC', D: {} }],
  ['no list', { T: 'BRQ' }],
  ['a number as list', { T: 'BSC', claim: 5 }],
  ['a path as hash', { T: 'BRN', absent: [A, '../../etc/passwd'] }],
  ['a hash with a line break', { T: 'BRQ', need: [`${A}\n`] }],
  ['no chunk', { T: 'BRS', bchunks: [] }],
  ['bytes that are not a string', { T: 'BRS', bchunks: [{ h: A, d: [1] }] }],
  ['shares that are not a list', { T: 'BRA', need: [A], to: 'all' }],
  ['a null share', beacon(null)],
  ['a share beyond the list', beacon({ d: 'x', f: 0, n: 2 ** 40 })],
  ['a negative share', beacon({ d: 'x', f: 1, n: -1 })],
  ['a fractional share', beacon({ d: 'x', f: 0.5, n: 1 })],
  ['overlapping shares', beacon({ d: 'x', f: 0, n: 2 }, { d: 'y', f: 1, n: 1 })],
])('drops a frame with %s', (_, fields) => {
  expect(readBlobFrame({ ...BASE, ...fields })).toBeNull()
})
