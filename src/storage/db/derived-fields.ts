/*
 * Rewrites `add` and `put` requests for three tables on their way to IndexedDB, so that indexed
 * fields follow the fields they are derived from. Each row passes through a derive function, which
 * learns what the update changes and recomputes terms and order keys only where needed; the flags
 * are set on each such write. Requests for `messagesView` then go to `mutateAndReport`, which
 * passes committed changes to the feed. Deletes need no derived fields but are reported too.
 */
import type {
  DBCore,
  DBCoreMutateRequest,
  DBCoreMutateResponse,
  DBCoreTable,
  Middleware,
} from 'dexie'
import type { MessageView } from '@/protocol/types'
import { noteFeedChange } from './search-feed'
import {
  fileSearchTerms,
  messageSearchTerms,
  orderKeyOrReceived,
  sanitizedOrderKey,
  searchEntryOf,
} from './row-rules'
import type { FileMetadataRow, RawEventRow } from '../schema'

/** The fields that an update changes, or undefined if the whole row is written. */
type Changed = ReadonlySet<string> | undefined

/**
 * These lists must cover the inputs of the computations they guard: if one were left out, an
 * update of that field alone would keep the old terms or order key.
 */
const MESSAGE_TERM_FIELDS = ['content', 'isDeleted', 'type']
const FILE_TERM_FIELDS = ['name', 'info', 'isDeleted']
const ORDER_FIELDS = ['ts', 'clockOffset', 'orderKey', 'createdAt', 'type']

/**
 * Dexie middleware that maintains derived flags, search terms and order keys on every write, and
 * reports timeline writes to the search index. It must run before Dexie's change tracking, so that
 * live queries see the added fields.
 */
export const KivDerivedFields = (databaseName: () => string): Middleware<DBCore> => ({
  stack: 'dbcore',
  name: 'KivDerivedFields',
  level: 100,
  create: (core) => ({
    table(name) {
      const table = core.table(name)
      switch (name) {
        case 'rawEvents':
          return {
            ...table,
            mutate: (request) => table.mutate(withDerivedFields(request, deriveEvent)),
          }
        case 'fileMetadata':
          return {
            ...table,
            mutate: (request) => table.mutate(withDerivedFields(request, deriveFile)),
          }
        case 'messagesView':
          return {
            ...table,
            mutate: (request) =>
              mutateAndReport(table, withDerivedFields(request, deriveMessage), databaseName),
          }
        default:
          return table
      }
    },
  }),
})

function withDerivedFields<Row extends { id: string }>(
  request: DBCoreMutateRequest,
  derive: (row: Row, changed: Changed, now: number) => Row,
): DBCoreMutateRequest {
  if (request.type !== 'add' && request.type !== 'put') return request
  // In microseconds, the unit of `pos`. It is read once, so all rows of a request share the same
  // fallback time.
  const now = Date.now() * 1000
  const changedIn = changesOf(request)
  const rows = request.values as readonly Row[]
  return { ...request, values: rows.map((row) => derive(row, changedIn(row.id), now)) }
}

/**
 * The returned function gives undefined for a row written whole, and otherwise the names of its
 * changed fields. `updates` holds separate changes for each key, whereas `changeSpec` applies to
 * all rows of the request.
 */
function changesOf(request: DBCoreMutateRequest): (id: string) => Changed {
  if (request.type !== 'put') return () => undefined
  const { changeSpec, updates } = request
  if (!updates) {
    const changed = changeSpec && new Set(topFields(changeSpec))
    return () => changed
  }
  // A key can occur more than once in `updates`, so its field names are merged instead of the last
  // set winning.
  const byKey = new Map<unknown, Set<string>>()
  for (const [at, key] of updates.keys.entries())
    byKey.set(key, new Set([...(byKey.get(key) ?? []), ...topFields(updates.changeSpecs[at]!)]))
  return (id) => byKey.get(id)
}

/**
 * A change to the path 'info.title' counts as a change to `info`.
 */
const topFields = (changes: object): string[] =>
  Object.keys(changes).map((path) => path.split('.', 1)[0]!)

function deriveEvent(row: RawEventRow): RawEventRow {
  // The flag is left out instead of being set to 0, so the index on `pending` holds only rows
  // still to be materialized. `materialized` cannot serve as that index itself, because IndexedDB
  // does not accept booleans as keys.
  const { pending: _, ...rest } = row
  return row.materialized === true ? rest : { ...rest, pending: 1 }
}

const deriveFile = (row: FileMetadataRow, changed: Changed): FileMetadataRow =>
  needsTerms(row, changed, FILE_TERM_FIELDS) ? { ...row, terms: fileSearchTerms(row) } : row

function deriveMessage(row: MessageView, changed: Changed, now: number): MessageView {
  const { sending: _, ...derived } = row
  if (row.status === 'pending') Object.assign(derived, { sending: 1 })
  if (needsTerms(row, changed, MESSAGE_TERM_FIELDS)) derived.terms = messageSearchTerms(row)

  // A finite `pos` survives updates that touch no order field. Otherwise the key is computed
  // again; if that fails, an existing `pos` still stays, and only a row without one falls back to
  // `now`.
  const placed = Number.isFinite(row.pos)
  if (placed && changed && !ORDER_FIELDS.some((field) => changed.has(field))) return derived
  const key = sanitizedOrderKey(row)
  if (Number.isFinite(key)) derived.pos = key
  else if (!placed) derived.pos = orderKeyOrReceived(row, now)
  return derived
}

function needsTerms(
  row: { terms?: string[] | undefined },
  changed: Changed,
  termFields: string[],
): boolean {
  if (!changed) return true
  // An update that sets `terms` explicitly takes precedence.
  return !changed.has('terms') && (!row.terms || termFields.some((field) => changed.has(field)))
}

/**
 * Writes timeline rows and reports the changes to the search index once they are committed. A transaction
 * that includes the index has to write there itself.
 */
function mutateAndReport(
  table: DBCoreTable,
  request: DBCoreMutateRequest,
  databaseName: () => string,
): Promise<DBCoreMutateResponse> {
  const trans = request.trans as IDBTransaction
  if (trans.objectStoreNames.contains('messageSearch')) return table.mutate(request)
  const report = (ids: readonly string[], rows?: readonly MessageView[]) =>
    table.mutate(request).then((response) => {
      // `failures` is keyed by position in the request, so rows that failed within a bulk write
      // are not reported.
      const changes = ids.flatMap((id, at) =>
        at in response.failures ? [] : [{ id, entry: rows ? searchEntryOf(rows[at]!) : null }],
      )
      if (changes.length) {
        // Listen in the capture phase, so that the report runs before code awaiting the write
        // resumes.
        trans.addEventListener(
          'complete',
          () => changes.forEach(({ id, entry }) => noteFeedChange(databaseName(), id, entry)),
          { capture: true },
        )
      }
      return response
    })

  if (request.type === 'delete') return report(request.keys as string[])
  if (request.type !== 'deleteRange') {
    const rows = request.values as readonly MessageView[]
    return report(
      rows.map((row) => row.id),
      rows,
    )
  }
  // A range names no ids, so they are read first in the same transaction; after the delete they
  // would be gone. `clear()` takes this path.
  const { range } = request
  return table
    .query({ trans, values: false, query: { index: table.schema.primaryKey, range } })
    .then(({ result }) => report(result as string[]))
}
