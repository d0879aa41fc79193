/*
 * Runs both exports of subtitles.ts on small inputs: whole files converted to WebVTT, and
 * languages read from file names.
 */
import { expect, it } from 'vitest'
import { subtitlesToWebVtt, trackLanguageFromFileName } from './subtitles'

/**
 * Neither kind of markup is ever closed, so a pattern that gave up and retried at each opening
 * would take quadratic time. The text has to come back unchanged.
 */
const unclosed = '{'.repeat(100_000) + '<font'.repeat(20_000)

it.each([
  [
    'SubRip',
    '\n1\r\n0:0:1,5 --> 00:00:02,000  X1:10 X2:20\r{\\an8}<FONT color="red">Hi</font>',
    'WEBVTT\n\n1\n00:00:01.500 --> 00:00:02.000\nHi',
  ],
  [
    'WebVTT',
    ' WEBVTT\n\n00:00:01,000 --> 00:00:02.000\nHi',
    'WEBVTT\n\n00:00:01.000 --> 00:00:02.000\nHi',
  ],
  ['unclosed markup', unclosed, `WEBVTT\n\n${unclosed}`],
])('converts %s subtitles to WebVTT', (_, file, converted) => {
  expect(subtitlesToWebVtt(new TextEncoder().encode(file))).toBe(converted)
})

it('reads a track language from the end of a file name', () => {
  const names = ['Film.PT-br.srt', 'song-rus.mp3', 'clip.EN.vtt', 'movie.srt']
  expect(names.map(trackLanguageFromFileName)).toEqual(['pt-BR', 'rus', 'en', undefined])
})
