import type { BlobPeer } from '@/protocol/events/blob-frames'
import { BLOB_INTERVAL_FACTOR, movingAverage } from './pace'

/** How long a holder has to deliver a first chunk. */
const BLOB_CLAIM_SILENCE_MS = 10_000

/** What one holder has promised to send for one download, and how well it keeps its promises. */
export class Claim {
  /** The chunks that were dealt to the holder or that it claims, and that are not stored yet. */
  chunks = new Set<string>()
  /** The number of the latest beacon at the time of the holder's last answer. */
  lastAnsweredBeacon = 0
  /** The number of the last beacon that gave the holder a share. */
  lastDealtBeacon = 0
  /**
   * Dealt chunks that no claim has listed yet. On a slow link the claim queues behind earlier chunks,
   * and dealing these again meanwhile would make them travel twice.
   */
  readonly #unconfirmed = new Set<string>()
  /** The size of `chunks` when it last grew. */
  #granted = 0
  #grantedAt = Date.now()
  #topUpAsked = false
  #midStream = false
  #lastChunkAt: number | undefined
  #avgInterval: number | undefined
  /** Since when a chunk is owed. Only a good chunk resets this, so words alone buy no time. */
  #owesSince = Infinity
  #sentBadChunk = false

  /** `pending` is the download's set of chunks that have arrived and wait to be stored. */
  constructor(
    readonly holder: BlobPeer,
    private readonly pending: ReadonlySet<string>,
  ) {}

  /** Whether the holder has sent a bad chunk, or none in time, since its last good one. */
  get isSuspect(): boolean {
    return this.#sentBadChunk || Date.now() - this.#owesSince >= BLOB_CLAIM_SILENCE_MS
  }

  get hasOutstanding(): boolean {
    for (const hash of this.chunks) if (!this.pending.has(hash)) return true
    return false
  }

  /** Whether the promised chunks can still be expected, judging by the holder's pace. */
  isOnTime(quietMs: number): boolean {
    if (!this.hasOutstanding) return true
    const limit =
      this.#avgInterval === undefined
        ? BLOB_CLAIM_SILENCE_MS
        : Math.max(quietMs, BLOB_INTERVAL_FACTOR * this.#avgInterval)
    return Date.now() - Math.max(this.#lastChunkAt ?? 0, this.#grantedAt) < limit
  }

  /**
   * Replaces the chunks expected from the holder with `hashes`. Keeps those that have arrived but
   * are not stored yet, and those dealt to the holder that it has not confirmed yet.
   */
  replace(hashes: readonly string[]): void {
    for (const hash of hashes) this.#unconfirmed.delete(hash)
    const kept = [...this.chunks].filter((it) => this.pending.has(it) || this.#unconfirmed.has(it))
    this.#grant([...kept, ...hashes])
  }

  /** Gives up dealt chunks that the holder has not claimed. */
  withdraw(hashes: Iterable<string>): void {
    for (const hash of hashes) if (this.#unconfirmed.delete(hash)) this.chunks.delete(hash)
  }

  /**
   * Takes back the unconfirmed chunks of a silent holder that has sent no chunk yet. Its claim
   * cannot be queued behind chunks, so our beacon must have been lost.
   */
  noteSilence(): void {
    if (this.#lastChunkAt === undefined) this.withdraw(this.#unconfirmed)
  }

  /** Returns true once when half of the last grant is in, and once more when all of it is. */
  takeTopUp(): boolean {
    if (!this.chunks.size) {
      const wasGranted = this.#granted > 0
      this.#granted = 0
      return wasGranted
    }
    if (this.#topUpAsked || this.chunks.size > this.#granted / 2) return false
    this.#topUpAsked = true
    return true
  }

  noteDealt(hashes: readonly string[], beacon: number): void {
    this.lastDealtBeacon = beacon
    for (const hash of hashes) if (!this.chunks.has(hash)) this.#unconfirmed.add(hash)
    this.#grant([...this.chunks, ...hashes])
  }

  noteGoodChunk(): void {
    const now = Date.now()
    if (this.#lastChunkAt !== undefined && this.#midStream)
      this.#avgInterval = movingAverage(this.#avgInterval, now - this.#lastChunkAt)
    this.#lastChunkAt = now
    this.#midStream = this.hasOutstanding
    this.#owesSince = this.#midStream ? now : Infinity
    this.#sentBadChunk = false
  }

  noteBadChunk(): void {
    this.#sentBadChunk = true
  }

  /** Takes over the record of another device of the same member, since device ids cost nothing. */
  inheritSuspicion(other: Claim): void {
    this.#sentBadChunk ||= other.#sentBadChunk
    this.#owesSince = Math.min(this.#owesSince, other.#owesSince)
  }

  /** Starts afresh after our connection was down, which was not the holder's fault. */
  reset(): void {
    this.chunks.clear()
    this.#unconfirmed.clear()
    this.#granted = 0
    this.#midStream = false
    this.#avgInterval = undefined
    this.#owesSince = Infinity
  }

  #grant(hashes: readonly string[]): void {
    const sizeBefore = this.chunks.size
    this.chunks = new Set(hashes)
    if (this.hasOutstanding) this.#owesSince = Math.min(this.#owesSince, Date.now())
    if (this.chunks.size <= sizeBefore) return
    this.#granted = this.chunks.size
    this.#grantedAt = Date.now()
    this.#topUpAsked = false
  }
}
