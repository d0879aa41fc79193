import { Dexie, RangeSet, type ObservabilitySet } from 'dexie'

/** Hears the keys that changed, or nothing when any row may have changed. */
export type TableListener = (keys?: string[]) => void

const listeners = new Map<string, Set<TableListener>>()
let listening = false

/** Tells of committed changes in a table of this name, made in this tab or another one. */
export function watchTable(table: string, listener: TableListener): () => void {
  listen()
  const heard = listeners.get(table) ?? new Set()
  listeners.set(table, heard.add(listener))
  return () => void heard.delete(listener)
}

/**
 * Reads the same thing again only after one of the tables has changed. Whoever awaited a write gets
 * what it wrote.
 */
export function untilTablesChange<Key, Answer>(
  tables: readonly string[],
  read: (key: Key) => Promise<Answer>,
): (key: Key) => Promise<Answer> {
  // Without announcements, changes of other tabs would stay unknown.
  if (!hasBroadcastChannel()) return read
  const known = new Map<Key, Promise<Answer>>()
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

function listen(): void {
  if (listening) return
  listening = true
  // Later, since the row cache hears of the same commit and must drop its rows before anybody reads.
  Dexie.on('storagemutated', (changes) => queueMicrotask(() => tell(changes)))
  onPageReturn(tellAll)
}

function tell(changes: ObservabilitySet): void {
  if (changes.all) return tellAll()
  for (const [part, ranges] of Object.entries(changes)) {
    // idb://DATABASE/TABLE/ names the primary keys; the table's indexes follow it.
    const table = /^idb:\/\/.*\/([^/]+)\/$/.exec(part)?.[1]
    const heard = table && listeners.get(table)
    if (!heard) continue
    const changed = Array.from(RangeSet(ranges) as Iterable<{ from: unknown; to: unknown }>)
    const keys = changed.flatMap(({ from, to }) =>
      typeof from === 'string' && from === to ? from : [],
    )
    call(heard, keys.length === changed.length ? keys : undefined)
  }
}

function tellAll(): void {
  for (const heard of listeners.values()) call(heard)
}

function call(heard: Set<TableListener>, keys?: string[]): void {
  for (const listener of heard) {
    try {
      listener(keys)
    } catch (error) {
      console.error('[watchTable] A listener failed:', error)
    }
  }
}

/** Whether changes of other tabs are heard of at all. */
export const hasBroadcastChannel = (): boolean => typeof BroadcastChannel !== 'undefined'

/** Calls when the page comes back into view: it may have slept through changes of other tabs. */
export function onPageReturn(returned: () => void): void {
  // There is no page in Node.
  globalThis.window?.addEventListener('pageshow', returned)
  globalThis.document?.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') returned()
  })
}
