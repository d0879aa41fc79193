import { errorMessageOf } from './errors'

export class WaitExpired extends Error {
  override readonly name = 'WaitExpired'

  constructor(
    readonly what: string,
    /** The time limit, in milliseconds. */
    readonly ms: number,
  ) {
    super(`${what}: не дождались за ${ms} мс`)
  }
}

/** Settles like the promise, or rejects with `WaitExpired` after `limit` milliseconds. */
export function waitWithin<Value>(
  promise: Promise<Value>,
  limit: number,
  what: string,
): Promise<Value> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new WaitExpired(what, limit)), limit)
    promise
      .then(resolve, (error: unknown) =>
        reject(error instanceof Error ? error : new Error(errorMessageOf(error) ?? String(error))),
      )
      .finally(() => clearTimeout(timer))
  })
}
