import { plainCopy } from '@/base/plain-copy'
import {
  buildDeclarationEvent,
  buildValueEvent,
  type DeclarationFields,
  parseValue,
  type ValueFields,
  withClockOffset,
} from '@/protocol/events/collection-events'
import { bindEnvelope } from '@/protocol/events/envelope'
import type { TransportEnvelope } from '@/protocol/types'
import { checkDeclaration, writeVerdict } from '../rules/fold'
import { isCollectionName } from '../rules/kinds'
import { bindingTimeFor, DAY_MICROS } from '../rules/records'
import { applyRecords, judgeRecord } from './apply-records'
import type { CollectionPlace, CollectionServiceDeps } from './deps'
import { changeCollections, readFold, recordsOfKey } from './tables'

/** A write or declaration that was refused. The message is exactly the reason's code. */
export class CollectionRefusedError extends Error {
  override name = 'CollectionRefusedError'
}

/**
 * Checks, seals and stores our record, and returns its envelope for sending. `setAt` (µs) dates the
 * record back to when its value was set, so that it cannot override a later change, even one that
 * has not arrived here yet.
 */
export async function sealWrite(
  deps: CollectionServiceDeps,
  chatId: string,
  fields: ValueFields,
  setAt?: number,
): Promise<TransportEnvelope> {
  const { db } = deps
  const { owner, name, key } = fields
  const place = { chatId, owner, name }
  const author = (await deps.ownDid(chatId, owner)) || refuse('no_identity')
  const roles = await deps.roleAt(chatId)
  const now = deps.now()
  const [fold, earlier] = await Promise.all([
    readFold(db, place, roles, now),
    recordsOfKey(db, place, key),
  ])
  const newest = Math.max(0, ...earlier.map((row) => row.ts))
  if (setAt !== undefined && setAt <= newest) refuse('outdated')
  // The others would refuse a record from before the author had a seat.
  const hasSeatAt = (at: number) =>
    roles.levelAt(author, at - (deps.clockOffset(now, chatId) ?? 0)) !== undefined
  const writtenAt = setAt && hasSeatAt(setAt) ? Math.min(setAt, now) : now
  const ts = bindingTimeFor(writtenAt, newest, fold.declaredAt(now))
  const id = deps.newId()
  const event = withClockOffset(buildValueEvent(author, fields), deps.clockOffset(now, chatId))
  // The copy through JSON is what the other members will read, and it holds no reactive proxy.
  const received = bindEnvelope(plainCopy(event), { chatId, id, ts })
  const { record } = parseValue(id, received) ?? refuse('bad_record')
  const refusal = judgeRecord(fold, record, roles)
  if (refusal) refuse(refusal === 'pending' ? 'no_collection' : refusal)
  if (!(await deps.mayPublish(chatId, event))) refuse('not_allowed')

  const transport = await deps.seal(event, chatId, id, ts)
  const envelope = JSON.stringify(transport)
  const incoming = { ...place, id, record, envelope, isOwn: true as const }
  const [result] = await changeCollections(db, () => applyRecords({ db, roles, now }, [incoming]))
  if (result?.outcome === 'rejected') refuse(result.reason)
  return transport
}

export async function mayWrite(
  deps: CollectionServiceDeps,
  place: CollectionPlace,
): Promise<boolean> {
  const { chatId, owner, name } = place
  const author = await deps.ownDid(chatId, owner)
  if (!author || !isCollectionName(name)) return false
  const roles = await deps.roleAt(chatId)
  const time = ownTime(deps, chatId)
  const fold = await readFold(deps.db, place, roles, time.ts)
  const { verdict } = writeVerdict(fold, { author, ...time }, roles.levelAt)
  if (verdict !== 'apply' || !fold.current.exists) return false
  return deps.mayPublish(chatId, buildValueEvent(author, { owner, name, key: '', body: {} }))
}

export type OwnDeclaration = Omit<DeclarationFields, 'owner'> & { owner?: string | undefined }

export async function declare(
  deps: CollectionServiceDeps,
  chatId: string,
  fields: OwnDeclaration,
): Promise<void> {
  const sender = (await deps.ownDid(chatId, fields.owner)) || refuse('no_identity')
  const { name: c, description: d, del } = fields
  const owner = fields.owner || sender
  const roles = await deps.roleAt(chatId)
  const { ts: now, seatTs } = ownTime(deps, chatId)
  // The later declaration wins, and the last one may come from a device whose clock is ahead of ours. Members ignore
  // what an admin dates more than a day ahead.
  const fold = await readFold(deps.db, { chatId, owner, name: c }, roles, now)
  const sat = bindingTimeFor(now, fold.declaredAt(now + DAY_MICROS))
  const fault = checkDeclaration({ sender, o: owner, c, sat, seatTs, d, del }, roles.levelAt)
  if (fault) refuse(fault)
  const event = buildDeclarationEvent(sender, { ...fields, owner })
  if (!(await deps.mayPublish(chatId, event))) refuse('not_allowed')
  // The database cannot store a reactive proxy, which the description may be.
  await deps.publishDeclaration(plainCopy(event), chatId, sat)
}

function ownTime(deps: CollectionServiceDeps, chatId: string): { ts: number; seatTs: number } {
  const ts = deps.now()
  return { ts, seatTs: ts - (deps.clockOffset(ts, chatId) ?? 0) }
}

function refuse(code: string): never {
  throw new CollectionRefusedError(code)
}
