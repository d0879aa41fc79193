/** Runs at most `limit` tasks at once; the rest wait in a first-in, first-out queue. */
export class ConcurrencyLimiter {
  private running = 0
  private readonly waiting: (() => void)[] = []

  constructor(private readonly limit: number) {}

  async run<Result>(task: () => Promise<Result>): Promise<Result> {
    if (this.running >= this.limit) await new Promise<void>((resolve) => this.waiting.push(resolve))
    else this.running++

    try {
      return await task()
    } finally {
      // Hand the slot straight to the next task, so that a new caller cannot jump the queue.
      const next = this.waiting.shift()
      if (next) next()
      else this.running--
    }
  }
}
