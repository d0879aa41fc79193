import { sleep } from '@/base/sleep'
import { arcGain, MAX_ARC_CYCLE, type Melody, type MelodyBus, noteFreq } from './melody'
import { createMelodyBus, createSoundGraph, type SoundGraph } from './sound-graph'
import { playVoice } from './voices'

/** Repetitions of a preview, by which a melody has reached its full form. */
export const PREVIEW_CYCLES = MAX_ARC_CYCLE + 1
const SCHEDULE_AHEAD_S = 1.5
const SCHEDULE_TICK_MS = 250
const START_LEAD_S = 0.07
const LATE_TOLERANCE_S = 0.05
/** A melody's last notes and their reverb take this long after the last cycle. */
const TAIL_S = 4
const FADE_OUT_S = 0.1
const OFFLINE_SAMPLE_RATE = 48_000
/** A context that the browser lets play starts sooner than this. */
const START_LIMIT_MS = 500

export interface SoundHandle {
  /** Fades the sound out. Its `onDone` is not called. */
  stop(): void
}

let graph: (SoundGraph & { context: AudioContext }) | undefined
let activeSounds = 0
let suspending: ReturnType<typeof setTimeout> | undefined

/** The page's own graph, built on first use. Returns undefined if the browser has no sound. */
function soundGraph(): (SoundGraph & { context: AudioContext }) | undefined {
  if (graph || !globalThis.AudioContext) return graph
  let context: AudioContext | undefined
  try {
    context = new AudioContext()
    graph = { ...createSoundGraph(context), context }
  } catch (error) {
    console.warn('[Sound] The synthesizer could not be built:', error)
    context?.close().catch(() => {})
  }
  return graph
}

/**
 * Returns whether this page may play sound now. A browser keeps a page silent until the user has
 * touched it.
 */
export async function canPlay(): Promise<boolean> {
  const context = soundGraph()?.context
  if (!context) return false
  // In an untouched page, this promise never settles.
  const resuming = context.resume().catch(() => {})
  await Promise.race([resuming, sleep(START_LIMIT_MS)])
  const isRunning = context.state === 'running'
  if (activeSounds === 0) suspendSoon()
  return isRunning
}

/** Plays a melody. Returns undefined if the browser has no sound. */
export function play(
  melody: Melody,
  cycles: number | 'endless',
  onDone?: () => void,
): SoundHandle | undefined {
  const owner = soundGraph()
  if (!owner) return undefined
  const { context } = owner
  const bus = createMelodyBus(owner, melody.wet)
  const release = holdContext(context)
  const first = context.currentTime + START_LEAD_S
  const count = cycles === 'endless' ? Infinity : cycles
  let next = 0
  let ending: ReturnType<typeof setTimeout> | undefined
  const ticking = setInterval(schedule, SCHEDULE_TICK_MS)
  schedule()

  function schedule(): void {
    for (; next < count; next++) {
      const at = first + next * melody.period
      if (at > context.currentTime + SCHEDULE_AHEAD_S) return
      // A throttled page skips what it has missed.
      if (at > context.currentTime - LATE_TOLERANCE_S) renderCycle(melody, at, next, bus)
    }
    clearInterval(ticking)
    const end = first + count * melody.period + TAIL_S
    ending ??= setTimeout(finish, (end - context.currentTime) * 1000)
  }

  function finish(): void {
    bus.disconnect()
    release()
    onDone?.()
  }

  return {
    stop() {
      clearInterval(ticking)
      clearTimeout(ending)
      fadeOut(context, bus.out, () => {
        bus.disconnect()
        release()
      })
    },
  }
}

/** Plays a decoded sound, without reverb. */
export function playSound(
  sound: AudioBuffer,
  mode: 'once' | 'endless',
  onDone?: () => void,
): SoundHandle | undefined {
  const owner = soundGraph()
  if (!owner) return undefined
  const { context, master } = owner
  const release = holdContext(context)
  const source = new AudioBufferSourceNode(context, { buffer: sound, loop: mode === 'endless' })
  const volume = new GainNode(context)
  source.connect(volume).connect(master)
  source.onended = () => {
    volume.disconnect()
    release()
    onDone?.()
  }
  source.start()
  return {
    stop() {
      source.onended = null
      fadeOut(context, volume, () => {
        source.stop()
        volume.disconnect()
        release()
      })
    },
  }
}

export interface RenderedSound {
  channels: Float32Array[]
  sampleRate: number
}

/** Renders a melody for a player outside the page. Returns undefined if that fails. */
export async function renderOffline(
  melody: Melody,
  cycles: number,
): Promise<RenderedSound | undefined> {
  try {
    const length = Math.ceil(OFFLINE_SAMPLE_RATE * (cycles * melody.period + TAIL_S))
    const context = new OfflineAudioContext(2, length, OFFLINE_SAMPLE_RATE)
    const bus = createMelodyBus(createSoundGraph(context), melody.wet)
    for (let cycle = 0; cycle < cycles; cycle++)
      renderCycle(melody, cycle * melody.period, cycle, bus)
    const sound = await context.startRendering()
    return {
      channels: [sound.getChannelData(0), sound.getChannelData(1)],
      sampleRate: OFFLINE_SAMPLE_RATE,
    }
  } catch (error) {
    console.warn('[Sound] The melody was not rendered:', error)
    return undefined
  }
}

function renderCycle(melody: Melody, start: number, repetition: number, bus: MelodyBus): void {
  const cycle = Math.min(repetition, MAX_ARC_CYCLE)
  const gain = arcGain(cycle)
  for (const note of melody.notes) {
    if ((note.c ?? 0) > cycle) continue
    const voiced = {
      at: start + note.t,
      frequency: noteFreq(note),
      seconds: note.d,
      level: note.v * gain,
      pan: note.pan ?? 0,
      tone: { ...melody.tone, ...note.tone },
    }
    playVoice(note.k ?? melody.voice, voiced, bus)
  }
  melody.extra?.({ at: start, cycle, gain, bus })
}

/** Keeps the context running until the returned function is called. */
function holdContext(context: AudioContext): () => void {
  activeSounds++
  clearTimeout(suspending)
  context.resume().catch(() => {})
  let isHeld = true
  return () => {
    if (!isHeld) return
    isHeld = false
    activeSounds--
    if (activeSounds === 0) suspendSoon()
  }
}

/** An idle page must not keep the sound card busy. */
function suspendSoon(): void {
  clearTimeout(suspending)
  suspending = setTimeout(() => {
    if (activeSounds === 0) graph?.context.suspend().catch(() => {})
  }, SCHEDULE_TICK_MS)
}

/** Calls `onSilent` after the fade. Until then the context must run, or its rest would sound later. */
function fadeOut(context: AudioContext, { gain }: GainNode, onSilent: () => void): void {
  const now = context.currentTime
  gain.cancelScheduledValues(now)
  gain.setValueAtTime(gain.value, now)
  gain.linearRampToValueAtTime(0, now + FADE_OUT_S)
  setTimeout(onSilent, FADE_OUT_S * 1000 + SCHEDULE_TICK_MS)
}
