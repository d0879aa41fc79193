import { Dexie, RangeSet, type ObservabilitySet } from 'dexie'
import { KeyedListeners } from '@/base/listeners'

/** Receives the changed primary keys, or undefined if any row may have changed. */
export type TableListener = (keys?: string[]) => void

/** Returns the changed keys of an index, or of the primary key for the empty name. */
type ChangedKeys = (index: string) => string[] | undefined

const listeners = new KeyedListeners<[ChangedKeys]>('[watchTable] A listener failed:')
let listening = false
let stopped = false

/**
 * Calls the listener after each commit to a table of this name, in this tab or another one. `database`
 * limits that to the database of that name.
 */
export function watchTable(table: string, listener: TableListener, database?: string): () => void {
  return watchIndex(table, '', listener, database)
}

/**
 * Like `watchTable`, but passes the keys that the stored rows have in an index. A commit that only
 * deletes rows usually passes undefined.
 */
export function watchIndex(
  table: string,
  index: string,
  listener: TableListener,
  database?: string,
): () => void {
  listen()
  const watched = database ? `${database}/${table}` : table
  return listeners.add(watched, (changedKeys) => listener(changedKeys(index)))
}

/**
 * Caches the results of `read` by key until one of the tables changes. A caller that has awaited a
 * write always sees it.
 */
export function cacheUntilTablesChange<Key, Result>(
  tables: readonly string[],
  read: (key: Key) => Promise<Result>,
): (key: Key) => Promise<Result> {
  // Without BroadcastChannel, changes from other tabs would go unnoticed, so do not cache.
  if (!hasBroadcastChannel()) return read
  const known = new Map<Key, Promise<Result>>()
  for (const table of tables) watchTable(table, () => known.clear())
  return (key) => {
    let answer = known.get(key)
    if (!answer) {
      answer = read(key)
      known.set(key, answer)
      answer.catch(() => known.delete(key))
    }
    return answer
  }
}

/**
 * Stops all notifications until the page reloads. Call it when the databases are closed for good, so
 * that nobody reads them again when another tab writes.
 */
export function stopWatchingTables(): void {
  stopped = true
}

function listen(): void {
  if (listening) return
  listening = true
  // Deferred, because the row cache gets the same event and must invalidate its rows before
  // listeners read.
  Dexie.on('storagemutated', (changes) => queueMicrotask(() => emitChanges(changes)))
  onPageReturn(emitAllChanged)
}

function emitChanges(changes: ObservabilitySet): void {
  if (stopped) return
  if (changes.all) return emitAllChanged()
  for (const part of Object.keys(changes)) {
    // "idb://DATABASE/TABLE/" is the entry for primary keys; entries for indexes have a name after
    // the last slash.
    const [, path = '', table = ''] = /^idb:\/\/(.*\/([^/]+))\/$/.exec(part) ?? []
    const known = new Map<string, string[] | undefined>()
    const changedKeys: ChangedKeys = (index) => {
      if (!known.has(index)) known.set(index, exactKeysIn(changes[part + index]))
      return known.get(index)
    }
    for (const watched of [table, path]) listeners.emit(watched, changedKeys)
  }
}

/** Returns undefined unless each range is a single string. */
function exactKeysIn(ranges: ObservabilitySet[string] | undefined): string[] | undefined {
  if (!ranges) return undefined
  const changed = Array.from(RangeSet(ranges) as Iterable<{ from: unknown; to: unknown }>)
  const keys = changed.flatMap(({ from, to }) =>
    typeof from === 'string' && from === to ? from : [],
  )
  return keys.length === changed.length ? keys : undefined
}

function emitAllChanged(): void {
  if (!stopped) listeners.emitToAll(() => undefined)
}

/** Whether this environment can receive change notifications from other tabs. */
export const hasBroadcastChannel = (): boolean => typeof BroadcastChannel !== 'undefined'

/**
 * Calls the callback when the page becomes visible again, since it may have missed other tabs'
 * changes while suspended.
 */
export function onPageReturn(returned: () => void): void {
  // `window` and `document` are undefined in Node.
  globalThis.window?.addEventListener('pageshow', returned)
  globalThis.document?.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') returned()
  })
}
