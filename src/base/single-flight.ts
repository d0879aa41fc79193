/** Work that all who ask for it share while it is under way, by its owner and subject. */
export class SingleFlight<Owner extends object, Answer> {
  readonly #running = new WeakMap<Owner, Map<string, Promise<Answer>>>()

  share(owner: Owner, subject: string, work: () => Promise<Answer>): Promise<Answer> {
    const running = this.#running.get(owner) ?? new Map<string, Promise<Answer>>()
    this.#running.set(owner, running)
    const answer = running.get(subject) ?? work().finally(() => running.delete(subject))
    running.set(subject, answer)
    return answer
  }
}
