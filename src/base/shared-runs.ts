interface Run<Answer> {
  running: Promise<Answer>
  next?: Promise<Answer>
}

/**
 * Work that is done for each subject once at a time. Whoever asks while it is under way shares one
 * more run, which sees all that happened until then.
 */
export class SharedRuns<Answer> {
  readonly #runs = new Map<string, Run<Answer>>()

  constructor(private readonly work: (subject: string) => Promise<Answer>) {}

  run(subject: string): Promise<Answer> {
    const run = this.#runs.get(subject)
    if (run) return (run.next ??= run.running.catch(() => {}).then(() => this.run(subject)))
    const running = this.work(subject).finally(() => this.#runs.delete(subject))
    this.#runs.set(subject, { running })
    return running
  }
}
