/**
 * Keeps the chunks of the last few seconds and derives the current rate from them, next to two
 * sets of running downloads. Each snapshot drops old chunks, computes the rate, raises the
 * remembered peak and then judges saturation against the limit or that peak. Because only
 * snapshots raise the peak, a burst between two of them leaves no trace there.
 */
const DEFAULT_OPTIONS = {
  windowMs: 5000,
  /** The share of the limit, or of the best rate so far, at which the line counts as saturated. */
  saturationThresholdRatio: 0.85,
  minSamplesForDecision: 3,
  /** In bytes per second. 0 means no limit. */
  bandwidthLimitBps: 0,
}

export interface BandwidthSnapshot {
  bytesPerSecond: number
  windowBytes: number
  activeStreams: number
  saturated: boolean
}

/** Measures the download rate, and detects when one more download would only slow the others. */
export class BandwidthTracker {
  readonly #options: typeof DEFAULT_OPTIONS
  /**
   * Oldest first, since chunks are appended as they arrive. `#prune` relies on this order and
   * stops at the first chunk that is recent enough.
   */
  readonly #samples: { timestamp: number; bytes: number }[] = []
  readonly #automatic = new Set<string>()
  readonly #manual = new Set<string>()
  #peakBytesPerSecond = 0

  constructor(options: Partial<typeof DEFAULT_OPTIONS> = {}) {
    // The copy keeps `setBandwidthLimit` from changing the defaults that other trackers start
    // with.
    this.#options = { ...DEFAULT_OPTIONS, ...options }
  }

  recordChunk(bytes: number): void {
    this.#samples.push({ timestamp: Date.now(), bytes })
    this.#prune()
  }

  getSnapshot(): BandwidthSnapshot {
    const { windowMs, saturationThresholdRatio, minSamplesForDecision, bandwidthLimitBps } =
      this.#options
    this.#prune()
    const windowBytes = this.#samples.reduce((sum, { bytes }) => sum + bytes, 0)
    // Divides by the whole window even if the chunks cover less of it: 3000 bytes within 5 seconds
    // or less give 600 bytes per second.
    const bytesPerSecond = windowBytes / (windowMs / 1000)
    // The peak is raised before it is compared, so a new best rate always counts as saturated once
    // there are enough samples. After a peak of 600, the line is saturated from 510 upwards.
    this.#peakBytesPerSecond = Math.max(this.#peakBytesPerSecond, bytesPerSecond)
    const reference = bandwidthLimitBps > 0 ? bandwidthLimitBps : this.#peakBytesPerSecond
    const saturated =
      this.#samples.length >= minSamplesForDecision &&
      reference > 0 &&
      bytesPerSecond >= saturationThresholdRatio * reference
    const activeStreams = this.autoDownloadCount + this.manualDownloadCount
    return { bytesPerSecond, windowBytes, activeStreams, saturated }
  }

  setBandwidthLimit(bytesPerSecond: number): void {
    this.#options.bandwidthLimitBps = bytesPerSecond
    // Removing the limit with 0 keeps the peak, which then becomes the reference again.
    if (bytesPerSecond > 0) this.resetPeak()
  }

  resetPeak(): void {
    this.#peakBytesPerSecond = 0
  }

  registerDownload(fileId: string, manual: boolean): void {
    // An ID registered both ways is in both sets: `activeStreams` counts it twice, while
    // `getActiveFileIds` returns it once.
    const downloads = manual ? this.#manual : this.#automatic
    downloads.add(fileId)
  }

  unregisterDownload(fileId: string): void {
    // Clearing both sets spares the caller from knowing how the download began. An unknown ID
    // changes nothing.
    this.#automatic.delete(fileId)
    this.#manual.delete(fileId)
  }

  get autoDownloadCount(): number {
    return this.#automatic.size
  }

  get manualDownloadCount(): number {
    return this.#manual.size
  }

  isDownloading(fileId: string): boolean {
    return this.#automatic.has(fileId) || this.#manual.has(fileId)
  }

  /** Returns the automatic downloads first. */
  getActiveFileIds(): string[] {
    return [...new Set([...this.#automatic, ...this.#manual])]
  }

  #prune(): void {
    const oldest = Date.now() - this.#options.windowMs
    // A chunk that is exactly `windowMs` old still counts.
    while (this.#samples[0] && this.#samples[0].timestamp < oldest) this.#samples.shift()
  }
}
