import { perOwner } from './per-owner'

/** Runs tasks with the same key one at a time, in order. A failed task does not stop the next. */
export class KeyedQueue {
  readonly #tails = perOwner<object, Map<string, Promise<unknown>>>(() => new Map())

  /** Tasks of different owners never wait for each other, even if their keys are equal. */
  run<Result>(key: string, task: () => Promise<Result>, owner: object = this): Promise<Result> {
    const tails = this.#tails(owner)
    const result = (tails.get(key) ?? Promise.resolve()).then(task)
    const tail = result
      .catch(() => {})
      .then(() => {
        if (tails.get(key) === tail) tails.delete(key)
      })
    tails.set(key, tail)
    return result
  }
}
