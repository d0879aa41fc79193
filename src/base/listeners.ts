/** Callbacks for one kind of news. One that fails is logged, and the others still run. */
export class Listeners<News extends unknown[]> {
  readonly #listeners = new Set<(...news: News) => void>()

  constructor(private readonly failure: string) {}

  /** The answer takes the listener away. */
  add(listener: (...news: News) => void): () => void {
    // One function may listen twice.
    const own = (...news: News): void => listener(...news)
    this.#listeners.add(own)
    return () => void this.#listeners.delete(own)
  }

  emit(...news: News): void {
    for (const listener of this.#listeners) {
      try {
        listener(...news)
      } catch (error) {
        console.error(this.failure, error)
      }
    }
  }
}
