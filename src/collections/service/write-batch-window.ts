export const BATCH_WINDOW_MS = 5000

/** Collects items for a few seconds and sends only the last one of each slot. */
export class WriteBatchWindow<Item extends { slot: string }> {
  #waiting = new Map<string, Item>()
  #timer: ReturnType<typeof setTimeout> | undefined
  #sending = 0

  constructor(
    private readonly send: (items: Item[]) => Promise<void> | void,
    private readonly onError: (error: unknown) => void,
  ) {}

  get size(): number {
    return this.#waiting.size
  }

  get idle(): boolean {
    return !this.size && !this.#sending
  }

  put(item: Item): void {
    this.#waiting.set(item.slot, item)
    this.#timer ??= setTimeout(() => void this.flushNow(), BATCH_WINDOW_MS)
  }

  /** If sending fails, the items wait for the next window. */
  async flushNow(): Promise<void> {
    clearTimeout(this.#timer)
    this.#timer = undefined
    if (!this.size) return
    const batch = this.#waiting
    this.#waiting = new Map()
    this.#sending++
    try {
      await this.send([...batch.values()])
    } catch (error) {
      this.#waiting = new Map([...batch, ...this.#waiting])
      this.onError(error)
    } finally {
      this.#sending--
    }
  }
}
