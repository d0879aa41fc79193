export type VoiceName =
  | 'bell'
  | 'tine'
  | 'plate'
  | 'pluck'
  | 'chip'
  | 'sub'
  | 'vox'
  | 'kick'
  | 'blip'
  | 'tone'

export type Vowel = 'a' | 'o' | 'e'

/** Parameters of single voices. */
export interface VoiceTone {
  /** Bell: the frequency of the modulator relative to the note, and the depth of its effect. */
  ratio?: number
  index?: number
  /** Pluck: how fast the string loses its brightness, from 0 to 1, and its detuning in cents. */
  damp?: number
  detune?: number
  /** Vox: the vowels at the start and the end, and the rise in seconds. */
  from?: Vowel
  to?: Vowel
  attack?: number
}

export interface MelodyNote {
  /** The name, such as "C#6". */
  n: string
  /** An exact frequency, instead of the name's. */
  hz?: number
  /** The start within the cycle, in seconds. */
  t: number
  /** The length in seconds. */
  d: number
  /** The level, from 0 to 1. */
  v: number
  /** From -1 (left) to 1 (right). */
  pan?: number
  /** The first cycle in which the note sounds. */
  c?: number
  /** The voice of this note, if it is not the melody's. */
  k?: VoiceName
  tone?: VoiceTone
}

/** Where the sound of one melody goes. */
export interface MelodyBus {
  context: BaseAudioContext
  noise: AudioBuffer
  /** Straight to the output. */
  dry: AudioNode
  /** Through the reverb. */
  wet: AudioNode
}

/** One repetition of a melody. */
export interface MelodyCycle {
  /** The start on the audio clock, in seconds. */
  at: number
  /** Counts up to 3, and stays there. */
  cycle: number
  gain: number
  bus: MelodyBus
}

/** The score of a ringtone or a short tone. */
export interface Melody {
  id: string
  voice: VoiceName
  tone?: VoiceTone
  /** The level of the reverb. */
  wet: number
  /** The seconds from one repetition to the next. */
  period: number
  notes: readonly MelodyNote[]
  /** Adds layers that are no notes. */
  extra?: (cycle: MelodyCycle) => void
}

/** A melody grows over its first four cycles, and then repeats unchanged. */
export const MAX_ARC_CYCLE = 3

export const arcGain = (cycle: number): number => Math.min(1, 0.66 + 0.12 * cycle)

const SEMITONES: Readonly<Record<string, number>> = { C: 0, D: 2, E: 4, F: 5, G: 7, A: 9, B: 11 }

/** Returns the frequency in Hz. Throws if the name cannot be read. */
export function noteFreq({ n, hz }: Pick<MelodyNote, 'n' | 'hz'>): number {
  if (hz !== undefined) return hz
  const [, letter = '', sharp, octave] = /^([A-G])(#?)(-?\d)$/.exec(n) ?? []
  const semitone = SEMITONES[letter]
  if (semitone === undefined) throw new Error(`Нота не разбирается: ${n}`)
  const number = semitone + (sharp ? 1 : 0) + (Number(octave) + 1) * 12
  return 440 * 2 ** ((number - 69) / 12)
}
