/** Deduplicates concurrent work: calls with the same owner and key share the promise in flight. */
export class SingleFlight<Owner extends object, Result> {
  readonly #running = new WeakMap<Owner, Map<string, Promise<Result>>>()

  share(owner: Owner, key: string, work: () => Promise<Result>): Promise<Result> {
    const running = this.#running.get(owner) ?? new Map<string, Promise<Result>>()
    this.#running.set(owner, running)
    const result = running.get(key) ?? work().finally(() => running.delete(key))
    running.set(key, result)
    return result
  }
}
