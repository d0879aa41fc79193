/*
 * Checks how a track gets its language, how attached parts are matched to the player's tracks, and
 * how picks are remembered for a file. The last two tests share the one memory that the
 * track-memory module holds, so what the first of them stores is still there in the second. Their
 * numbers are chosen with that in mind.
 */
import { expect, it } from 'vitest'
import {
  emptyAttachedTracks,
  mapAttachedTracks,
  newlyMappedTracks,
  tracksForMenu,
  withAttachedTrack,
} from './attached-tracks'
import { languageFromText, matchTrackByLanguage } from './languages'
import {
  recalledTrackChoice,
  rememberedTrackChoice,
  rememberTrackChoice,
  TRACK_MEMORY_LIMIT,
} from './track-memory'
import { initialTrackChoice } from './track-options'

// Inside a longer name only the upper-case "DE" counts as a code; a lower-case "de" counts when it
// is the whole name.
it.each([
  ['English [SDH]', 'en'],
  ['Русские субтитры', 'ru'],
  ['Film DE', 'de'],
  ['Film de', undefined],
  ['de', 'de'],
  ['eng', 'en'],
  ['', undefined],
])('finds the language in the track name "%s"', (name, code) => {
  expect(languageFromText(name)).toBe(code)
})

// An exact tag beats a shorter one that stands before it, "rus" answers to "ru", and "und" does
// not match even itself.
it.each([
  ['pt-BR', ['pt', 'pt-br'], 'pt-br'],
  ['pt', ['pt-PT', 'pt-BR'], 'pt-PT'],
  ['ru', ['en', 'rus'], 'rus'],
  ['und', ['und'], undefined],
  ['en', [], undefined],
])('for %s, picks from the tags %s', (wanted, tags, expected) => {
  const tracks = tags.map((lang) => ({ lang }))
  expect(matchTrackByLanguage(tracks, wanted)?.lang).toBe(expected)
})

const track = (id: number, selected = false, name?: string) => ({
  id,
  selected,
  ...(name && { name }),
})

it('lists an attached part once, and marks it when the player plays it', () => {
  const parts = [{ id: 'first' }, { id: 'second' }]
  // Track 1 is mapped before any part is attached, so it counts as the video's own.
  const started = mapAttachedTracks(emptyAttachedTracks(), {
    audio: [track(1, true)],
    subtitle: [],
  })
  const attached = parts.reduce((state, { id }) => withAttachedTrack(state, 'audio', id), started)
  // Ids 7 and 9 are new and listed out of order. The parts take them by rising id in the order of
  // attachment: "first" gets 7 and "second" gets 9.
  const listed = { audio: [track(1), track(9, true), track(7)], subtitle: [] }
  const mapped = mapAttachedTracks(attached, listed)
  expect(newlyMappedTracks(attached, mapped)).toEqual([
    { kind: 'audio', partId: 'first', shellId: 7 },
    { kind: 'audio', partId: 'second', shellId: 9 },
  ])
  // Tracks 7 and 9 must not appear again as shell tracks, so three entries are left.
  expect(tracksForMenu(mapped, 'audio', parts, listed)).toMatchObject([
    { source: 'shell', id: '1', selected: false },
    { source: 'part', id: 'first', selected: false },
    { source: 'part', id: 'second', selected: true },
  ])
})

it('chooses what was picked for the file, unless the file has changed since', () => {
  const tracks = [track(1, true, 'Original'), track(2, false, 'English')]
  rememberTrackChoice('film', 'audio', { source: 'shell', id: '2', name: 'English' })
  expect(rememberedTrackChoice('film', 'audio', tracks)).toEqual({ kind: 'pick', id: 2 })
  expect(rememberedTrackChoice('film', 'audio', [track(2, false, 'Other')])).toBeUndefined()
  // Track 2 has no language of its own here, so "en" can be found only through its name.
  expect(initialTrackChoice([], tracks, 'en')).toEqual({ kind: 'pick', id: 2 })
  expect(initialTrackChoice([{ id: 'dub', lang: 'ru' }], tracks, 'ru')).toEqual({
    kind: 'attach',
    partId: 'dub',
  })
  rememberTrackChoice('film', 'subtitle', 'off')
  // Track 1 is selected, so there is something to turn off; otherwise the answer would be 'keep'.
  expect(rememberedTrackChoice('film', 'subtitle', tracks)).toEqual({ kind: 'off' })
})

it('forgets the file whose choice is the oldest', () => {
  // A second ahead, so these files are younger than "film", which the test before stamped with the
  // current time.
  const from = Date.now() + 1000
  // The time 1 makes this the oldest entry. The name is one that a plain object would treat
  // specially as a key.
  rememberTrackChoice('__proto__', 'audio', 'off', 1)
  for (let at = 0; at < TRACK_MEMORY_LIMIT; at++)
    rememberTrackChoice(`film ${at}`, 'audio', 'off', from + at)
  expect(recalledTrackChoice('__proto__', 'audio')).toBeUndefined()
  expect(recalledTrackChoice('film 0', 'audio')).toBe('off')
})
