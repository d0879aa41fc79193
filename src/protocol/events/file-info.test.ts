/*
 * Pins the byte accounting that trims an info list to its inline limit, the round trip through a
 * separate file with the full list, and the checks on recording shapes and outlines. The size
 * tests use exact sums, so a change to a limit or to what is charged for a name, a number or the
 * JSON of a reference breaks them.
 */
import { describe, expect, test, vi } from 'vitest'
import {
  clampFileInfo,
  fileInfoDroppedCount,
  fullFileInfoJSON,
  fullFileInfoRef,
  isVideoNotePath,
  isVoiceRecording,
  mergeFullFileInfo,
  parseFullFileInfo,
  retargetFullFileInfoRef,
  videoNotePathOf,
  videoNoteRecordingInfo,
  videoNoteShapeOf,
  voiceRecordingInfo,
  withFullFileInfoRef,
} from './file-info'
import type { InfoBlock } from '../types'

/**
 * The letter takes two bytes in UTF-8, so `count` is in bytes and must be even. Limits counted in
 * characters by mistake would let twice as much through.
 */
const letters = (count: number) => 'ы'.repeat(count / 2)

describe('clampFileInfo', () => {
  // The user block is charged first: 5 + 8,000 and 4 + 1,000 bytes leave 7,375 of 16,384. The
  // lyrics need 8,006 and are dropped, but the year after them costs 4 + 8 and still fits.
  test('gives user-entered values priority and keeps the block order', () => {
    const id3: InfoBlock = { t: 'id3', v: { lyrics: letters(8_000), year: 1999 } }
    const user: InfoBlock = { t: 'user', v: { title: letters(8_000), note: letters(1_000) } }
    const kept = clampFileInfo([id3, user])
    expect(kept).toEqual([{ t: 'id3', v: { year: 1999 } }, user])
    expect(fileInfoDroppedCount([id3, user])).toBe(1)
  })

  test('keeps a value that exactly fills the byte limit, and drops one a byte longer', () => {
    // Each long value costs 8,001 bytes with its name, and the name `c` costs one more. With
    // `spare` 0 the sum is 16,384. With -1 it is one byte over, and only `c` is lost.
    const filled = (spare: number) => {
      const rest = 16_384 - 2 * 8_001 - 1 - spare
      return [{ t: 'a', v: { a: letters(8_000), b: letters(8_000), c: 'x'.repeat(rest) } }]
    }
    expect(fileInfoDroppedCount(filled(0))).toBe(0)
    expect(fileInfoDroppedCount(filled(-1))).toBe(1)
    // There is room for this value, but it exceeds the limit of 8,192 bytes for a single one.
    expect(clampFileInfo([{ t: 'a', v: { a: 'x'.repeat(8_193) } }])).toBeUndefined()
  })

  test('drops values before references at the size limit, and counts the JSON of the block too', () => {
    // With a comma, {"k":"p","id":"1000"} is 22 bytes and {"t":"a","v":{},"r":[]} is 24.
    const links = Array.from({ length: 800 }, (_, i) => ({ k: 'p', id: String(1_000 + i) }))
    // 743 links and the frame take 16,370 bytes. The 14 left are too few for the title, which
    // needs 25. All ids have four digits, so that every link costs the same.
    const [block] = clampFileInfo([{ t: 'a', v: { title: 'no room for this one' }, r: links }])!
    expect(block).toEqual({ t: 'a', v: {}, r: links.slice(0, Math.floor((16_384 - 24) / 22)) })
  })

  // An entry costs 5 bytes, so 3,276 fit and 4 bytes remain. After that the character count alone
  // refuses each entry, without encoding anything.
  test('measures no more of a huge list than fits', () => {
    const encode = vi.spyOn(TextEncoder.prototype, 'encode')
    clampFileInfo(Array.from({ length: 50_000 }, () => ({ t: 'id3', v: { TIT2: 'x' } })))
    expect(encode.mock.calls.length).toBeLessThan(10_000)
    encode.mockRestore()
  })

  test('drops references without a kind or an id', () => {
    const r = [
      { k: '', id: '1' },
      { k: 'subtitles', id: '' },
      { k: 'subtitles', id: '2', lang: '' },
    ]
    expect(clampFileInfo([{ t: 'chat', v: {}, r }])).toEqual([
      { t: 'chat', v: {}, r: [{ k: 'subtitles', id: '2' }] },
    ])
    expect(clampFileInfo([{ t: 'chat', v: {}, r: r.slice(0, 2) }])).toBeUndefined()
  })
})

// The lyrics exceed the limit for one value, so their block is missing inline and comes back only
// from the full list.
test('the inline info list points to a file that holds the full list', () => {
  const full: InfoBlock[] = [
    { t: 'user', v: { title: 'Привет' } },
    { t: 'id3', v: { lyrics: letters(10_000) } },
  ]
  const json = fullFileInfoJSON(full)
  const inline = withFullFileInfoRef(full, 'part-1', json)!
  const bytes = new TextEncoder().encode(json).length
  expect(fullFileInfoRef(inline)).toEqual({ id: 'part-1', bytes, blocks: 2 })
  expect(inline.map(({ t }) => t)).toEqual(['user', 'full'])

  // The inline blocks are swapped to show that the order comes from the full list, with blocks
  // found only inline at the end.
  const merged = mergeFullFileInfo([inline[1]!, inline[0]!], parseFullFileInfo(json))
  expect(merged?.map(({ t }) => t)).toEqual(['user', 'id3', 'full'])
  expect(mergeFullFileInfo(inline, undefined)).toBe(inline)

  expect(fullFileInfoRef(retargetFullFileInfoRef(inline, 'part-2'))?.id).toBe('part-2')
  expect(retargetFullFileInfoRef(inline, '')).toEqual([full[0]])
  expect(retargetFullFileInfoRef(full, 'part-2')).toBe(full)
  expect(withFullFileInfoRef(full, '', json)).toEqual([full[0]])
})

test('parseFullFileInfo drops malformed blocks, values and references', () => {
  const text = `[
    {"t":"id3","v":{"title":"a","year":1,"live":true,"x":{},"__proto__":"own"},"r":[{"k":"p"},null,{"k":"p","id":"1","lang":5}]},
    {"t":"empty","v":{"live":true}}, {"t":"","v":{"a":"b"}}, {"v":{"a":"b"}}, [], null, 7
  ]`
  // `__proto__` must survive as an ordinary own key. Building the object by plain assignment would
  // silently lose it.
  const [block, ...others] = parseFullFileInfo(text)!
  expect(others).toEqual([])
  expect(Object.entries(block!.v)).toEqual([
    ['title', 'a'],
    ['year', 1],
    ['__proto__', 'own'],
  ])
  expect(block!.r).toEqual([{ k: 'p', id: '1' }])
  for (const bad of ['{}', 'no JSON', 'null', '[]']) expect(parseFullFileInfo(bad)).toBeUndefined()
})

test('distinguishes voice recordings from video notes and validates their shapes', () => {
  const note = [voiceRecordingInfo(), videoNoteRecordingInfo('my-star', 'M1,2L3,4Z')]
  expect([videoNoteShapeOf(note), videoNotePathOf(note)]).toEqual(['my-star', 'M1,2L3,4Z'])
  expect(videoNoteRecordingInfo('a b', 'm1 2').v).toEqual({ kind: 'note' })
  // A note with an unusable shape name is still a note, so it gets the first known shape instead
  // of undefined.
  expect(videoNoteShapeOf([{ t: 'rec', v: { kind: 'note', shape: 'a b' } }])).toBe('circle')
  expect(videoNoteShapeOf([voiceRecordingInfo()])).toBeUndefined()
  expect([isVoiceRecording(note), isVoiceRecording([], [3]), isVoiceRecording([], [])]).toEqual([
    true,
    true,
    false,
  ])
})

// Numbers may repeat a command in full sets: `M` with four is two points. They need a separator,
// so `0-1` is refused although SVG allows it, and they may have two decimals at most.
test.each([
  ['M 0 0 L 10.25 -3 Z', true],
  ['M0,0 10 10C1 2 3 4 5 6A1 1 0 0 1 5 5H3V4', true],
  ['m0 0', false],
  [' M0 0', false],
  ['M0', false],
  ['M0 0L1', false],
  ['M0 0Z1', false],
  ['M0 0.125', false],
  ['M0-1', false],
  ['M0 0X1 1', false],
  ['M0 0 url(x)', false],
])('isVideoNotePath("%s") is %s', (path, valid) => {
  expect(isVideoNotePath(path)).toBe(valid)
})

// 1 + 4 × 1,249 = 4,997 characters are within the limit of 5,000, and one more round makes 5,001.
// The hostile paths have exactly 5,000, so their content has to be checked.
test('isVideoNotePath handles very long, hostile paths without hanging', () => {
  expect(isVideoNotePath(`M${'1 1 '.repeat(1_249)}`)).toBe(true)
  expect(isVideoNotePath(`M${'1 1 '.repeat(1_250)}`)).toBe(false)
  // A backtracking regex would never finish on these inputs.
  for (const piece of ['1', '1 ', ' ,', '-', 'M1 1', '1.1'])
    expect(isVideoNotePath(`M1 1${piece.repeat(5_000).slice(0, 4_995)}!`)).toBe(false)
})
