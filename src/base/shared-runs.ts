interface Run<Result> {
  running: Promise<Result>
  next?: Promise<Result>
}

/**
 * Runs `work` at most once at a time for each key. Callers that arrive during a run all share a single
 * follow-up run, so their result is never older than their call.
 */
export class SharedRuns<Result> {
  readonly #runs = new Map<string, Run<Result>>()

  constructor(private readonly work: (key: string) => Promise<Result>) {}

  run(key: string): Promise<Result> {
    const run = this.#runs.get(key)
    if (run) return (run.next ??= run.running.catch(() => {}).then(() => this.run(key)))
    const running = this.work(key).finally(() => this.#runs.delete(key))
    this.#runs.set(key, { running })
    return running
  }
}
