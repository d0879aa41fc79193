/** A value that comes once, and those who wait for it. */
export class ValueLatch<T> {
  private value: T | null = null
  private pending: { promise: Promise<T>; resolve: (value: T) => void } | undefined
  private callbacks = new Set<(value: T) => void>()

  get current(): T | null {
    return this.value
  }

  when(): Promise<T> {
    if (this.value !== null) return Promise.resolve(this.value)
    if (!this.pending) {
      let resolve!: (value: T) => void
      const promise = new Promise<T>((settle) => (resolve = settle))
      this.pending = { promise, resolve }
    }
    return this.pending.promise
  }

  /** Calls back now or with the next value; the answer takes the callback away. */
  onReady(callback: (value: T) => void): () => void {
    if (this.value !== null) {
      callback(this.value)
      return () => {}
    }
    this.callbacks.add(callback)
    return () => void this.callbacks.delete(callback)
  }

  set(value: T): void {
    this.value = value
    const { callbacks, pending } = this
    this.callbacks = new Set()
    this.pending = undefined
    for (const callback of callbacks) {
      try {
        callback(value)
      } catch (error) {
        // One that fails must not leave the others waiting.
        console.error('[ValueLatch]', error)
      }
    }
    pending?.resolve(value)
  }

  /** Forgets the value and the callbacks; whoever awaits `when` gets the next value. */
  clear(): void {
    this.value = null
    this.callbacks.clear()
  }
}
