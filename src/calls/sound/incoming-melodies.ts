/*
 * Holds the scores of the incoming ringtones as plain data, which makes no sound until a player
 * schedules it. Times count from the start of a cycle, and each note starts within its melody's
 * `period`, though some ring past it: the last D5 of `tresillo` ends at 2.32 s of 2.2. Notes are
 * not sorted by time. A melody builds up as its cycles go by, because notes with `c` join in a
 * later cycle, and some melodies also have an `extra` that schedules pads or sparkles straight on
 * the bus according to `cycle`. The order of the list matters too, since a test compares it with
 * the list of ids.
 */
import type { Melody, MelodyNote } from './melody'
import { padChord, sparkle } from './voices'

/** Repeats notes a moment later and a little higher, like the second string of a course. */
const doubled = (notes: readonly MelodyNote[]): MelodyNote[] =>
  notes.map((note) => ({ ...note, t: note.t + 0.012, tone: { detune: 8, damp: 0.56 } }))

/**
 * Kept apart from the other notes of `gusli` because only these are doubled: the score spreads
 * them once as they are and once through `doubled`. The A4 at 0.18 s thus sounds again at 0.192 s,
 * 8 cents higher. A `tone` set on a note here would be lost in its copy, where `doubled` puts its
 * own. Without `c`, both strings of the pair belong to the melody from its first cycle.
 */
const GUSLI_LOW_STRINGS: readonly MelodyNote[] = [
  { n: 'D4', t: 0, d: 2, v: 0.8, pan: -0.2 },
  { n: 'A4', t: 0.18, d: 1.8, v: 0.62, pan: 0.1 },
  { n: 'G4', t: 1.08, d: 1.4, v: 0.7, pan: -0.1 },
]

/** One of these rings for an incoming call. They must differ by ear, even through a pocket. */
export const INCOMING_RINGTONES: readonly Melody[] = [
  {
    id: 'kaplya',
    voice: 'bell',
    tone: { ratio: 1.41, index: 3.2 },
    wet: 0.36,
    period: 2.6,
    notes: [
      { n: 'E5', t: 0, d: 1.2, v: 0.7, pan: -0.2 },
      { n: 'G#5', t: 0.24, d: 1.2, v: 0.62 },
      { n: 'B5', t: 0.48, d: 1.9, v: 0.78, pan: 0.2 },
      { n: 'E4', t: 0.48, d: 2, v: 0.4, c: 1 },
      { n: 'E6', t: 1.2, d: 1.3, v: 0.4, pan: 0.3, c: 2 },
    ],
  },
  {
    id: 'kalimba',
    voice: 'tine',
    wet: 0.24,
    period: 2.4,
    notes: [
      { n: 'F5', t: 0, d: 1.3, v: 0.8, pan: -0.1 },
      { n: 'A5', t: 0.145, d: 1.1, v: 0.5, pan: 0.12 },
      { n: 'C6', t: 0.29, d: 1.3, v: 0.72, pan: -0.05 },
      { n: 'A5', t: 0.58, d: 1, v: 0.45, pan: 0.18 },
      { n: 'G5', t: 0.725, d: 1.1, v: 0.6, pan: -0.14 },
      { n: 'C6', t: 0.87, d: 1.5, v: 0.88, pan: 0.08 },
      { n: 'F3', t: 0, d: 2, v: 0.5, c: 1 },
      { n: 'D6', t: 1.015, d: 1.1, v: 0.42, pan: 0.3, c: 2 },
    ],
  },
  {
    id: 'rassvet',
    voice: 'bell',
    tone: { ratio: 2.01, index: 2.4 },
    wet: 0.42,
    period: 4.2,
    notes: [
      { n: 'G4', t: 0, d: 2, v: 0.5, pan: -0.2 },
      { n: 'B4', t: 0.5, d: 2, v: 0.52, pan: 0.1 },
      { n: 'E5', t: 1, d: 2, v: 0.6, pan: -0.05 },
      { n: 'F#5', t: 1.75, d: 2.2, v: 0.7, pan: 0.15 },
      { n: 'G5', t: 2.5, d: 1.7, v: 0.55 },
      { n: 'D6', t: 2.75, d: 1.6, v: 0.36, pan: 0.3, c: 1 },
      { n: 'B5', t: 3.25, d: 1.4, v: 0.3, pan: -0.3, c: 1 },
    ],
    // The chord gets brighter and deeper as the cycles count up. `to` rises from 1900 in cycle 0
    // through 2220 and 2540 to 2860 in cycle 3, and C2 joins below the chord from cycle 2 on. At
    // 3.6 s the chord is shorter than the period of 4.2 s, so keep the two in step when changing
    // either.
    extra: ({ at, cycle, gain, bus }) =>
      padChord(
        at,
        [...(cycle >= 2 ? ['C2'] : []), 'C3', 'G3', 'E4'],
        { seconds: 3.6, level: 0.1 * gain, from: 560, to: 1900 + 320 * cycle },
        bus,
      ),
  },
  {
    id: 'steklo',
    voice: 'plate',
    wet: 0.46,
    period: 3.2,
    notes: [
      { n: 'A5', t: 0, d: 2.6, v: 0.7, pan: -0.25 },
      { n: 'E5', t: 0.62, d: 2.5, v: 0.6, pan: 0.25 },
      { n: 'C#6', t: 1.24, d: 1.9, v: 0.4, pan: 0.05, c: 1 },
      { n: 'A4', t: 0.62, d: 2.4, v: 0.4, c: 2 },
    ],
  },
  {
    id: 'arkada',
    voice: 'chip',
    wet: 0.14,
    period: 1.9,
    notes: [
      { n: 'C5', t: 0, d: 0.08, v: 0.7, pan: -0.2 },
      { n: 'E5', t: 0.08, d: 0.08, v: 0.7, pan: -0.15 },
      { n: 'G5', t: 0.16, d: 0.08, v: 0.7, pan: -0.1 },
      { n: 'C6', t: 0.24, d: 0.08, v: 0.75, pan: -0.05 },
      { n: 'E6', t: 0.32, d: 0.08, v: 0.75 },
      { n: 'G6', t: 0.4, d: 0.16, v: 0.8, pan: 0.05 },
      { n: 'E6', t: 0.56, d: 0.08, v: 0.7, pan: 0.1 },
      { n: 'F6', t: 0.64, d: 0.08, v: 0.7, pan: 0.15 },
      { n: 'G6', t: 0.72, d: 0.34, v: 0.85, pan: 0.2 },
      { n: 'C3', t: 0, d: 0.5, v: 0.8, k: 'sub' },
      { n: 'G3', t: 0.72, d: 0.6, v: 0.8, k: 'sub' },
      { n: 'C6', t: 1.12, d: 0.3, v: 0.6, pan: -0.2, c: 1 },
    ],
    // The sparkle falls on the long G6 and the low G3, which both start at 0.72 s, so moving those
    // notes means moving this offset too. It is left out of cycles 0 and 1, and then comes in each
    // further one, because `cycle` stays at 3.
    extra({ at, cycle, gain, bus }) {
      if (cycle >= 2) sparkle(at + 0.72, 0.9 * gain, bus)
    },
  },
  {
    id: 'gusli',
    voice: 'pluck',
    tone: { damp: 0.5 },
    wet: 0.32,
    period: 2.5,
    notes: [
      ...GUSLI_LOW_STRINGS,
      ...doubled(GUSLI_LOW_STRINGS),
      { n: 'D5', t: 0.36, d: 1.6, v: 0.7, pan: 0.2 },
      { n: 'F5', t: 0.72, d: 1.6, v: 0.75, pan: 0.25 },
      { n: 'D3', t: 0, d: 2.3, v: 0.6, c: 1 },
      { n: 'A5', t: 1.44, d: 1, v: 0.55, pan: 0.3, c: 2 },
    ],
  },
  {
    id: 'puls',
    voice: 'blip',
    wet: 0.2,
    period: 1.2,
    notes: [
      { n: 'A1', t: 0, d: 0.26, v: 0.9, k: 'kick' },
      { n: 'A1', t: 0.6, d: 0.26, v: 0.8, k: 'kick' },
      { n: 'A5', t: 0.3, d: 0.1, v: 0.9, pan: -0.3 },
      { n: 'A5', t: 0.9, d: 0.1, v: 0.9, pan: 0.3 },
      { n: 'A6', t: 0.45, d: 0.1, v: 0.6, pan: 0.4, c: 1 },
      { n: 'A6', t: 1.05, d: 0.1, v: 0.6, pan: -0.4, c: 1 },
      { n: 'A4', t: 0, d: 0.9, v: 0.3, k: 'bell', c: 2 },
    ],
    // Adds a steady chord pulse under the notes. `at` is on the audio clock, so all pulses of the
    // cycle are scheduled in one go, ahead of their time.
    extra({ at, cycle, gain, bus }) {
      // Opens up with the cycles: 420, 840, 1260 and then 1680, where it stays because `cycle`
      // stops at 3.
      const cutoff = 420 + 420 * cycle
      // Equal `from` and `to` keep the cutoff still within a pulse, so the sound changes only from
      // one cycle to the next. The attack has to be short, as the whole pulse lasts just 0.12 s.
      const pulse = { seconds: 0.12, level: 0.075 * gain, attack: 0.015, from: cutoff, to: cutoff }
      // Eight steps of 0.15 s fill the period of 1.2 s exactly, so the pulse runs on evenly into
      // the next repetition. The last one starts at 1.05 s and ends at 1.17 s. A change of
      // `period` needs another count or step here.
      for (let k = 0; k < 8; k++) padChord(at + 0.15 * k, ['A2', 'C3', 'E3'], pulse, bus)
    },
  },
  {
    id: 'hor',
    voice: 'vox',
    wet: 0.46,
    period: 3.4,
    notes: [
      { n: 'F3', t: 0, d: 3, v: 0.62, pan: -0.2, tone: { from: 'o', to: 'a', attack: 0.3 } },
      { n: 'C4', t: 0.12, d: 2.9, v: 0.55, pan: 0.2, tone: { from: 'o', to: 'a', attack: 0.35 } },
      { n: 'A4', t: 0.3, d: 1.3, v: 0.62, tone: { from: 'a', to: 'e', attack: 0.2 } },
      { n: 'G4', t: 1.6, d: 1.6, v: 0.66, tone: { from: 'e', to: 'o', attack: 0.2 } },
      { n: 'F4', t: 0.5, d: 2.6, v: 0.4, pan: 0.35, c: 1, tone: { from: 'o', to: 'e' } },
      { n: 'C5', t: 1.6, d: 1.6, v: 0.4, pan: -0.35, c: 2, tone: { from: 'a', to: 'o' } },
    ],
  },
  {
    id: 'vopros',
    voice: 'tine',
    wet: 0.3,
    period: 3.8,
    notes: [
      { n: 'C5', t: 0, d: 0.9, v: 0.7, pan: -0.3 },
      { n: 'E5', t: 0.2, d: 0.9, v: 0.6, pan: -0.3 },
      { n: 'G5', t: 0.4, d: 0.9, v: 0.66, pan: -0.3 },
      { n: 'B5', t: 0.8, d: 1.4, v: 0.8, pan: -0.3 },
      { n: 'A5', t: 1.9, d: 0.9, v: 0.6, pan: 0.3, c: 1 },
      { n: 'G5', t: 2.1, d: 0.9, v: 0.56, pan: 0.3, c: 1 },
      { n: 'E5', t: 2.3, d: 0.9, v: 0.56, pan: 0.3, c: 1 },
      { n: 'D5', t: 2.5, d: 0.9, v: 0.56, pan: 0.3, c: 1 },
      { n: 'C5', t: 2.9, d: 1.5, v: 0.75, pan: 0.3, c: 1 },
      { n: 'C4', t: 0, d: 1.8, v: 0.45, c: 2 },
      { n: 'G3', t: 1.9, d: 1.8, v: 0.45, c: 2 },
    ],
  },
  {
    id: 'tresillo',
    voice: 'bell',
    tone: { ratio: 3.5, index: 4.5 },
    wet: 0.26,
    period: 2.2,
    notes: [
      { n: 'D5', t: 0, d: 0.5, v: 0.85 },
      { n: 'D5', t: 0.41, d: 0.5, v: 0.7 },
      { n: 'D5', t: 0.82, d: 0.4, v: 0.7 },
      { n: 'D5', t: 1.1, d: 0.5, v: 0.85 },
      { n: 'D5', t: 1.51, d: 0.5, v: 0.7 },
      { n: 'D5', t: 1.92, d: 0.4, v: 0.7 },
      { n: 'D5', t: 0.27, d: 0.2, v: 0.25, pan: -0.3 },
      { n: 'D5', t: 1.37, d: 0.2, v: 0.25, pan: 0.3 },
      { n: 'D5', t: 0.55, d: 0.2, v: 0.25, pan: 0.4, c: 1 },
      { n: 'D5', t: 1.65, d: 0.2, v: 0.25, pan: -0.4, c: 1 },
      { n: 'D5', t: 0.69, d: 0.2, v: 0.25, pan: -0.5, c: 2 },
      { n: 'D5', t: 1.79, d: 0.2, v: 0.25, pan: 0.5, c: 2 },
    ],
  },
]
