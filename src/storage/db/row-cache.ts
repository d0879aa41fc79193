import {
  cmp,
  Dexie,
  RangeSet,
  type DBCore,
  type DBCoreMutateRequest,
  type DBCoreTable,
  type Middleware,
  type PromiseExtended,
  type Table,
} from 'dexie'
import { countWork } from '@/base/counters'
import { hasBroadcastChannel, onPageReturn } from './watch-table'

export const ID_CACHE_TABLES: readonly string[] = ['chats', 'hotKeys']
/** Maximum number of cached rows per table and database. */
export const ID_CACHE_LIMIT = 2000

/**
 * The cache's state at the start of a read. The result is cached only if this is unchanged at the
 * end.
 */
interface Token {
  gen: number
  version: number
}

/** An LRU cache of one table's rows. */
class IdCacheState {
  private readonly rows = new Map<unknown, unknown>()
  private gen = 0
  private readonly versions = new Map<unknown, number>()
  private readonly inFlight = new Map<unknown, number>()
  private inFlightAll = 0

  constructor(private readonly table: string) {}

  /** Returns a copy of the cached row, or undefined if it is not cached or is being written. */
  take(key: unknown): unknown {
    const row = this.rows.get(key)
    if (row === undefined || this.busy(key)) return undefined
    this.rows.delete(key)
    this.rows.set(key, row)
    return structuredClone(row)
  }

  busy = (key: unknown): boolean => this.inFlightAll > 0 || this.inFlight.has(key)

  token = (key: unknown): Token => ({ gen: this.gen, version: this.versions.get(key) ?? 0 })

  keep(key: unknown, row: unknown, { gen, version }: Token): void {
    const now = this.token(key)
    if (gen !== now.gen || version !== now.version || this.busy(key))
      return this.count('skip.stale')
    this.rows.delete(key)
    this.rows.set(key, structuredClone(row))
    if (this.rows.size <= ID_CACHE_LIMIT) return
    const [oldest] = this.rows.keys()
    this.rows.delete(oldest)
    this.count('drop.limit')
  }

  drop(key: unknown, reason: string): void {
    this.versions.set(key, (this.versions.get(key) ?? 0) + 1)
    if (this.rows.delete(key)) this.count(`drop.${reason}`)
  }

  dropAll(reason: string): void {
    this.gen++
    if (this.rows.size) this.count(`drop.${reason}`, this.rows.size)
    this.rows.clear()
  }

  /** Invalidates an inclusive range of keys, which another tab may have changed. */
  dropRange(from: unknown, to: unknown): void {
    if (from === to) return this.drop(from, 'mutated')
    this.gen++
    for (const key of this.rows.keys())
      if (cmp(from, key) <= 0 && cmp(key, to) <= 0) this.drop(key, 'mutated')
  }

  /** Bypasses the cache for these keys until the returned function is called. */
  writing(keys: readonly string[]): () => void {
    for (const key of keys) {
      this.drop(key, 'write')
      this.inFlight.set(key, (this.inFlight.get(key) ?? 0) + 1)
    }
    return () => {
      for (const key of keys) {
        const left = this.inFlight.get(key)! - 1
        if (left) this.inFlight.set(key, left)
        else this.inFlight.delete(key)
      }
    }
  }

  writingAll(): () => void {
    this.inFlightAll++
    return () => {
      this.inFlightAll--
      this.dropAll('range')
    }
  }

  count(what: string, amount = 1): void {
    countWork(`idcache.${what}`, amount, this.table)
  }
}

// Keyed by the name that Dexie uses for the table in its "storagemutated" event.
const states = new Map<string, IdCacheState>()
let listening = false

/**
 * Dexie middleware that caches chats and hot keys by id. It sits directly above IndexedDB, so that
 * it sees every write.
 */
export const KivIdCache = (databaseName: () => string): Middleware<DBCore> => ({
  stack: 'dbcore',
  name: 'KivIdCache',
  level: -100,
  create(core) {
    // Without BroadcastChannel, changes from other tabs would leave the cache stale, so do not
    // cache.
    if (!hasBroadcastChannel()) return {}
    listen()
    const cached = new Map(
      ID_CACHE_TABLES.map((table) => {
        const name = `idb://${databaseName()}/${table}/`
        const state = states.get(name) ?? new IdCacheState(table)
        states.set(name, state)
        state.dropAll('open')
        return [table, state]
      }),
    )
    return {
      table(name) {
        const state = cached.get(name)
        return state ? cachedTable(core.table(name), state) : core.table(name)
      },
    }
  },
})

/**
 * Lets `get` return cached rows without opening a transaction, which takes longer than the read. Inside
 * a transaction or a live query, the library still has to see the read.
 */
export function skipTransactionsForCachedRows(db: Dexie, tables: readonly Table[]): void {
  for (const table of tables) {
    const read = table.get.bind(table) as (key: unknown) => PromiseExtended<unknown>
    const get = (key: unknown) => {
      const maySkip = db.isOpen() && !Dexie.currentTransaction && !zone().subscr
      const state = maySkip ? states.get(`idb://${db.name}/${table.name}/`) : undefined
      const row = state?.take(key)
      if (row === undefined) return read(key)
      state?.count('hit')
      // This must be a native promise. Code that awaits a settled `Dexie.Promise` can continue inside an unrelated
      // transaction that has just begun, and its next read of another table then fails.
      return Promise.resolve(row)
    }
    // Its overloads differ only in their types.
    table.get = get as typeof table.get
  }
}

/** The library's promise zone. It has the field `subscr` while a live query runs. */
const zone = () => (Dexie.Promise as unknown as { PSD: { subscr?: object } }).PSD

function listen(): void {
  if (listening) return
  listening = true
  const dropAll = (reason: string) => {
    for (const state of states.values()) state.dropAll(reason)
  }
  Dexie.on('storagemutated', (changes) => {
    if (changes.all) return dropAll('all')
    for (const [part, ranges] of Object.entries(changes)) {
      const state = states.get(part)
      if (!state) continue
      for (const { from, to } of RangeSet(ranges) as Iterable<{ from: unknown; to: unknown }>)
        state.dropRange(from, to)
    }
  })
  onPageReturn(() => dropAll('resume'))
}

function cachedTable(table: DBCoreTable, state: IdCacheState): DBCoreTable {
  const getMany: DBCoreTable['getMany'] = (request) => {
    const keys = request.keys as unknown[]
    // Bypass the cache in write transactions, which must see their own uncommitted writes.
    const writing = (request.trans as IDBTransaction).mode !== 'readonly'
    const rows = keys.map((key) => (writing ? undefined : state.take(key)))
    const missing = keys.flatMap((key, at) => {
      if (rows[at] !== undefined) return []
      const busy = state.busy(key)
      state.count(`miss.${busy ? 'blocked' : writing ? 'write' : 'cold'}`)
      return [{ at, key, token: busy || writing ? undefined : state.token(key) }]
    })
    const hits = keys.length - missing.length
    if (hits) state.count('hit', hits)
    if (!missing.length) return Dexie.Promise.resolve(rows)

    const asked = { ...request, keys: missing.map(({ key }) => key) }
    return table.getMany(asked).then((found: unknown[]) => {
      for (const [index, { at, key, token }] of missing.entries()) {
        rows[at] = found[index]
        if (token && rows[at] !== undefined) state.keep(key, rows[at], token)
      }
      return rows
    })
  }

  return {
    ...table,
    getMany,
    get: ({ trans, key }) => getMany({ trans, keys: [key] }).then(([row]) => row as unknown),
    mutate(request) {
      const written =
        request.type === 'deleteRange' ? state.writingAll() : state.writing(keysOf(request))
      // Listen in the capture phase, so that the rows are cacheable again before code awaiting the
      // write resumes.
      const once = { capture: true, once: true }
      const trans = request.trans as IDBTransaction
      for (const end of ['complete', 'abort']) trans.addEventListener(end, written, once)
      return table.mutate(request)
    },
  }
}

const keysOf = (request: Exclude<DBCoreMutateRequest, { type: 'deleteRange' }>): string[] =>
  request.type === 'delete' ? request.keys : request.values.map((row: { id: string }) => row.id)
