/*
 * Builds the audio nodes and buffers that sounds play through. A context gets one graph with a
 * master gain, a compressor and two buffers of random samples, and each melody then hangs its own
 * dry and reverb paths on that master. Whoever creates a bus must disconnect it when its melody is
 * over. The plucked string stands apart: its samples are computed directly, without nodes.
 */
import type { MelodyBus } from './melody'

const MASTER_GAIN = 0.5
const REVERB_SECONDS = 2.4

/** What all sounds of an audio context share. */
export interface SoundGraph {
  context: BaseAudioContext
  master: GainNode
  reverb: AudioBuffer
  noise: AudioBuffer
}

export function createSoundGraph(context: BaseAudioContext): SoundGraph {
  const master = new GainNode(context, { gain: MASTER_GAIN })
  const compressor = new DynamicsCompressorNode(context, {
    threshold: -14,
    knee: 26,
    ratio: 4,
    attack: 0.004,
    release: 0.2,
  })
  // The compressor sits behind the master gain, so it acts on the sum of all sounds and tames the
  // peaks where they overlap.
  master.connect(compressor).connect(context.destination)
  return { context, master, reverb: reverbImpulse(context), noise: createNoise(context) }
}

/** A melody's own bus, which can be faded out and removed without touching other sounds. */
export interface OwnedBus extends MelodyBus {
  out: GainNode
  /** Frees the nodes. The reverb would otherwise go on computing for ever. */
  disconnect(): void
}

export function createMelodyBus({ context, master, reverb, noise }: SoundGraph, wet: number) {
  const out = new GainNode(context)
  const dry = new GainNode(context)
  const send = new GainNode(context, { gain: wet })
  const convolver = new ConvolverNode(context, { buffer: reverb })
  dry.connect(out)
  send.connect(convolver).connect(out)
  out.connect(master)
  const bus: OwnedBus = {
    context,
    noise,
    dry,
    wet: send,
    out,
    disconnect: () => [dry, send, convolver, out].forEach((node) => node.disconnect()),
  }
  return bus
}

const randomSample = (): number => Math.random() * 2 - 1

function createNoise(context: BaseAudioContext): AudioBuffer {
  const { sampleRate } = context
  // Half a second, which is 24,000 samples at 48 kHz. Players of this buffer loop it if they need
  // more.
  const noise = new AudioBuffer({ length: Math.floor(sampleRate / 2), sampleRate })
  const samples = noise.getChannelData(0)
  for (let i = 0; i < samples.length; i++) samples[i] = randomSample()
  return noise
}

/** Smoothed noise that dies away. */
function reverbImpulse({ sampleRate }: BaseAudioContext): AudioBuffer {
  const length = Math.floor(sampleRate * REVERB_SECONDS)
  const impulse = new AudioBuffer({ length, sampleRate, numberOfChannels: 2 })
  // Each channel gets its own random samples, which makes the reverb sound wide.
  for (const channel of [0, 1]) {
    const samples = impulse.getChannelData(channel)
    let level = 0
    for (let i = 0; i < length; i++) {
      // Moving only 40 % of the way to each new random value takes off the harsh highs.
      level += (randomSample() - level) * 0.4
      // The fade runs from 1 towards 0, and is down to about 0.12 halfway through.
      samples[i] = level * (1 - i / length) ** 3.1
    }
  }
  return impulse
}

/** Fills a string's delay line, and lets it ring: a Karplus-Strong string. */
export function pluckBuffer(
  sampleRate: number,
  frequency: number,
  seconds: number,
  damp: number,
): AudioBuffer {
  // The line holds about one period of the note: 109 samples for 440 Hz at 48 kHz. With at least
  // two samples, `next` always differs from `k`.
  const line = new Float32Array(Math.max(2, Math.round(sampleRate / frequency)))
  let smooth = 0
  for (let i = 0; i < line.length; i++) line[i] = smooth += (randomSample() - smooth) * 0.55

  const length = Math.max(1, Math.floor(sampleRate * seconds))
  const buffer = new AudioBuffer({ length, sampleRate })
  const samples = buffer.getChannelData(0)
  for (let i = 0, k = 0; i < length; i++) {
    const next = (k + 1) % line.length
    samples[i] = line[k]!
    // Each pass blends a sample with its neighbour, so high harmonics die first. The factor alone
    // leaves about 71 % after 100 passes.
    line[k] = (line[k]! * (1 - damp) + line[next]! * damp) * 0.9966
    k = next
  }
  return buffer
}
