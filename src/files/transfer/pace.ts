const BLOB_INITIAL_QUIET_MS = 2000
/** The shortest time between two beacons, and how long a roll call waits for more replies. */
export const BLOB_MIN_GAP_MS = 200
const BLOB_QUIET_CAP_FLOOR_MS = 5000
const BLOB_QUIET_GROWTH = 1.5
const BLOB_EWMA_WEIGHT = 0.3
/** A flow counts as interrupted after this many of its average chunk intervals. */
export const BLOB_INTERVAL_FACTOR = 5

export const movingAverage = (average: number | undefined, sample: number): number =>
  average === undefined ? sample : average + BLOB_EWMA_WEIGHT * (sample - average)

/** Measures how fast a download's replies and chunks arrive, and derives its timeouts. */
export class Pace {
  /** How long to wait for the next chunk before asking again. */
  quietMs: number
  /** Whether more chunks are expected. Only then is the time between chunks measured. */
  flowExpected = false
  #avgInterval: number | undefined
  #lastChunkAt: number | undefined
  #rttMs: number | undefined
  #lastBeaconAt = 0
  #awaitsFirstAnswer = false

  constructor(private readonly initialQuiet = BLOB_INITIAL_QUIET_MS) {
    this.quietMs = initialQuiet
  }

  /** How long the next beacon must still wait, so that the replies to the previous one arrive first. */
  beaconCooldown(): number {
    const gap = Math.max(BLOB_MIN_GAP_MS, 2 * (this.#rttMs ?? BLOB_MIN_GAP_MS))
    return this.#lastBeaconAt + gap - Date.now()
  }

  noteBeacon(): void {
    this.#lastBeaconAt = Date.now()
    this.#awaitsFirstAnswer = true
  }

  noteClaim(): void {
    if (!this.#awaitsFirstAnswer) return
    this.#awaitsFirstAnswer = false
    this.#rttMs = movingAverage(this.#rttMs, Date.now() - this.#lastBeaconAt)
  }

  noteChunk(): void {
    const now = Date.now()
    if (this.#lastChunkAt !== undefined && this.flowExpected)
      this.#avgInterval = movingAverage(this.#avgInterval, now - this.#lastChunkAt)
    this.#lastChunkAt = now
    this.quietMs = this.#adaptiveQuiet()
  }

  noteSilence(): void {
    const cap = Math.max(BLOB_QUIET_CAP_FLOOR_MS, this.#adaptiveQuiet())
    this.quietMs = Math.min(this.quietMs * BLOB_QUIET_GROWTH, cap)
  }

  noteReconnect(): void {
    this.#lastChunkAt = undefined
    this.#lastBeaconAt = 0
    this.quietMs = Math.max(this.initialQuiet, this.#adaptiveQuiet())
  }

  #adaptiveQuiet(): number {
    if (this.#avgInterval === undefined) return this.initialQuiet
    return Math.max(BLOB_MIN_GAP_MS, BLOB_INTERVAL_FACTOR * this.#avgInterval)
  }
}
