/** Makes one recording. It cannot be used again. */
export interface Recorder<Result> {
  /** Resolves when the recording runs, or once it has been cancelled. */
  start: () => Promise<void>
  /** Ends the recording and returns it. One that has ended by itself is returned at once. */
  stop: () => Promise<Result>
  /** Throws the recording away, also while it is still starting. */
  cancel: () => void
}

export interface RecorderEvents {
  /** Reports the length so far, in seconds. */
  onTime: (seconds: number) => void
  /** The recording has ended by itself: at its longest, or because a device was lost. */
  onAutoStop: () => void
}

export const REPORT_PERIOD_MS = 100

export const roundToTenths = (seconds: number): number => Math.round(seconds * 10) / 10
