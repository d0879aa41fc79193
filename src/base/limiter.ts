/** Runs at most `limit` tasks at once; the rest wait in the order of arrival. */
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
      // The place is handed on, so nobody who arrives in between can overtake.
      const next = this.waiting.shift()
      if (next) next()
      else this.running--
    }
  }
}
