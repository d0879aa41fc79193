/** A `localStorage` for one test client. */
export class MemoryStorage implements Storage {
  readonly #items: Map<string, string>

  /** Starts as a copy of `earlier`, if given. */
  constructor(earlier?: MemoryStorage) {
    this.#items = new Map(earlier ? earlier.#items : [])
  }

  get length(): number {
    return this.#items.size
  }

  key = (at: number): string | null => [...this.#items.keys()][at] ?? null
  getItem = (key: string): string | null => this.#items.get(key) ?? null
  setItem = (key: string, value: string): void => void this.#items.set(key, value)
  removeItem = (key: string): void => void this.#items.delete(key)
  clear = (): void => this.#items.clear()
}
