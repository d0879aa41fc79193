import { perOwner } from './per-owner'

/** Deduplicates concurrent work: calls with the same owner and key share the promise in flight. */
export class SingleFlight<Owner extends object, Result> {
  readonly #running = perOwner<Owner, Map<string, Promise<Result>>>(() => new Map())

  share(owner: Owner, key: string, work: () => Promise<Result>): Promise<Result> {
    const running = this.#running(owner)
    const result = running.get(key) ?? work().finally(() => running.delete(key))
    running.set(key, result)
    return result
  }
}
