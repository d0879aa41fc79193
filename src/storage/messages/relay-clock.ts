import { Listeners } from '@/base/listeners'
import { MAX_CORRECTION_US, nowMicroseconds, truncateClockOffset } from '@/protocol/time'
import { applyClockOffset } from './order'

export const CLOCK_SAMPLES_KEPT = 8
export const CLOCK_MAX_DELAY_US = 2_000_000
const CLOCK_NOISE_US = 500_000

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

  /** @param tolerance How far a clock may be ahead without counting as fast. */
  constructor(private readonly tolerance = 0) {}

  offsetFor(ts: number, offset: number | undefined): number | undefined {
    this.lastOffset = this.peek(ts, offset)
    this.lastKey = ts - (this.lastOffset ?? 0)
    return this.lastOffset
  }

  /** Returns what `offsetFor` would, without recording an event. */
  peek(ts: number, offset: number | undefined): number | undefined {
    const isLater = this.lastKey === undefined || ts - (offset ?? 0) > this.lastKey
    // Events from before the first measurement are dated by our own clock. If it is fast, only those
    // stay ahead. An error of measurement must not move later events before them, though.
    const wasFast = this.lastOffset === undefined && (offset ?? 0) > this.tolerance
    return isLater || wasFast ? offset : this.lastOffset
  }

  reset(): void {
    this.lastKey = undefined
    this.lastOffset = undefined
  }
}

/** This device's clock compared with the relay that serves one pool. */
export class ClockOffsets {
  private sampler = new ClockSampler()
  private readonly keeper = new ClockOffsetKeeper(CLOCK_MAX_DELAY_US)

  noteRelaySample(sample: ClockSample, relay = 'relay'): boolean {
    const fresh = new ClockSampler()
    if (!fresh.accept(sample, relay)) return false
    const { offset = NaN, source } = this.sampler.best() ?? {}
    // Beyond the error of measurement, the samples contradict each other only if a clock has been set.
    const isSame = Math.abs(fresh.offset()! - offset) <= CLOCK_MAX_DELAY_US
    // The pool may also have moved to another relay.
    if (isSame && source === relay) return this.sampler.accept(sample, relay)
    this.sampler = fresh
    return true
  }

  offset = (): number | undefined => (this.isDisputed() ? undefined : this.sampler.offset())
  delay = (): number | undefined => this.sampler.delay()
  offsetFor = (ts: number): number | undefined => this.keeper.offsetFor(ts, this.offset())
  peek = (ts: number): number | undefined => this.keeper.peek(ts, this.offset())

  /** Whether the two clocks differ too much for the relay's to be used. */
  isDisputed = (): boolean => Math.abs(this.sampler.offset() ?? 0) > MAX_CORRECTION_US

  reset(): void {
    this.sampler.reset()
    this.keeper.reset()
  }
}

/**
 * The relays' clocks. Each corrects the times in the chats that its relay serves and in no others, or
 * any relay could decide when everything happened.
 */
export class RelayClocks {
  readonly #byPool = new Map<string, ClockOffsets>()
  /** By pool, the date (ms) that its relay has told last, and when that was by `performance.now`. */
  readonly #dates = new Map<string, { date: number; at: number }>()
  readonly #told = new Listeners<[]>('[RelayClocks] Listener failed:')
  readonly #disputes = new Listeners<[]>('[RelayClocks] Listener failed:')
  readonly #corrections = new Listeners<[]>('[RelayClocks] Listener failed:')

  /** Notes an answer of the relay that serves these pools, which are named as in their chats' ids. */
  noteRelaySample(sample: ClockSample, relay: string, pools: readonly string[]): void {
    for (const pool of pools) {
      const clock = this.#clockOf(pool)
      const wasDisputed = clock.isDisputed()
      const before = clock.offset() ?? Infinity
      if (clock.noteRelaySample(sample, relay)) {
        this.#dates.set(pool, { date: sample.t3 / 1000, at: performance.now() })
        this.#told.emit()
      }
      if (clock.isDisputed() !== wasDisputed) this.#disputes.emit()
      const after = clock.offset() ?? Infinity
      if (Math.abs(after - before) > CLOCK_NOISE_US) this.#corrections.emit()
    }
  }

  offsetFor = (ts: number, chatId: string): number | undefined => this.#ofChat(chatId).offsetFor(ts)
  peek = (ts: number, chatId: string): number | undefined => this.#ofChat(chatId).peek(ts)
  isDisputed = (chatId: string): boolean => this.#ofChat(chatId).isDisputed()
  onDisputed = (listener: () => void): (() => void) => this.#disputes.add(listener)
  /**
   * Calls the listener when the correction of a clock is first known or withdrawn, or changes by more
   * than the usual noise.
   */
  onCorrected = (listener: () => void): (() => void) => this.#corrections.add(listener)

  /**
   * Returns the smallest of the relays' corrections. A single relay can thus at most prevent one, but
   * not move the clock.
   */
  leastOffset(): number | undefined {
    const offsets = [...this.#byPool.values()].flatMap((clock) => clock.offset() ?? [])
    return offsets.toSorted((a, b) => Math.abs(a) - Math.abs(b))[0]
  }

  /**
   * Returns the date (ms) by which to judge whether something is old enough to be erased, or undefined before any
   * relay has told the time. What is erased by a wrong date is lost for good, and this device's clock can be set at
   * any moment. A relay can only put it off.
   */
  dateForErasing(): number | undefined {
    const dates = [...this.#dates.values()].map(({ date, at }) => date + performance.now() - at)
    return dates.length ? Math.min(Date.now(), ...dates) : undefined
  }

  /** Calls the listener as soon as `dateForErasing` is known. */
  onDated(listener: () => void): void {
    if (this.#dates.size) return listener()
    const stop = this.#told.add(() => {
      stop()
      listener()
    })
  }

  reset(): void {
    this.#dates.clear()
    this.#byPool.clear()
  }

  #ofChat(chatId: string): ClockOffsets {
    return this.#clockOf(chatId.split(':', 1)[0]!)
  }

  #clockOf(pool: string): ClockOffsets {
    const known = this.#byPool.get(pool)
    if (known) return known
    const clock = new ClockOffsets()
    this.#byPool.set(pool, clock)
    return clock
  }
}

export const clockOffsets = new RelayClocks()

/**
 * Returns the order key that an event of the chat would get now. Read cursors and invites use it as
 * their time.
 */
export function orderKeyNow(chatId: string): number {
  const now = nowMicroseconds()
  return applyClockOffset(now, clockOffsets.peek(now, chatId))
}

/** Returns the time (µs) for what concerns the whole account instead of a chat. */
export const accountTimeNow = (): number =>
  applyClockOffset(nowMicroseconds(), clockOffsets.leastOffset())

/**
 * Returns the time (ms) by the relays' clocks, for comparisons with times that others have set. Unlike
 * `accountTimeNow`, it follows this device's clock at once if that is set back before any relay has told the
 * time.
 */
export const relayTimeNow = (): number =>
  // The relays' clocks are compared with `nowMicroseconds`, which may be ahead of `Date.now`.
  clockOffsets.leastOffset() === undefined ? Date.now() : Math.round(accountTimeNow() / 1000)

/**
 * Returns the largest plausible order key in the chat. Anything later is future-dated by more than
 * clock error can explain.
 */
export const latestOrderKey = (chatId: string): number => orderKeyNow(chatId) + CLOCK_MAX_DELAY_US
