/*
 * Turns single notes into short-lived audio nodes. A note is dispatched by its voice's name to a
 * function that builds sources, shapes their volume, and usually sends them through a panner to
 * the dry and wet inputs of the melody's bus. Everything is scheduled on the audio clock at once,
 * and the sources stop by themselves, so callers get nothing back to clean up. Volume curves start
 * and end slightly above zero, because an exponential ramp cannot reach zero.
 */
import { type MelodyBus, noteFreq, type VoiceName, type VoiceTone, type Vowel } from './melody'
import { pluckBuffer } from './sound-graph'

/** A note as a voice plays it. All times are in seconds. */
export interface VoicedNote {
  /** The start on the audio clock. */
  at: number
  frequency: number
  seconds: number
  level: number
  pan: number
  tone: VoiceTone
}

type Voice = (note: VoicedNote, bus: MelodyBus) => void

/** Frequency, level and decay of each partial, relative to the note. */
type Partials = readonly (readonly [ratio: number, peak: number, decay: number])[]

/**
 * Higher partials are quieter and shorter. For a note of 440 Hz and 1 s, the second row adds 880
 * Hz at 30 % of the level, with a decay of 0.55 s.
 */
const TINE_PARTIALS: Partials = [
  [1, 1, 1],
  [2, 0.3, 0.55],
  [3.01, 0.13, 0.34],
  [4.16, 0.055, 0.2],
]
/**
 * The ratios are not whole numbers, so the partials don't fuse into a harmonic tone, and the sound
 * is metallic.
 */
const PLATE_PARTIALS: Partials = [
  [1, 1, 1],
  [2.76, 0.52, 0.78],
  [5.4, 0.28, 0.48],
  [8.93, 0.15, 0.3],
  [13.34, 0.07, 0.17],
]
/**
 * The centre frequencies in Hz. Their order must match `FORMANT_FILTERS`, because `vox` pairs the
 * two by index.
 */
const VOWEL_FORMANTS: Readonly<Record<Vowel, readonly number[]>> = {
  a: [700, 1220, 2600],
  o: [300, 870, 2240],
  e: [530, 1840, 2480],
}
/** The sharpness and the level of each formant. */
const FORMANT_FILTERS = [
  { Q: 9, gain: 1 },
  { Q: 11, gain: 0.45 },
  { Q: 13, gain: 0.22 },
]

export const playVoice = (voice: VoiceName, note: VoicedNote, bus: MelodyBus): void =>
  VOICES[voice](note, bus)

/**
 * Frequency modulation: a second oscillator swings the carrier's frequency. With the defaults, a
 * note of 440 Hz is modulated at 1540 Hz, by up to 7700 Hz either way.
 */
const bell: Voice = ({ at, frequency, seconds, level, pan, tone }, bus) => {
  const { ratio = 3.5, index = 5 } = tone
  const depth = frequency * ratio * index
  const modulation = new GainNode(bus.context, { gain: depth })
  modulation.gain.setValueAtTime(depth, at)
  // The modulation fades faster than the volume, so the bell starts bright and ends as nearly a
  // pure sine. The floor of 1 keeps the ramp's target above zero.
  modulation.gain.exponentialRampToValueAtTime(Math.max(depth * 0.004, 1), at + 0.55 * seconds)
  const carrier = oscillator(bus, { frequency }, at, at + seconds + 0.1)
  oscillator(bus, { frequency: frequency * ratio }, at, at + seconds + 0.1)
    .connect(modulation)
    .connect(carrier.frequency)
  carrier.connect(strikeEnvelope(bus, at, 0.46 * level, 0.004, seconds)).connect(panner(bus, pan))
}

const struck =
  (partials: Partials): Voice =>
  ({ at, frequency, seconds, level, pan }, bus) => {
    const output = panner(bus, pan)
    for (const [ratio, peak, relativeDecay] of partials) {
      const decay = seconds * relativeDecay
      oscillator(bus, { frequency: frequency * ratio }, at, at + decay + 0.06)
        .connect(strikeEnvelope(bus, at, 0.4 * level * peak, 0.003, decay))
        .connect(output)
    }
    // A burst of filtered noise, gone after 28 ms, imitates the hit itself.
    const strike = new GainNode(bus.context)
    strike.gain.setValueAtTime(0.2 * level, at)
    strike.gain.exponentialRampToValueAtTime(0.0001, at + 0.028)
    noise(bus, at, at + 0.05)
      .connect(filter(bus, 'bandpass', 3.2 * frequency, 1.2))
      .connect(strike)
      .connect(output)
  }

const pluck: Voice = ({ at, frequency, seconds, level, pan, tone }, bus) => {
  const { damp = 0.5, detune = 0 } = tone
  // `detune` is in cents: 1200 double the frequency, and 100 raise it by a semitone.
  const pitch = frequency * 2 ** (detune / 1200)
  const buffer = pluckBuffer(bus.context.sampleRate, pitch, seconds, damp)
  const string = new AudioBufferSourceNode(bus.context, { buffer })
  const volume = new GainNode(bus.context)
  volume.gain.setValueAtTime(0.5 * level, at)
  volume.gain.exponentialRampToValueAtTime(0.0001, at + seconds)
  string
    .connect(filter(bus, 'lowpass', 4400))
    .connect(volume)
    .connect(panner(bus, pan))
  string.start(at)
  string.stop(at + seconds + 0.05)
}

/** The harmonics of a pulse wave whose pulse takes a quarter of the cycle. */
const PULSE_HARMONICS = Float32Array.from({ length: 23 }, (_, k) =>
  k ? (2 / (k * Math.PI)) * Math.sin((k * Math.PI) / 4) : 0,
)

const chip: Voice = ({ at, frequency, seconds, level, pan }, bus) => {
  // The harmonics are sine terms, so they go into `imag`, and the cosine terms in `real` stay
  // zero.
  const periodicWave = new PeriodicWave(bus.context, {
    real: new Float32Array(PULSE_HARMONICS.length),
    imag: PULSE_HARMONICS,
  })
  const volume = new GainNode(bus.context)
  volume.gain.setValueAtTime(0.0001, at)
  volume.gain.exponentialRampToValueAtTime(0.2 * level, at + 0.006)
  // The lower limits keep the events in order for very short notes: the rise ends at 6 ms, the
  // hold at 12 ms or later, and the fall after that.
  volume.gain.setValueAtTime(0.2 * level, at + Math.max(0.012, seconds - 0.035))
  volume.gain.exponentialRampToValueAtTime(0.0001, at + Math.max(seconds, 0.013))
  oscillator(bus, { frequency, periodicWave }, at, at + seconds + 0.02)
    .connect(volume)
    .connect(panner(bus, pan))
}

/**
 * Stays in the centre: a note's `pan` is ignored.
 */
const sub: Voice = ({ at, frequency, seconds, level }, bus) => {
  oscillator(bus, { type: 'triangle', frequency }, at, at + seconds + 0.05)
    .connect(strikeEnvelope(bus, at, 0.4 * level, 0.005, seconds))
    .connect(panner(bus, 0))
}

/**
 * A sung vowel: a sawtooth goes through three parallel band-pass filters, whose centres glide from
 * one vowel to another during the first 70 % of the note.
 */
const vox: Voice = ({ at, frequency, seconds, level, pan, tone }, bus) => {
  const { from = 'a', to = 'o', attack = 0.35 } = tone
  const end = at + seconds
  const volume = new GainNode(bus.context)
  volume.gain.setValueAtTime(0.0001, at)
  volume.gain.linearRampToValueAtTime(0.46 * level, at + attack)
  volume.gain.setValueAtTime(0.46 * level, at + Math.max(attack, 0.62 * seconds))
  volume.gain.exponentialRampToValueAtTime(0.0002, end)
  volume.connect(panner(bus, pan))

  const source = oscillator(bus, { type: 'sawtooth', frequency }, at, end + 0.05)
  // Vibrato: the pitch sways by 11 cents either way, 5.2 times a second.
  oscillator(bus, { frequency: 5.2 }, at, end)
    .connect(new GainNode(bus.context, { gain: 11 }))
    .connect(source.detune)
  FORMANT_FILTERS.forEach(({ Q, gain }, i) => {
    const formant = filter(bus, 'bandpass', VOWEL_FORMANTS[from][i]!, Q)
    formant.frequency.setValueAtTime(VOWEL_FORMANTS[from][i]!, at)
    formant.frequency.linearRampToValueAtTime(VOWEL_FORMANTS[to][i]!, at + 0.7 * seconds)
    source.connect(formant).connect(new GainNode(bus.context, { gain })).connect(volume)
  })
}

/**
 * Ignores the note's frequency, length and pan. The drop from 118 to 44 Hz makes the thump, so
 * changing `n` or `d` in a kick melody is not heard.
 */
const kick: Voice = ({ at, level }, bus) => {
  const drum = oscillator(bus, {}, at, at + 0.34)
  drum.frequency.setValueAtTime(118, at)
  drum.frequency.exponentialRampToValueAtTime(44, at + 0.13)
  drum.connect(strikeEnvelope(bus, at, 0.7 * level, 0.005, 0.26)).connect(panner(bus, 0))
}

/**
 * The length is fixed too: about 52 ms, whatever the note's `seconds` say.
 */
const blip: Voice = ({ at, frequency, level, pan }, bus) => {
  oscillator(bus, { frequency }, at, at + 0.1)
    .connect(strikeEnvelope(bus, at, 0.22 * level, 0.002, 0.05))
    .connect(panner(bus, pan))
}

/**
 * Holds a steady level instead of decaying. A note of 1.1 s rises for 0.07 s, holds until 1.01 s,
 * and then falls.
 */
const tone: Voice = ({ at, frequency, seconds, level, pan }, bus) => {
  const volume = new GainNode(bus.context)
  volume.gain.setValueAtTime(0.0001, at)
  volume.gain.linearRampToValueAtTime(0.12 * level, at + 0.07)
  volume.gain.setValueAtTime(0.12 * level, at + Math.max(0.1, seconds - 0.09))
  volume.gain.exponentialRampToValueAtTime(0.0002, at + Math.max(seconds, 0.11))
  oscillator(bus, { frequency }, at, at + seconds + 0.05)
    .connect(volume)
    .connect(panner(bus, pan))
}

/**
 * The type demands an entry for each voice name. `playVoice` can stand above this table, because
 * it reads it only when a note is played.
 */
const VOICES: Readonly<Record<VoiceName, Voice>> = {
  bell,
  tine: struck(TINE_PARTIALS),
  plate: struck(PLATE_PARTIALS),
  pluck,
  chip,
  sub,
  vox,
  kick,
  blip,
  tone,
}

export interface PadOptions {
  seconds: number
  level: number
  attack?: number
  /** The filter's cutoff in Hz at the start, and after 70 % of the time. */
  from?: number
  to?: number
}

/** Adds a soft chord behind a melody. */
export function padChord(
  at: number,
  notes: readonly string[],
  { seconds, level, attack = 0.6, from = 600, to = 2200 }: PadOptions,
  bus: MelodyBus,
): void {
  const tint = filter(bus, 'lowpass', from, 0.7)
  tint.frequency.setValueAtTime(from, at)
  tint.frequency.linearRampToValueAtTime(to, at + 0.7 * seconds)
  const volume = new GainNode(bus.context)
  volume.gain.setValueAtTime(0.0001, at)
  volume.gain.linearRampToValueAtTime(level, at + attack)
  // Holds the level until 62 % of the time, or until the attack is over if that is later.
  volume.gain.setValueAtTime(level, at + Math.max(attack, 0.62 * seconds))
  volume.gain.exponentialRampToValueAtTime(0.0002, at + seconds)
  tint.connect(volume)
  volume.connect(bus.dry)
  volume.connect(bus.wet)
  // Each note gets two oscillators, so this gain keeps their sum within 1: three notes make six
  // oscillators at one sixth each.
  const each = new GainNode(bus.context, { gain: 0.5 / notes.length })
  each.connect(tint)
  for (const n of notes)
    for (const detune of [-6, 6]) {
      // The two oscillators of a note are 12 cents apart, and their slow beating makes the chord
      // sound fuller.
      const options: OscillatorOptions = { type: 'triangle', frequency: noteFreq({ n }), detune }
      oscillator(bus, options, at, at + seconds + 0.1).connect(each)
    }
}

/** Adds a short, bright hiss. */
export function sparkle(at: number, gain: number, bus: MelodyBus): void {
  noise(bus, at, at + 0.45)
    .connect(filter(bus, 'highpass', 4200))
    .connect(strikeEnvelope(bus, at, 0.1 * gain, 0.004, 0.35))
    .connect(panner(bus, 0))
}

function oscillator(
  { context }: MelodyBus,
  options: OscillatorOptions,
  at: number,
  until: number,
): OscillatorNode {
  const node = new OscillatorNode(context, options)
  node.start(at)
  node.stop(until)
  return node
}

/**
 * Plays the shared noise buffer from its start. Looping keeps it from falling silent if the span
 * exceeds the buffer's half second.
 */
function noise({ context, noise: buffer }: MelodyBus, at: number, until: number): AudioNode {
  const node = new AudioBufferSourceNode(context, { buffer, loop: true })
  node.start(at)
  node.stop(until)
  return node
}

const filter = ({ context }: MelodyBus, type: BiquadFilterType, frequency: number, Q = 1) =>
  new BiquadFilterNode(context, { type, frequency, Q })

/**
 * Feeds both paths at full level. How much reverb is heard depends on the gain behind `bus.wet`.
 */
function panner(bus: MelodyBus, pan: number): AudioNode {
  const node = new StereoPannerNode(bus.context, { pan })
  node.connect(bus.dry)
  node.connect(bus.wet)
  return node
}

/** A sharp rise to `peak`, and a long fall. */
function strikeEnvelope(
  { context }: MelodyBus,
  at: number,
  peak: number,
  attack: number,
  decay: number,
): GainNode {
  const node = new GainNode(context)
  node.gain.setValueAtTime(0.0001, at)
  // The lower limit keeps the ramp valid for a silent note, whose peak would be zero.
  node.gain.exponentialRampToValueAtTime(Math.max(peak, 0.0002), at + attack)
  node.gain.exponentialRampToValueAtTime(0.00006, at + attack + decay)
  return node
}
