import { expect, test } from 'vitest'
import { ID3V1_GENRES, infoTagsOf, tagFieldMapOf, tagSourceRank } from './info-tags'
import type { InfoBlock } from '../types'

test.each<[string, InfoBlock[], object]>([
  [
    'a better source overrides, whatever stands first',
    [
      { t: 'user', v: { title: 'Mine' } },
      { t: 'id3', v: { TIT2: 'Tag', TALB: ' Album ' } },
      { t: 'id3v1', v: { title: 'Old', year: '1999' } },
    ],
    { title: 'Mine', album: 'Album', year: '1999' },
  ],
  [
    'a later key of one block overrides',
    [{ t: 'id3', v: { TPE2: 'Band', TPE1: 'Singer' } }],
    { artist: 'Singer' },
  ],
  [
    'numbers become text',
    [{ t: 'id3v1', v: { track: 3, genre: 17 } }],
    { track: '3', genre: 'Rock' },
  ],
  ['an unknown genre is none', [{ t: 'id3v1', v: { genre: 80 } }], {}],
  [
    'blanks override nothing',
    [
      { t: 'mp4', v: { '©nam': 'Song' } },
      { t: 'user', v: { title: ' ' } },
    ],
    { title: 'Song' },
  ],
  [
    'unknown formats and keys give nothing',
    [
      { t: 'constructor', v: { title: 'x' } },
      { t: 'id3', v: { constructor: 'x' } },
    ],
    {},
  ],
])('infoTagsOf: %s', (_, info, tags) => {
  expect(infoTagsOf(info)).toEqual(tags)
})

test('tag formats have the expected keys, ranks and genre names', () => {
  expect(tagFieldMapOf('aiff')).toEqual(
    new Map([
      ['NAME', 'title'],
      ['AUTH', 'artist'],
      ['ANNO', 'lyrics'],
    ]),
  )
  expect(['chapters', 'id3v1', 'user'].map(tagSourceRank)).toEqual([-1, 0, 7])
  expect(ID3V1_GENRES).toHaveLength(80)
  expect([40, 59, 67, 79].map((n) => ID3V1_GENRES[n])).toEqual([
    'Alt. Rock',
    'Gangsta Rap',
    'Psychedelic',
    'Hard Rock',
  ])
})
