import type {
  DBCore,
  DBCoreMutateRequest,
  DBCoreMutateResponse,
  DBCoreTable,
  Middleware,
} from 'dexie'
import type { MessageView } from '@/protocol/types'
import { noteFeedChange } from './feed'
import {
  fileSearchTerms,
  messageSearchTerms,
  orderKeyOrReceived,
  sanitizedOrderKey,
  searchEntryOf,
} from './row-rules'
import type { FileMetadataRow, RawEventRow } from '../schema'

/** Fields that an update names; undefined when any field may be new. */
type Changed = ReadonlySet<string> | undefined

const MESSAGE_WORDS = ['content', 'isDeleted', 'type']
const FILE_WORDS = ['name', 'info', 'isDeleted']
const ORDER_FIELDS = ['ts', 'clockOffset', 'orderKey', 'createdAt', 'type']

/**
 * Keeps flags, search terms and order keys right, whoever writes a row, and tells the search index
 * of timeline rows that were written. It must see writes first, so that live queries hear of the
 * fields that it adds.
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
          return { ...table, mutate: (request) => table.mutate(deriving(request, deriveEvent)) }
        case 'fileMetadata':
          return { ...table, mutate: (request) => table.mutate(deriving(request, deriveFile)) }
        case 'messagesView':
          return {
            ...table,
            mutate: (request) => reporting(table, deriving(request, deriveMessage), databaseName),
          }
        default:
          return table
      }
    },
  }),
})

function deriving<Row extends { id: string }>(
  request: DBCoreMutateRequest,
  derive: (row: Row, changed: Changed, now: number) => Row,
): DBCoreMutateRequest {
  if (request.type !== 'add' && request.type !== 'put') return request
  const now = Date.now() * 1000
  const changedIn = changesOf(request)
  const rows = request.values as readonly Row[]
  return { ...request, values: rows.map((row) => derive(row, changedIn(row.id), now)) }
}

function changesOf(request: DBCoreMutateRequest): (id: string) => Changed {
  if (request.type !== 'put') return () => undefined
  const { changeSpec, updates } = request
  if (!updates) {
    const changed = changeSpec && new Set(topFields(changeSpec))
    return () => changed
  }
  const byKey = new Map<unknown, Set<string>>()
  for (const [at, key] of updates.keys.entries())
    byKey.set(key, new Set([...(byKey.get(key) ?? []), ...topFields(updates.changeSpecs[at]!)]))
  return (id) => byKey.get(id)
}

const topFields = (changes: object): string[] =>
  Object.keys(changes).map((path) => path.split('.', 1)[0]!)

function deriveEvent(row: RawEventRow): RawEventRow {
  const { pending: _, ...rest } = row
  return row.materialized === true ? rest : { ...rest, pending: 1 }
}

const deriveFile = (row: FileMetadataRow, changed: Changed): FileMetadataRow =>
  needsTerms(row, changed, FILE_WORDS) ? { ...row, terms: fileSearchTerms(row) } : row

function deriveMessage(row: MessageView, changed: Changed, now: number): MessageView {
  const { sending: _, ...derived } = row
  if (row.status === 'pending') Object.assign(derived, { sending: 1 })
  if (needsTerms(row, changed, MESSAGE_WORDS)) derived.terms = messageSearchTerms(row)

  const placed = Number.isFinite(row.pos)
  if (placed && changed && !ORDER_FIELDS.some((field) => changed.has(field))) return derived
  const key = sanitizedOrderKey(row)
  if (Number.isFinite(key)) derived.pos = key
  else if (!placed) derived.pos = orderKeyOrReceived(row, now)
  return derived
}

function needsTerms(row: { terms?: string[] }, changed: Changed, words: string[]): boolean {
  if (!changed) return true
  // An update that brings its own terms knows better.
  return !changed.has('terms') && (!row.terms || words.some((field) => changed.has(field)))
}

/** Writes timeline rows and, once they are committed, hands their changes to the search index. */
function reporting(
  table: DBCoreTable,
  request: DBCoreMutateRequest,
  databaseName: () => string,
): Promise<DBCoreMutateResponse> {
  const report = (ids: readonly string[], rows?: readonly MessageView[]) =>
    table.mutate(request).then((response) => {
      const changes = ids.flatMap((id, at) =>
        at in response.failures ? [] : [{ id, entry: rows ? searchEntryOf(rows[at]!) : null }],
      )
      if (changes.length) {
        // Capturing: whoever awaits the write goes on after the report.
        ;(request.trans as IDBTransaction).addEventListener(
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
  const { trans, range } = request
  return table
    .query({ trans, values: false, query: { index: table.schema.primaryKey, range } })
    .then(({ result }) => report(result as string[]))
}
