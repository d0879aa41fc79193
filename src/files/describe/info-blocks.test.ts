/*
 * Checks the readers of info blocks on small hand-made blocks: chapter parsing, the title shown
 * for a file, and the collection of file references.
 */
import { expect, test } from 'vitest'
import { chaptersOf, displayTitleOf, infoRefsOfKind } from './info-blocks'

test('sorts chapters, and drops those without a time or a title', () => {
  // Key 5 is listed first and "60000.5" precedes "1e3", so the expected order needs the sort.
  const v = { '60000.5': 'B', '1e3': ' A ', '-1': 'early', soon: 'C', 5: ' ' }
  expect(chaptersOf([{ t: 'chapters', v }])).toEqual([
    { atMs: 1000, title: 'A' },
    { atMs: 60_000.5, title: 'B' },
  ])
})

test.each([
  [{ title: 'Song', artist: 'Band' }, 'Band — Song'],
  [{ title: 'Song' }, 'Song'],
  [{ artist: 'Band' }, 'song.mp3'],
])('shows %o as "%s"', (v, title) => {
  expect(displayTitleOf([{ t: 'user', v }], 'song.mp3')).toBe(title)
})

test('lists each referenced file of a kind once', () => {
  const r = [
    { k: 'subtitles', id: 'a', lang: 'en' },
    { k: 'audio', id: 'b' },
    { k: 'subtitles', id: 'a' },
  ]
  expect(infoRefsOfKind([{ t: 'chat', v: {}, r }], 'subtitles')).toEqual([{ id: 'a', lang: 'en' }])
})
