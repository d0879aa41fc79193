import { groupBy } from '@/base/group-by'
import type { CollectionPendingRow, CollectionRecord, CollectionValue } from '@/storage/schema'
import { type CollectionFold, foldDeclarations, supersededDeclarations } from '../rules/fold'
import { chunkOf, compareRecords, valueId } from '../rules/records'
import {
  applyRecords,
  judgeRecord,
  placeId,
  type RecordValidationContext,
  project,
  writeRows,
} from './apply-records'
import type { ChatRoles, CollectionPlace } from './deps'
import { readDeclarations, readFold, rowsIn, rowsOf } from './tables'

/**
 * Judges a collection's records again after its declarations or the chat's roles changed, so that
 * the result does not depend on what arrived first. Returns whether any record was dropped. Must
 * run inside `changeCollections`.
 */
export async function reconcile(
  context: RecordValidationContext,
  place: CollectionPlace,
): Promise<boolean> {
  const { db, roles, now } = context
  const declarations = await readDeclarations(db, place)
  const superseded = supersededDeclarations(declarations)
  if (superseded.length) await db.collectionDeclarations.bulkDelete(superseded.map(({ id }) => id))
  const fold = await readFold(db, place, roles, now)
  const records = (await rowsOf(db.collectionRecords, place).toArray()).sort(compareRecords)
  const dropped = new Set(records.filter((record) => isVoid(fold, record, roles)))
  const valid = records.filter((record) => !dropped.has(record))
  const kept = rechunk(fold, valid)
  const unchanged = new Set(kept)
  const read = new Set(records)
  await writeRows(
    db,
    records.flatMap((record) => (unchanged.has(record) ? [] : record.id)),
    kept.filter((record) => !read.has(record)),
    dropped.size || fold.cutoff ? await reproject(context, place, fold, valid, dropped) : new Map(),
  )
  const droppedPending = await retryPending(context, place, fold)
  return dropped.size > 0 || droppedPending
}

function isVoid(fold: CollectionFold, record: CollectionRecord, roles: ChatRoles): boolean {
  const refusal = judgeRecord(fold, record, roles)
  // A seat or declaration that we have not heard of yet proves nothing against a record.
  if (refusal === 'no_seat') return roles.knows(record.author)
  return refusal !== undefined && refusal !== 'pending'
}

/**
 * Returns the chat's collections that have to be reconciled because its roles changed. Any member can
 * create thousands, so this reads them all at once.
 */
export async function findMisjudged(
  { db, roles, now }: RecordValidationContext,
  chatId: string,
): Promise<CollectionPlace[]> {
  const [records, waiting, declared] = await Promise.all([
    rowsIn(db.collectionRecords, chatId),
    rowsIn(db.collectionPending, chatId),
    rowsIn(db.collectionDeclarations, chatId),
  ])
  const [recordsOf, waitingOf, declaredOf] = [
    groupBy(records, placeId),
    groupBy(waiting, placeId),
    groupBy(declared, placeId),
  ]
  const places = new Map([...records, ...waiting].map((row) => [placeId(row), row]))
  return [...places].flatMap(([id, { owner, name }]) => {
    const declarations = declaredOf.get(id)?.map(({ declaration }) => declaration) ?? []
    const fold = foldDeclarations(owner, name, declarations, roles.levelAt, now)
    const days = fold.current.description?.p
    const isStale = (record: CollectionRecord) =>
      isVoid(fold, record, roles) || (days && record.chunk !== chunkOf(record.ts, days))
    const isReady = ({ record }: CollectionPendingRow) =>
      judgeRecord(fold, record, roles) !== 'pending'
    const isMisjudged = recordsOf.get(id)?.some(isStale) || waitingOf.get(id)?.some(isReady)
    return isMisjudged ? { chatId, owner, name } : []
  })
}

/** Keeps the newest of the sorted records for each key and chunk of the current size. */
function rechunk({ current }: CollectionFold, records: CollectionRecord[]): CollectionRecord[] {
  if (!current.description) return records
  const newest = new Map<string, CollectionRecord>()
  for (const record of records) {
    const chunk = chunkOf(record.ts, current.description.p)
    newest.set(`${chunk}\0${record.key}`, chunk === record.chunk ? record : { ...record, chunk })
  }
  return [...newest.values()]
}

/** Computes anew, from the remaining sorted records, the values that a void record had decided. */
async function reproject(
  { db }: RecordValidationContext,
  place: CollectionPlace,
  { cutoff, current: { description } }: CollectionFold,
  remaining: readonly CollectionRecord[],
  dropped: ReadonlySet<CollectionRecord>,
): Promise<Map<string, CollectionValue | undefined>> {
  const idOf = ({ key }: CollectionRecord) => valueId(place.chatId, place.owner, place.name, key)
  const droppedIds = new Set([...dropped].map(({ id }) => id))
  const values = new Map<string, CollectionValue | undefined>()
  for (const record of dropped) values.set(idOf(record), undefined)
  for (const { id, ts, recordId } of await rowsOf(db.collectionValues, place).toArray()) {
    if (ts < cutoff || droppedIds.has(recordId)) values.set(id, undefined)
    else values.delete(id)
  }
  for (const record of remaining) {
    const id = idOf(record)
    if (description && values.has(id) && !record.closed)
      values.set(id, project(description, values.get(id), record))
  }
  return values
}

/** Applies the records that waited for the declaration. Returns whether any was refused. */
async function retryPending(
  context: RecordValidationContext,
  place: CollectionPlace,
  fold: CollectionFold,
) {
  const { db, roles } = context
  const waiting = await rowsOf(db.collectionPending, place).toArray()
  const ready = waiting.filter(({ record }) => judgeRecord(fold, record, roles) !== 'pending')
  if (!ready.length) return false
  await db.collectionPending.bulkDelete(ready.map(({ id }) => id))
  return (await applyRecords(context, ready)).some(({ outcome }) => outcome === 'rejected')
}
