/*
 * Checks the rules for the user's own video note shapes: which stored ones are kept, which new
 * ones are refused, and what a received note offers. The last two tests run the whole taking loop
 * with plain functions for the list, the question and the storage, so they need neither a dialog
 * nor settings.
 */
import { expect, test } from 'vitest'
import { isVideoNotePath, videoNoteRecordingInfo } from '@/protocol/events/file-info'
import {
  addOwnVideoNoteShape,
  BUILTIN_VIDEO_NOTE_PATHS,
  resolveVideoNoteShape,
  takeableVideoNoteShape,
  validOwnVideoNoteShapes,
} from './shapes'
import { takeVideoNoteShape } from './take-shape'

const PATH = 'M0 0H100V50Z'
/**
 * Each path differs by its index and from PATH, because `takeVideoNoteShape` looks for a known
 * shape by its path and would otherwise answer "already".
 */
const own = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ name: `own-${index}`, path: `M0 0H${index}V9Z` }))

test('the built-in outlines are valid for the wire', () => {
  expect(Object.values(BUILTIN_VIDEO_NOTE_PATHS).filter(isVideoNotePath)).toHaveLength(5)
})

test('keeps the first 16 usable shapes of the setting, and nothing of a broken one', () => {
  // These are dropped in turn as no record, a built-in name, a name already kept from `first`, and
  // an unusable name. None of them uses up one of the 16 places, so own-0 to own-15 remain.
  const odd = [null, { name: 'heart', path: PATH }, { name: 'own-0', path: PATH }, { name: 'a b' }]
  const [first, ...more] = own(20)
  expect(validOwnVideoNoteShapes([first, ...odd, ...more])).toEqual(own(16))
  expect(validOwnVideoNoteShapes('[]')).toEqual([])
})

// The list is full in every row, so the first four also prove that "full" is tested last.
test.each([
  ['bad-name', { name: 'a b', path: PATH }, own(16)],
  ['builtin-name', { name: 'heart', path: PATH }, own(16)],
  ['bad-path', { name: 'new', path: 'm0 0' }, own(16)],
  ['name-taken', { name: 'own-1', path: PATH }, own(16)],
  ['full', { name: 'new', path: PATH }, own(16)],
])('refuses a shape with "%s"', (reason, shape, list) => {
  expect(addOwnVideoNoteShape(list, shape)).toEqual({ ok: false, reason })
})

test('adds a shape, and accepts one that is already there', () => {
  const [known] = own(1)
  // A full list still accepts a shape with the same name and path, since nothing is added.
  expect(addOwnVideoNoteShape(own(16), known!)).toEqual({ ok: true, list: own(16) })
  const added = { name: 'new', path: PATH }
  expect(addOwnVideoNoteShape(own(1), added)).toEqual({ ok: true, list: [known, added] })
})

test('records with the circle if the chosen shape was removed', () => {
  expect(resolveVideoNoteShape('own-0', own(1))).toEqual(own(1)[0])
  expect(resolveVideoNoteShape('gone', own(1)).name).toBe('circle')
})

test.each([
  ['a built-in shape', 'heart', BUILTIN_VIDEO_NOTE_PATHS.heart, undefined],
  ["a built-in shape's name with another outline", 'heart', PATH, { path: PATH }],
  ['an own shape', 'mine', PATH, { name: 'mine', path: PATH }],
  ['no valid name', 'a b', PATH, { path: PATH }],
  ['no outline', 'mine', undefined, undefined],
])('a note with %s offers the right shape to take', (_, name, path, offered) => {
  expect(takeableVideoNoteShape([videoNoteRecordingInfo(name, path)])).toEqual(offered)
})

test('asks for a name until it is accepted, and stores nothing if the user cancels', async () => {
  const stored: unknown[] = []
  const refusals: unknown[] = []
  // The blanks around an answer are trimmed before it is checked. Once the three answers are used
  // up, `shift` returns undefined, which counts as cancelling.
  const answers = ['', ' heart ', ' new ']
  const ask = async (refusal?: string) => {
    refusals.push(refusal)
    return answers.shift()
  }
  const take = () =>
    takeVideoNoteShape(
      { path: PATH },
      () => own(1),
      ask,
      (list) => stored.push(list),
    )
  expect(await take()).toEqual({ kind: 'added', name: 'new' })
  expect(refusals).toEqual([undefined, 'bad-name', 'builtin-name'])
  expect(stored).toEqual([[...own(1), { name: 'new', path: PATH }]])
  // `own` still returns the old list here, so the shape is not found as known and the name is
  // asked for again.
  expect(await take()).toEqual({ kind: 'cancelled' })
  expect(stored).toHaveLength(1)
})

test('keeps a shape that another tab adds while the user chooses a name', async () => {
  let known = own(1)
  const ask = async () => {
    // The list changes while the question is open. A list read before it would be stored without
    // own-1.
    known = own(2)
    return 'new'
  }
  await takeVideoNoteShape(
    { path: PATH },
    () => known,
    ask,
    (list) => (known = list),
  )
  expect(known).toEqual([...own(2), { name: 'new', path: PATH }])
})
