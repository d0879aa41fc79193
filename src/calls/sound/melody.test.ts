/*
 * Checks how note names become frequencies, and that the ringtone lists agree with the ids offered
 * for choice.
 */
import { expect, test } from 'vitest'
import { INCOMING_IDS, OUTGOING_IDS } from '../ringtones/catalog-choice'
import { incomingById, outgoingById } from './catalog'
import { INCOMING_RINGTONES } from './incoming-melodies'
import { noteFreq } from './melody'
import { OUTGOING_RINGTONES } from './outgoing-melodies'

test.each([
  ['A4', 440],
  ['C4', 261.63],
  ['F#5', 739.99],
  ['C-1', 8.18],
])('plays %s at %f Hz', (n, hz) => {
  expect(noteFreq({ n })).toBeCloseTo(hz, 2)
})

// H is no letter of the scale here, flats are not supported, and the octave is required.
test.each(['H4', 'Bb4', 'C'])('rejects the note name %s', (n) => {
  expect(() => noteFreq({ n })).toThrow(n)
})

test('has a readable score for every id of the catalog, and a default for any other', () => {
  expect(INCOMING_RINGTONES.map(({ id }) => id)).toEqual(INCOMING_IDS)
  expect(OUTGOING_RINGTONES.map(({ id }) => id)).toEqual(OUTGOING_IDS)
  // Has no `expect`: an unreadable name fails the test because `noteFreq` throws.
  for (const { notes } of [...INCOMING_RINGTONES, ...OUTGOING_RINGTONES]) notes.forEach(noteFreq)
  // `kalimba` is an incoming id, so the outgoing lookup must not find it.
  expect([incomingById('nope').id, outgoingById('kalimba').id]).toEqual(['kalimba', 'shagi'])
})
