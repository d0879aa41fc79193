import { inGroups } from '@/base/in-groups'
import type { CollectionDescription, ParsedRecord } from '@/protocol/events/collection-events'
import type { ChatDatabase } from '@/storage/database'
import type { CollectionPendingRow, CollectionRecord, CollectionValue } from '@/storage/schema'
import { checkRecordBody, type CollectionRejection } from '../rules/checks'
import { type CollectionFold, writeVerdict } from '../rules/fold'
import {
  chunkOf,
  compareRecords,
  isTooFarAhead,
  mergeState,
  valueId,
  withinHorizon,
} from '../rules/records'
import type { ChatRoles, CollectionPlace } from './deps'
import { pendingByIds, readFold, recordsOfKey } from './tables'

/** Dexie reports which keys a `bulkPut` changed only up to this many rows. */
const MAX_REPORTED_ROWS = 49

/** A verified record with its envelope as JSON, which is what other members are served. */
export type IncomingRecord = CollectionPendingRow

export type Refusal = CollectionRejection | 'id_taken' | 'too_far_ahead'

export type RecordOutcome =
  | { outcome: 'applied' | 'stored' | 'pending' | 'beyond_horizon' | 'duplicate' | 'stale' }
  | { outcome: 'rejected'; reason: Refusal }

/** What the records of one chat are judged by. */
export interface RecordValidationContext {
  db: ChatDatabase
  roles: ChatRoles
  now: number
}

/**
 * Judges and stores records of one chat with a fixed number of bulk writes, and returns their
 * outcomes in order. Must run inside `changeCollections`.
 */
export async function applyRecords(
  context: RecordValidationContext,
  incoming: readonly IncomingRecord[],
): Promise<RecordOutcome[]> {
  const { db } = context
  const ids = incoming.map(({ id }) => id)
  const [stored, waiting, folds, keys] = await Promise.all([
    db.collectionRecords.bulkGet(ids),
    pendingByIds(db, ids),
    readFolds(context, incoming),
    readKeys(db, incoming),
  ])
  const holders = new Map(
    [...stored, ...waiting].flatMap((row) => (row ? [[row.id, authorOf(row)] as const] : [])),
  )
  const outcomes = incoming.map((each): RecordOutcome => {
    // The sender chooses the id, so it must never overwrite another record.
    const holder = holders.get(each.id)
    if (holder)
      return holder === each.record.author ? { outcome: 'duplicate' } : rejected('id_taken')
    const result = applyRecord(context, folds.get(placeId(each))!, keys.get(keyId(each))!, each)
    if (isKept(result)) holders.set(each.id, each.record.author)
    return result
  })
  await writeKeys(db, keys)
  const pending = incoming.filter((_, at) => outcomes[at]!.outcome === 'pending')
  if (pending.length) await db.collectionPending.bulkPut(pending)
  return outcomes
}

/** Returns why the collection's rules refuse a record, "pending" if it is not declared yet, or undefined. */
export function judgeRecord(
  fold: CollectionFold,
  record: Omit<ParsedRecord, 'id' | 'key'>,
  { levelAt }: ChatRoles,
): CollectionRejection | 'pending' | undefined {
  const verdict = writeVerdict(fold, record, levelAt)
  if (verdict.verdict === 'pending') return 'pending'
  if (verdict.verdict === 'reject') return verdict.reason
  const fault = record.closed ? undefined : checkRecordBody(verdict.description, record.body)
  return fault ?? (fold.current.description ? undefined : 'no_collection')
}

/** Returns a key's value after its newest readable record. */
export function project(
  description: CollectionDescription,
  current: CollectionValue | undefined,
  { id: recordId, chatId, owner, name, key, body, ts, author }: CollectionRecord,
): CollectionValue | undefined {
  const state = mergeState(description, current?.state, body.s)
  if (!state) return undefined
  if (state === current?.state) return current
  const id = valueId(chatId, owner, name, key)
  return { id, chatId, owner, name, key, pointer: body.t, state, ts, author, recordId }
}

interface KeyRows {
  records: readonly CollectionRecord[]
  value: CollectionValue | undefined
}

/** One key's rows as the batch leaves them, and as they were read. */
interface KeyChange extends KeyRows {
  before: KeyRows
}

function applyRecord(
  { roles, now }: RecordValidationContext,
  fold: CollectionFold,
  rows: KeyRows,
  { record, ...place }: IncomingRecord,
): RecordOutcome {
  // Otherwise any member could make a key unwritable by dating a record at the end of time.
  if (record.author !== place.owner && isTooFarAhead(record.ts, now))
    return rejected('too_far_ahead')
  // Otherwise any member could fill collections of owners who do not exist, and nobody could clean
  // them up.
  if (record.author !== place.owner && !roles.knows(place.owner)) return rejected('no_seat')
  const refusal = judgeRecord(fold, record, roles)
  if (refusal) return refusal === 'pending' ? { outcome: 'pending' } : rejected(refusal)
  const description = fold.current.description!
  const chunk = chunkOf(record.ts, description.p)
  if (!withinHorizon(chunk, description, now)) return { outcome: 'beyond_horizon' }

  const newer = rows.records.filter((other) => compareRecords(other, record) > 0)
  if (newer.some((other) => other.chunk === chunk)) return { outcome: 'stale' }
  const row = { ...place, ...record, chunk }
  rows.records = [...rows.records.filter((other) => other.chunk !== chunk), row]
  // The value can stem from a record that an unreadable one has since replaced.
  const isOutdated = newer.some(({ closed }) => !closed) || record.ts < (rows.value?.ts ?? 0)
  if (record.closed || isOutdated) return { outcome: 'stored' }
  rows.value = project(description, rows.value, row)
  return { outcome: 'applied' }
}

async function readFolds(
  { db, roles, now }: RecordValidationContext,
  incoming: readonly IncomingRecord[],
) {
  const folds = new Map<string, CollectionFold>()
  for (const each of incoming)
    if (!folds.has(placeId(each))) folds.set(placeId(each), await readFold(db, each, roles, now))
  return folds
}

async function readKeys(db: ChatDatabase, incoming: readonly IncomingRecord[]) {
  const distinct = new Map(incoming.map((each) => [keyId(each), each]))
  const ids = [...distinct.keys()]
  const [values, records] = await Promise.all([
    db.collectionValues.bulkGet(ids),
    Promise.all([...distinct.values()].map((each) => recordsOfKey(db, each, each.record.key))),
  ])
  return new Map<string, KeyChange>(
    ids.map((id, at) => {
      const before = { records: records[at]!, value: values[at] }
      return [id, { ...before, before }]
    }),
  )
}

async function writeKeys(db: ChatDatabase, keys: ReadonlyMap<string, KeyChange>): Promise<void> {
  const added: CollectionRecord[] = []
  const replaced: string[] = []
  const values = new Map<string, CollectionValue | undefined>()
  for (const [id, { records, value, before }] of keys) {
    added.push(...records.filter((row) => !before.records.includes(row)))
    replaced.push(...before.records.flatMap((row) => (records.includes(row) ? [] : row.id)))
    if (value !== before.value) values.set(id, value)
  }
  await writeRows(db, replaced, added, values)
}

/** Deletes and stores records, then stores the values, deleting those that are undefined. */
export async function writeRows(
  db: ChatDatabase,
  deleted: string[],
  stored: CollectionRecord[],
  values: ReadonlyMap<string, CollectionValue | undefined>,
): Promise<void> {
  const set = [...values.values()].filter((value) => value !== undefined)
  const removed = [...values.keys()].filter((id) => !values.get(id))
  if (deleted.length) await db.collectionRecords.bulkDelete(deleted)
  if (stored.length) await db.collectionRecords.bulkPut(stored)
  if (removed.length) await db.collectionValues.bulkDelete(removed)
  // Runs even if empty: Dexie loses the transaction across awaits that make no call to it.
  const groups = set.length ? inGroups(set, MAX_REPORTED_ROWS) : [[]]
  await Promise.all(groups.map((group) => db.collectionValues.bulkPut(group)))
}

const rejected = (reason: Refusal): RecordOutcome => ({ outcome: 'rejected', reason })

const isKept = ({ outcome }: RecordOutcome): boolean =>
  outcome === 'applied' || outcome === 'stored' || outcome === 'pending'

const authorOf = (row: CollectionRecord | CollectionPendingRow): string =>
  'record' in row ? row.record.author : row.author

export const placeId = ({ owner, name }: CollectionPlace): string => `${owner}\0${name}`

const keyId = ({ chatId, owner, name, record }: IncomingRecord): string =>
  valueId(chatId, owner, name, record.key)
