interface Entry<Args extends unknown[]> {
  /** Null once removed. */
  listener: ((...args: Args) => void) | null
}

/** The listeners of one event. A listener that throws is logged, and the others still run. */
export class Listeners<Args extends unknown[] = []> {
  /** Replaced on every change, so that `emit` iterates over a snapshot without copying it. */
  #entries: readonly Entry<Args>[] = []

  /** `errorLabel` is logged in front of whatever a listener throws. */
  constructor(private readonly errorLabel: string) {}

  get size(): number {
    return this.#entries.length
  }

  /** Returns a function that removes the listener. A function added twice is called twice. */
  add(listener: (...args: Args) => void): () => void {
    const entry: Entry<Args> = { listener }
    this.#entries = [...this.#entries, entry]
    return () => {
      entry.listener = null
      this.#entries = this.#entries.filter((other) => other !== entry)
    }
  }

  /** A listener added during the call waits for the next one; one removed during it is skipped. */
  emit(...args: Args): void {
    for (const { listener } of this.#entries) {
      try {
        listener?.(...args)
      } catch (error) {
        console.error(this.errorLabel, error)
      }
    }
  }
}

/** One list of listeners per key, such as a chat id. A key is dropped with its last listener. */
export class KeyedListeners<Args extends unknown[] = []> {
  readonly #byKey = new Map<string, Listeners<Args>>()

  constructor(private readonly errorLabel: string) {}

  has(key: string): boolean {
    return this.#byKey.has(key)
  }

  /** Returns a function that removes the listener. */
  add(key: string, listener: (...args: Args) => void): () => void {
    const listeners = this.#byKey.get(key) ?? new Listeners<Args>(this.errorLabel)
    this.#byKey.set(key, listeners)
    const remove = listeners.add(listener)
    return () => {
      remove()
      if (this.#byKey.get(key)?.size === 0) this.#byKey.delete(key)
    }
  }

  emit(key: string, ...args: Args): void {
    this.#byKey.get(key)?.emit(...args)
  }

  emitToAll(...args: Args): void {
    for (const listeners of this.#byKey.values()) listeners.emit(...args)
  }
}
