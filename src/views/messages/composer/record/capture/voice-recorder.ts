/*
 * Records the microphone into one blob while sampling its level, then reduces the levels to a
 * waveform of fixed width. `start` opens the microphone and hands the take to `#follow`, which
 * sets up the result promise and the two timers. A call of `stop`, a lost track and the length
 * limit each stop the same take, and `#finish` then builds the result and releases the microphone.
 * Calling `stop` before a take exists throws.
 */
import { onTrackLost, stopTracks } from './devices'
import { type LevelMeter, openLevelMeter } from './level-meter'
import { type Recorder, type RecorderEvents, REPORT_PERIOD_MS, roundToTenths } from './recorder'
import { pickVoiceMime } from './support'
import { startTake, type Take } from './take'
import { downsampleWaveform } from './waveform'

/**
 * In seconds. `#reportTime` stops the take at this length, and what was recorded is kept.
 */
export const MAX_VOICE_S = 900
/** A shorter recording is thrown away. */
export const MIN_VOICE_S = 0.5
const LEVEL_PERIOD_MS = 20
const WAVEFORM_BARS = 150

export interface VoiceResult {
  blob: Blob
  /** In seconds. */
  duration: number
  /** Levels from 0 to 255. */
  waveform: number[]
  mimeType: string
}

/** Records a voice message from the microphone. */
export class VoiceRecorder implements Recorder<VoiceResult> {
  #isCancelled = false
  #microphone: MediaStream | undefined
  #meter: LevelMeter | undefined
  #take: Take | undefined
  #result: Promise<VoiceResult> | undefined
  #isAwaited = false
  readonly #levels: number[] = []
  #timers: ReturnType<typeof setInterval>[] = []

  constructor(private readonly events: RecorderEvents) {}

  async start(): Promise<void> {
    const mimeType = pickVoiceMime()
    if (!mimeType) throw new Error('MediaRecorder not supported')
    const microphone = await navigator.mediaDevices.getUserMedia({ audio: true })
    // `cancel` may have run while the browser asked for permission. It had no stream to stop then,
    // so the new one is stopped here.
    if (this.#isCancelled) return stopTracks(microphone)
    this.#microphone = microphone
    try {
      this.#meter = openLevelMeter(microphone)
      this.#follow(startTake(microphone, { mimeType }), mimeType)
    } catch (error) {
      this.#close()
      throw error
    }
  }

  #follow(take: Take, mimeType: string): void {
    this.#take = take
    this.#result = this.#finish(take, mimeType)
    this.#result.catch(() => {}) // `stop` reports the failure.
    if (this.#microphone) onTrackLost(this.#microphone, take.stop)
    this.#timers = [
      setInterval(() => this.#sampleLevel(take), LEVEL_PERIOD_MS),
      setInterval(() => this.#reportTime(take), REPORT_PERIOD_MS),
    ]
  }

  async stop(): Promise<VoiceResult> {
    if (!this.#result) throw new Error('Not recording')
    // Set before the take is stopped, so that `#finish` does not also call `onAutoStop`.
    this.#isAwaited = true
    this.#take?.stop()
    return this.#result
  }

  cancel(): void {
    this.#isCancelled = true
    this.#take?.discard()
    this.#close()
  }

  /** Returns the newest levels, from 0 to 255. There is one for every 20 ms. */
  latestLevels = (count: number): number[] => this.#levels.slice(-count)

  async #finish(take: Take, mimeType: string): Promise<VoiceResult> {
    try {
      const blob = await take.blob
      if (take.seconds() < MIN_VOICE_S) throw new Error('Recording too short')
      const waveform = downsampleWaveform(this.#levels, WAVEFORM_BARS)
      return { blob, duration: roundToTenths(take.seconds()), waveform, mimeType }
    } finally {
      this.#close()
      if (!this.#isAwaited) this.events.onAutoStop()
    }
  }

  #sampleLevel(take: Take): void {
    const level = this.#meter?.level() ?? 0
    // Browsers slow down the timers of hidden pages. Fill the gap, so that the waveform keeps time.
    const due = (take.seconds() * 1000) / LEVEL_PERIOD_MS
    // At least one level is added per tick. If a timer fires 1 s into the take with 10 levels
    // stored, 50 are due, and the current level is repeated until there are 49.
    do this.#levels.push(level)
    while (this.#levels.length < due - 1)
  }

  #reportTime(take: Take): void {
    const elapsed = take.seconds()
    this.events.onTime(elapsed)
    if (elapsed >= MAX_VOICE_S) take.stop()
  }

  /**
   * May run twice, from `cancel` and from `#finish`. The result and the levels stay, so `stop`
   * still returns the recording after an automatic end.
   */
  #close(): void {
    this.#timers.forEach(clearInterval)
    stopTracks(this.#microphone)
    this.#meter?.close()
    this.#microphone = this.#meter = this.#take = undefined
  }
}
