import { isDeepEqual } from '@/base/is-deep-equal'
import { liveQuery, type LiveQueryOptions } from '@/storage/db/live-query'
import type { StopWatch, ViewName } from '../../contract/types'
import { logViewFailure } from './view-builder'

/** Delivers the result of a database query, and re-runs it whenever the rows it read change. */
export function watchQuery<Value>(
  view: ViewName,
  read: () => Promise<Value>,
  deliver: (value: Value) => void,
  options?: Pick<LiveQueryOptions, 'gapMs' | 'onHurry'>,
): StopWatch {
  const subscription = liveQuery(read, options).subscribe({
    next: deliver,
    error: (error) => logViewFailure(view, error),
  })
  return subscription.unsubscribe
}

/**
 * Collects the ids of a table's changed rows between reads. Initially all rows count as changed.
 */
export class ChangedRowTracker {
  #ids: Set<string> | undefined

  /** Records changed rows. Without `ids`, all rows count as changed. */
  readonly note = (ids?: readonly string[]): void => {
    if (ids) for (const id of ids) this.#ids?.add(id)
    else this.#ids = undefined
  }

  /** Returns the changed ids, or undefined if all rows must be re-read, and resets the tracker. */
  take(): string[] | undefined {
    const ids = this.#ids && [...this.#ids]
    this.#ids = new Set()
    return ids
  }
}

/**
 * Stores the value unless an equal one is there, which preserves object identity. Returns whether
 * it changed.
 */
export function setIfChanged<Value>(shown: Map<string, Value>, id: string, value: Value): boolean {
  if (isDeepEqual(shown.get(id), value)) return false
  shown.set(id, value)
  return true
}
