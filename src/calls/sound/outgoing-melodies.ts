/*
 * Plain note data for the tones on the caller's side: ringback melodies that are repeated, and
 * signals that are played for a single cycle. A note starts `t` seconds into its cycle, and the
 * next cycle starts after `period` seconds, whether or not the long notes have faded.
 */
import type { Melody } from './melody'

/** What the caller hears while the other side rings. */
export const OUTGOING_RINGTONES: readonly Melody[] = [
  {
    id: 'dyhanie',
    voice: 'tone',
    wet: 0.3,
    period: 3.7,
    notes: [
      { n: 'A4', hz: 440, t: 0, d: 1.1, v: 0.9 },
      { n: 'B4', hz: 480, t: 0, d: 1.1, v: 0.9 },
    ],
  },
  {
    id: 'shagi',
    voice: 'tine',
    wet: 0.36,
    period: 2.6,
    notes: [
      { n: 'A4', t: 0, d: 1.1, v: 0.45, pan: -0.15 },
      { n: 'A4', t: 0.3, d: 0.9, v: 0.28, pan: 0.15 },
    ],
  },
]

/** Nobody answered. */
export const CALL_END_RINGTONE: Melody = {
  id: 'poklon',
  voice: 'tine',
  wet: 0.4,
  period: 3,
  notes: [
    { n: 'C5', t: 0, d: 1.4, v: 0.5, pan: -0.15 },
    { n: 'A4', t: 0.18, d: 1.6, v: 0.45, pan: 0.1 },
    { n: 'F4', t: 0.42, d: 2.6, v: 0.6 },
    { n: 'F3', t: 0.42, d: 3, v: 0.3 },
  ],
}

/**
 * The player asks for one cycle, so `period` repeats nothing here. It only delays the clean-up,
 * which comes 1.6 s plus the synthesizer's 4 s tail after the start.
 */
export const CALL_DECLINED_RINGTONE: Melody = {
  id: 'nesejchas',
  voice: 'tine',
  wet: 0.28,
  period: 1.6,
  notes: [
    { n: 'A4', t: 0, d: 0.9, v: 0.45, pan: -0.1 },
    { n: 'F4', t: 0.16, d: 1.3, v: 0.5, pan: 0.1 },
  ],
}

/** A call that was cut off is redialled. */
export const RECONNECT_KNOCK_RINGTONE: Melody = {
  id: 'stuk',
  voice: 'kick',
  wet: 0,
  period: 0.9,
  notes: [
    { n: 'A1', t: 0, d: 0.1, v: 0.18 },
    { n: 'A1', t: 0.16, d: 0.1, v: 0.14 },
  ],
}

/**
 * The second note starts at 0.12 s, before the first ends at 0.22 s, so the two overlap.
 */
export const PEER_RETURNED_RINGTONE: Melody = {
  id: 'tada',
  voice: 'tine',
  wet: 0.22,
  period: 1,
  notes: [
    { n: 'D5', t: 0, d: 0.22, v: 0.32, pan: -0.08 },
    { n: 'G5', t: 0.12, d: 0.6, v: 0.4, pan: 0.08 },
  ],
}
