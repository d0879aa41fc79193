/** Callbacks for one kind of news. One that fails is logged, and the others still run. */
export class Listeners<News extends unknown[]> {
  /** Replaced with each change, so that listeners may come and go while news are told. */
  #listeners: readonly ((...news: News) => void)[] = []

  constructor(private readonly name: string) {}

  /** The answer takes the listener away. */
  add(listener: (...news: News) => void): () => void {
    // One function may listen twice.
    const own = (...news: News): void => listener(...news)
    this.#listeners = [...this.#listeners, own]
    return () => {
      this.#listeners = this.#listeners.filter((other) => other !== own)
    }
  }

  emit(...news: News): void {
    for (const listener of this.#listeners) {
      try {
        listener(...news)
      } catch (error) {
        console.error(`[PoolRouter] ${this.name} listener failed:`, error)
      }
    }
  }
}
