/*
 * Checks how a description of what plays is picked, tidied and compared before the media controls
 * see it, with one untidy song as the shared input.
 */
import { expect, test } from 'vitest'
import {
  type NowPlayingDescription,
  nowPlayingChanged,
  nowPlayingInfo,
  pickNowPlaying,
  trackNumberOf,
} from './now-playing-info'

/**
 * Blank, zero and fractional fields are deliberate: the tidied result drops the author and
 * duration, turns rate 0 into 1, and allows skipping because there are two chapters.
 */
const song: NowPlayingDescription = {
  title: ' Song ',
  playing: true,
  positionMs: 10_000.4,
  canSkip: false,
  rate: 0,
  author: ' ',
  album: ' Album',
  durationMs: 0,
  chapters: [0, 5000],
}
const film: NowPlayingDescription = { ...song, title: 'Film' }

test('shows a playing video before the audio track, and a resting one only alone', () => {
  const resting = { ...film, playing: false }
  expect(pickNowPlaying(film, song)).toBe(film)
  expect(pickNowPlaying(resting, { ...song, playing: false })?.title).toBe(song.title)
  // A blank title counts as no track at all, so even the resting film wins.
  expect(pickNowPlaying(resting, { ...song, title: ' ' })).toBe(resting)
  expect(pickNowPlaying(null, undefined)).toBeUndefined()
})

test('puts a description in order, and tells a new position once a second', () => {
  const info = nowPlayingInfo(song)!
  expect(info).toEqual({
    title: 'Song',
    playing: true,
    positionMs: 10_000,
    canSkip: true,
    rate: 1,
    album: 'Album',
  })
  // The step is 1000 ms and inclusive: 900 ms is too little, exactly 1000 is enough.
  expect(nowPlayingChanged(info, { ...info, positionMs: 10_900 })).toBe(false)
  expect(nowPlayingChanged(info, { ...info, positionMs: 11_000 })).toBe(true)
  expect(nowPlayingChanged(info, { ...info, playing: false })).toBe(true)
})

test.each([
  [' 07 / 12', 7],
  ['0/12', undefined],
  ['A1', undefined],
  ['', undefined],
])('reads the track number of "%s" as %s', (tag, number) => {
  expect(trackNumberOf(tag)).toBe(number)
})
