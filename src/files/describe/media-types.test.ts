/*
 * Checks how a declared type and a file name are combined into one MIME type, and how that type,
 * the shell player, the URL and the probe then decide between playing and refusing.
 */
import { expect, test } from 'vitest'
import { audioOnlyMime, mimeOf, videoMimeOf } from './media-types'
import { audioPlaybackRoad, videoPlaybackRoad } from './playback-support'

// A declared type that says something beats the name, so Matroska stays Matroska for "a.mp3".
// TypeScript names are the exception and override even a declared video type.
test.each([
  [mimeOf, 'Audio/MPEG; rate=1', 'a.mkv', 'audio/mpeg'],
  [mimeOf, '', 'a.FLAC  ', 'audio/flac'],
  [mimeOf, 'application/octet-stream', 'a.mkv', 'video/x-matroska'],
  [mimeOf, '', 'a.txt', ''],
  [videoMimeOf, 'video/mp2t', 'a.tsx', 'text/typescript'],
  [audioOnlyMime, 'video/mp4', '', 'audio/mp4'],
  [audioOnlyMime, 'application/octet-stream', 'a.opus', 'audio/ogg'],
  [audioOnlyMime, 'video/x-matroska', 'a.mp3', 'video/x-matroska'],
])('%o classifies "%s" named "%s" as "%s"', (classify, declared, name, expected) => {
  expect(classify(declared, name)).toBe(expected)
})

const onlyMp3 = (mime: string) => mime === 'audio/mpeg'

// A blob URL rules out the shell, which leaves the page's probe to decide. The last row still gets
// "page" because a probe that denies even MP3 is ignored.
test.each([
  ['a.pdf', { hasShellPlayer: true }, 'not-audio'],
  ['a.mp3', { hasShellPlayer: true }, 'shell'],
  ['a.mp3', { hasShellPlayer: true, url: null }, 'bytes-not-addressable'],
  ['a.mp3', { hasShellPlayer: true, url: 'blob:1', probe: onlyMp3 }, 'page'],
  ['a.ape', { hasShellPlayer: true, url: 'blob:1', probe: onlyMp3 }, 'bytes-not-addressable'],
  ['a.ape', { hasShellPlayer: false, probe: onlyMp3 }, 'container-not-supported'],
  ['a.ape', { hasShellPlayer: false, probe: () => false }, 'page'],
])('chooses a player for %s in %o: %s', (name, environment, expected) => {
  const choice = audioPlaybackRoad({ name }, environment)
  // Only a refusal has `why`, so both outcomes are reduced to one string for the table.
  expect(choice.road === 'refuse' ? choice.why : choice.road).toBe(expected)
})

// The declared type is a video in every row, yet "a.ts" is refused by its name.
test.each([
  ['a.ts', { hasShellPlayer: true }, 'not-video'],
  ['a.avi', { hasShellPlayer: true }, 'shell'],
  [
    'a.avi',
    { hasShellPlayer: false, probe: (mime: string) => mime === 'video/mp4' },
    'container-not-supported',
  ],
  ['a.avi', { hasShellPlayer: false, probe: onlyMp3 }, 'page'],
])('chooses a player for the video %s in %o: %s', (name, environment, expected) => {
  const choice = videoPlaybackRoad({ name, mime: 'video/x-any' }, environment)
  expect(choice.road === 'refuse' ? choice.why : choice.road).toBe(expected)
})
