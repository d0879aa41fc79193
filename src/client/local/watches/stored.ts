import { isSame } from '@/chat/lists/list'
import { liveQuery } from '@/storage/db/live-query'
import type { StopWatch, ViewName } from '../../contract/types'
import { logFailure } from './builds'

/** Delivers what is read from the database, and reads again when any of it changes. */
export function followQuery<Value>(
  view: ViewName,
  read: () => Promise<Value>,
  deliver: (value: Value) => void,
): StopWatch {
  const subscription = liveQuery(read).subscribe({
    next: deliver,
    error: (error) => logFailure(view, error),
  })
  return subscription.unsubscribe
}

/** What changed in a table since it was last asked for. At first that is everything. */
export class TableNews {
  #ids: Set<string> | undefined

  /** Without ids, any row may have changed. */
  readonly note = (ids?: readonly string[]): void => {
    if (ids) for (const id of ids) this.#ids?.add(id)
    else this.#ids = undefined
  }

  /** The rows to read again, or nothing when that is all of them. */
  take(): string[] | undefined {
    const ids = this.#ids && [...this.#ids]
    this.#ids = new Set()
    return ids
  }
}

/** Keeps the object that is shown when the new one says the same. Answers whether it does not. */
export function renew<Value>(shown: Map<string, Value>, id: string, value: Value): boolean {
  if (isSame(shown.get(id), value)) return false
  shown.set(id, value)
  return true
}
