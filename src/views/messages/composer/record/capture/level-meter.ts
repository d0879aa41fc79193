import { levelOf } from './waveform'

const FFT_SIZE = 256

export interface LevelMeter {
  /** Returns the current level, from 0 to 255. */
  level: () => number
  close: () => void
}

/** Measures how loud a stream is, without playing it. */
export function openLevelMeter(stream: MediaStream): LevelMeter {
  const context = new AudioContext()
  const analyser = new AnalyserNode(context, { fftSize: FFT_SIZE })
  context.createMediaStreamSource(stream).connect(analyser)
  // A context that was not created within a user gesture starts suspended, and measures silence.
  void context.resume().catch(() => {})
  const samples = new Uint8Array(analyser.frequencyBinCount)
  return {
    level() {
      analyser.getByteTimeDomainData(samples)
      return levelOf(samples)
    },
    close: () => void context.close().catch(() => {}),
  }
}
