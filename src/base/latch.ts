import { Listeners } from './listeners'

const ERROR_LABEL = '[ValueLatch]'

/** Holds a value that becomes available later, and lets callers wait for it. */
export class ValueLatch<T> {
  private value: T | null = null
  private pending: { promise: Promise<T>; resolve: (value: T) => void } | undefined
  private callbacks = new Listeners<[value: T]>(ERROR_LABEL)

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

  /** Calls back once: now if the value is set, or else when it is. Returns a function that cancels. */
  onReady(callback: (value: T) => void): () => void {
    if (this.value !== null) {
      callback(this.value)
      return () => {}
    }
    return this.callbacks.add(callback)
  }

  set(value: T): void {
    this.value = value
    const { callbacks, pending } = this
    this.callbacks = new Listeners(ERROR_LABEL)
    this.pending = undefined
    callbacks.emit(value)
    pending?.resolve(value)
  }

  /** Drops the value and the callbacks. A pending `when()` still resolves with the next value. */
  clear(): void {
    this.value = null
    this.callbacks = new Listeners(ERROR_LABEL)
  }
}
