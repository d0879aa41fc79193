/*
 * Gathers sticker uses in memory and adds them to this device's stored scores when a timer runs
 * out. `note` starts the timer and `flush` empties the collection, while `previewScore` counts
 * uses that are not written yet.
 */
import { getPersonalState, type PersonalState } from '@/collections/personal/personal-state'
import { addWeight, effectiveScore, USE_WEIGHT } from './scores'

const WINDOW_MS = 60_000

export type HitStore = Pick<PersonalState, 'deviceId' | 'stickerHits' | 'writeStickerHit'>

/** Collects the uses of stickers, and writes each used sticker's score at most once a minute. */
export class StickerHitWriter {
  /**
   * Keyed by file alone: the weights of repeated uses add up, and the latest use decides the pack.
   */
  #pending = new Map<string, { pack: string; weight: number }>()
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(private readonly store: () => HitStore | null) {}

  note(pack: string, file: string, weight = USE_WEIGHT): void {
    // Written as a negation so that NaN is refused too.
    if (!pack || !file || !(weight > 0)) return
    this.#pending.set(file, { pack, weight: this.pendingWeight(file) + weight })
    // A running timer is kept, so steady use cannot postpone the write.
    this.#timer ??= setTimeout(() => this.flush(), WINDOW_MS)
  }

  /** Without a device id everything stays pending, and the next use starts the timer again. */
  flush(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
    const store = this.store()
    const device = store?.deviceId()
    if (!store || !device || !this.#pending.size) return
    const pending = this.#pending
    // Replaced before writing, so that a use noted meanwhile goes into the next batch.
    this.#pending = new Map()
    const now = Date.now()
    for (const [file, { pack, weight }] of pending) {
      const stored = this.#storedHit(file, device)
      // The old score decays up to now before the weight is added: 4 from one half-life ago plus 1
      // gives 3.
      const score = stored ? addWeight(stored.score, stored.updatedAtMs, now, weight) : weight
      // The time is passed in microseconds.
      store.writeStickerHit(device, file, pack, score, now * 1000)
    }
  }

  pendingWeight = (file: string): number => this.#pending.get(file)?.weight ?? 0

  previewScore(file: string, device: string): number {
    const stored = this.#storedHit(file, device)
    const score = stored ? effectiveScore(stored.score, stored.updatedAtMs, Date.now()) : 0
    return score + this.pendingWeight(file)
  }

  /**
   * Finds only the given device's record, as each device keeps its own score.
   */
  #storedHit = (file: string, device: string) =>
    this.store()
      ?.stickerHits()
      .find((hit) => hit.file === file && hit.device === device)
}

let shared: StickerHitWriter | undefined

/** Returns the page's writer. */
export const stickerHitWriter = (): StickerHitWriter =>
  (shared ??= new StickerHitWriter(getPersonalState))
