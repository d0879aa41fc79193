import { nowMicroseconds, truncateClockOffset } from '@/protocol/time'
import { applyClockOffset } from './order'

export const CLOCK_SAMPLES_KEPT = 8
export const CLOCK_MAX_DELAY_US = 2_000_000

/**
 * Timestamps (µs) of one round trip: we send at t1, the relay receives at t2 and replies at t3, we
 * receive at t4.
 */
export interface ClockSample {
  t1: number
  t2: number
  t3: number
  t4: number
}

export interface ClockReading {
  /** This device's clock minus the relay's. */
  offset: number
  /** Round-trip time, excluding the relay's processing time. */
  delay: number
  source: string
}

/**
 * Estimates how far this device's clock is ahead of the relay's, using the fastest recent round
 * trip.
 */
export class ClockSampler {
  private kept: ClockReading[] = []

  accept({ t1, t2, t3, t4 }: ClockSample, source: string): boolean {
    if (![t1, t2, t3, t4].every(Number.isFinite)) return false
    const delay = t4 - t1 - (t3 - t2)
    if (delay < 0 || t4 < t1 || t3 < t2 || delay > CLOCK_MAX_DELAY_US) return false
    const offset = truncateClockOffset(-(t2 - t1 + (t3 - t4)) / 2)
    this.kept = [...this.kept, { offset, delay, source }].slice(-CLOCK_SAMPLES_KEPT)
    return true
  }

  best(): ClockReading | undefined {
    return this.kept.reduce<ClockReading | undefined>(
      (best, next) => (best && best.delay <= next.delay ? best : next),
      undefined,
    )
  }

  offset = (): number | undefined => this.best()?.offset
  delay = (): number | undefined => this.best()?.delay
  source = (): string | undefined => this.best()?.source
  measured = (): boolean => this.kept.length > 0

  reset(): void {
    this.kept = []
  }
}

/** Chooses the clock offset for each outgoing event so that our order keys never go backwards. */
export class ClockOffsetKeeper {
  private lastKey: number | undefined
  private lastOffset: number | undefined

  offsetFor(ts: number, offset: number | undefined): number | undefined {
    this.lastOffset = this.peek(ts, offset)
    this.lastKey = ts - (this.lastOffset ?? 0)
    return this.lastOffset
  }

  /** Returns what `offsetFor` would, without recording an event. */
  peek(ts: number, offset: number | undefined): number | undefined {
    const isLater = this.lastKey === undefined || ts - (offset ?? 0) > this.lastKey
    return isLater ? offset : this.lastOffset
  }

  reset(): void {
    this.lastKey = undefined
    this.lastOffset = undefined
  }
}

export class ClockOffsets {
  private readonly sampler = new ClockSampler()
  private readonly keeper = new ClockOffsetKeeper()

  noteRelaySample = (sample: ClockSample): boolean => this.sampler.accept(sample, 'relay')
  offset = (): number | undefined => this.sampler.offset()
  delay = (): number | undefined => this.sampler.delay()
  offsetFor = (ts: number): number | undefined => this.keeper.offsetFor(ts, this.sampler.offset())
  peek = (ts: number): number | undefined => this.keeper.peek(ts, this.sampler.offset())

  reset(): void {
    this.sampler.reset()
    this.keeper.reset()
  }
}

export const clockOffsets = new ClockOffsets()

/**
 * Returns the order key that an event created now would get. Read cursors and invites use it as
 * their time.
 */
export function orderKeyNow(): number {
  const now = nowMicroseconds()
  return applyClockOffset(now, clockOffsets.peek(now))
}

/**
 * Returns the largest plausible order key. Anything later is future-dated by more than clock error
 * can explain.
 */
export const latestOrderKey = (): number => orderKeyNow() + CLOCK_MAX_DELAY_US
