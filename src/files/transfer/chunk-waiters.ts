interface Waiter {
  chunks: Set<string>
  resolve(): void
  reject(error: unknown): void
  timer?: ReturnType<typeof setTimeout>
}

/** The callers that wait for particular chunks of one download, such as range reads. */
export class ChunkWaiters {
  readonly #waiters = new Set<Waiter>()

  constructor(private readonly fileId: string) {}

  async wait(hashes: readonly string[], timeoutMs?: number): Promise<void> {
    if (!hashes.length) return
    return new Promise((resolve, reject) => {
      const waiter: Waiter = { chunks: new Set(hashes), resolve, reject }
      this.#waiters.add(waiter)
      if (timeoutMs === undefined) return
      waiter.timer = setTimeout(() => {
        const awaited = `${waiter.chunks.size} chunks of ${this.fileId}`
        this.#take(waiter).reject(
          new Error(`whenStored: ${awaited} did not arrive in ${timeoutMs}ms`),
        )
      }, timeoutMs)
    })
  }

  noteStored(hash: string): void {
    for (const waiter of this.#waiters)
      if (waiter.chunks.delete(hash) && !waiter.chunks.size) this.#take(waiter).resolve()
  }

  /** Rejects the callers that wait for a lost chunk; by default, all of them. */
  fail(error: unknown, isLost: (hash: string) => boolean = () => true): void {
    for (const waiter of this.#waiters)
      if ([...waiter.chunks].some(isLost)) this.#take(waiter).reject(error)
  }

  #take(waiter: Waiter): Waiter {
    clearTimeout(waiter.timer)
    this.#waiters.delete(waiter)
    return waiter
  }
}
