import { logError } from '@/base/errors'
import { perOwner } from '@/base/per-owner'
import { RecentMap } from '@/base/recent-map'
import { TrustLevel } from '@/protocol/codes'
import type { MessageView } from '@/protocol/types'
import type { RawEventRow } from '@/storage/schema'
import type { ChatContext } from '../../chat-context'
import type { Job } from '../../locks'
import { notifyMembershipListeners } from '../../membership/handle-membership-change'
import { restoreKeyEpochs } from '../../rotation/epochs'
import type { IncomingReceipt } from '../../signals/receipts'
import { countLateMessages, type LateSearch } from '../../signals/unread-after-history'
import { erasedStays } from '../apply/apply-message'
import { affectsMembership } from '../apply/verified-event'
import { isChatStored, withStorageFullWarning } from '../event-log'
import { decodeLoggedEvents, type LoggedEvent, type WaitingEvent } from '../logged-events'
import { sortForApply } from '../slices'
import { newSide, verifyAndPrepare } from './prepare-event'
import { writeSide } from './write-slice'

export interface Batch extends LateSearch {
  context: ChatContext
  chatId: string
  /** The events that sync has just received, by id. Those in an arrival are not logged yet. */
  received: ReadonlyMap<string, RawEventRow>
  /** Jobs that need the lock or the network. They run after the last slice. */
  later: Job[]
  receipts: IncomingReceipt[]
  /** The number of applied events that affected the chat's members, keys or class. */
  foldTouched: number
  leftUnapplied: boolean
}

/**
 * Decrypts and verifies new messages before their turn, without the chat's lock. Returns those that
 * passed. The others are logged and tried again under the lock. So are those that are edited or deleted
 * in the same slice, or they would be shown as they were before.
 */
export async function openArrived(
  { context, chatId, received }: Batch,
  ids: readonly string[] = [],
): Promise<LoggedEvent[]> {
  const { arrivingEvents } = context.db
  const isChange = (row?: RawEventRow) => row?.envelopeType === 'E' || row?.envelopeType === 'D'
  const rows = ids.flatMap((id) => {
    const row = received.get(id)
    return row && (arrivingEvents.has(id) || isChange(row)) ? row : []
  })
  try {
    const { events } = await decodeLoggedEvents(context, chatId, rows)
    const changed = new Set(
      events.flatMap(({ row, metadata }) => (isChange(row) ? metadata.t : [])),
    )
    return events.filter(
      ({ row, metadata, verdict }) =>
        metadata.T === 'M' && verdict.level === TrustLevel.VERIFIED && !changed.has(row.id),
    )
  } catch (error) {
    console.warn('[ChatService] New messages are logged before they are decrypted:', error)
    return []
  }
}

/** Writes new messages to the log and the timeline together, and returns their timeline rows. */
async function addArrived(
  context: ChatContext,
  opened: readonly LoggedEvent[],
): Promise<MessageView[]> {
  const { arrivingEvents } = context.db
  const side = newSide()
  for (const event of opened)
    if (arrivingEvents.has(event.row.id)) await verifyAndPrepare(context, event, side)
  const entries = side.messages
  if (!entries.length) return []
  const ids = entries.map(({ logged }) => logged.id)
  let added: MessageView[]
  try {
    const options = { source: 'sync', areNew: true } as const
    added = await withStorageFullWarning(() => context.db.persistMessages(entries, options))
  } catch (error) {
    // One of them may have come live in the meantime.
    console.log('[ChatService] New messages are logged before they are applied:', error)
    return []
  }
  arrivingEvents.delete(ids)
  for (const id of ids) if (context.quarantine.has(id)) await context.quarantine.handOverToLog(id)
  return added
}

/**
 * The edits and deletions that cannot be applied yet, by message. Usually, their sender is not known as a member yet.
 * They are tried again together with the message, or it would be shown as it was before.
 */
const waitingChangesOf = perOwner<ChatContext, RecentMap<string, readonly string[]>>(
  () => new RecentMap(1000),
)

export async function applySlice(
  batch: Batch,
  ids: readonly string[],
  opened: readonly LoggedEvent[],
): Promise<void> {
  const { context, chatId, received } = batch
  const changes = waitingChangesOf(context)
  const added = await addArrived(
    context,
    opened.filter(({ row }) => !changes.has(row.id)),
  )
  const addedIds = new Set(added.map(({ id }) => id))
  const left = ids.filter((id) => !addedIds.has(id))
  // `addArrived` writes nothing to a deleted chat, so only the remaining events need this check.
  if (left.length && !(await isChatStored(context, chatId)))
    return dropArrived(context, chatId, left)
  await context.db.logArrived(left.flatMap((id) => received.get(id) ?? []))
  const leftChanges = left.flatMap((id) => changes.get(id) ?? [])
  const pending = await pendingAmong(context, chatId, [...new Set([...left, ...leftChanges])])
  if (pending.length) await applyPending(batch, pending)
  // This must not wait until the lock is released. Live messages are applied then, and once the user has read
  // one of them, nothing tells that these were not here yet.
  const applied = pending.flatMap(({ id }) => received.get(id) ?? [])
  await countLateMessages(context, chatId, applied, added, batch).catch(
    logError('[ChatService] Late messages not counted:'),
  )
}

async function applyPending(batch: Batch, pending: readonly RawEventRow[]): Promise<void> {
  const { context, chatId } = batch
  let rows = pending
  console.log(`[ChatService] Processing ${rows.length} synced events for ${chatId}`)
  await handOverArrivedFromLog(context, rows)

  const hasRotations = rows.some(({ envelopeType }) => envelopeType === 'CK')
  const before = batch.foldTouched
  let waiting: WaitingEvent[] = []
  // Repeat while there is progress: an event may supply the inviter, key or chat class that another
  // one is waiting for.
  for (let madeProgress = true; madeProgress && rows.length; rows = waiting.map(({ row }) => row)) {
    const touched = batch.foldTouched
    waiting = await applyOnce(batch, rows)
    const restored = hasRotations && (await restoreKeys(context, chatId))
    madeProgress = batch.foldTouched > touched || Boolean(restored)
  }
  for (const each of waiting) warnOnce(context, each)
  if (waiting.length) batch.leftUnapplied = true
  if (batch.foldTouched > before) notifyMembershipListeners(context, chatId)
}

/** Deletes events that arrived while their chat was being deleted. */
async function dropArrived(
  context: ChatContext,
  chatId: string,
  ids: readonly string[],
): Promise<void> {
  const { db } = context
  await db.arrivals.where({ chatId }).delete()
  // The sender may have named events of another chat.
  const rows = await pendingAmong(context, chatId, ids)
  await db.deleteRawEventsTracked(rows.map(({ id }) => id))
}

/** Ids of waiting events already warned about. They are retried often, but logged only once. */
const warnedOf = perOwner<ChatContext, Set<string>>(() => new Set())

function warnOnce(context: ChatContext, { row: { id }, why }: WaitingEvent): void {
  const ids = warnedOf(context)
  if (!why || ids.has(id)) return
  ids.add(id)
  console.warn(why)
}

/**
 * Loads the events that are still pending. The lock's previous holder may have applied or deleted
 * some.
 */
async function pendingAmong(
  { db }: ChatContext,
  chatId: string,
  ids: readonly string[],
): Promise<RawEventRow[]> {
  const stored = ids.length ? await db.rawEvents.bulkGet([...ids]) : []
  const pending = stored.flatMap((row) => (row?.chatId === chatId && !row.materialized ? row : []))
  return [...db.keptByRetention(pending)]
}

async function handOverArrivedFromLog(
  { quarantine }: ChatContext,
  rows: readonly RawEventRow[],
): Promise<void> {
  for (const { id } of rows) if (quarantine.has(id)) await quarantine.handOverToLog(id)
}

const restoreKeys = (context: ChatContext, chatId: string): Promise<number | void> =>
  restoreKeyEpochs(context, chatId).catch(
    logError(`[ChatService] Размотка эпох после партии ${chatId.slice(-12)} не удалась:`),
  )

/** Makes one pass over the rows and returns the events that could not be applied yet. */
async function applyOnce(batch: Batch, rows: readonly RawEventRow[]): Promise<WaitingEvent[]> {
  const { context, chatId } = batch
  const { events, waiting } = await decodeLoggedEvents(context, chatId, rows)
  const inOrder = sortForApply(events)
  const first = inOrder.findIndex(({ metadata }) => !affectsMembership(metadata))
  const end = first < 0 ? inOrder.length : first
  const erased = end ? await erasedStays(context, chatId) : []
  // Membership events are written first, because the other events are checked against them.
  for (const part of [inOrder.slice(0, end), inOrder.slice(end)]) {
    const side = newSide()
    for (const event of part) {
      const left = await verifyAndPrepare(context, await verifyInTurn(context, event), side)
      if (!left) continue
      waiting.push(left)
      noteWaitingChange(context, event)
    }
    const unwritten = new Set(await writeSide(context, chatId, side, erased))
    batch.receipts.push(...side.receiptItems)
    for (const { row } of part) if (unwritten.has(row.id)) waiting.push({ row })
    for (const id of side.touched) if (!unwritten.has(id)) batch.foldTouched++
  }
  noteUnverified(context, rows, waiting)
  return waiting
}

function noteWaitingChange(context: ChatContext, { row, metadata }: LoggedEvent): void {
  const { T: type, t: messageId } = metadata
  if (!['E', 'D'].includes(type) || typeof messageId !== 'string') return
  const changes = waitingChangesOf(context)
  const known = changes.get(messageId) ?? []
  if (!known.includes(row.id)) changes.set(messageId, [...known, row.id])
}

/**
 * Verifies a membership event again if its sender was unknown when the slice was decoded. The sender's
 * join may have been applied since. If the event waited for the next pass, it would be judged by later
 * ones: an invite by the inviter's removal, or a join by an invite mode from before the chat was closed.
 */
async function verifyInTurn({ verifier }: ChatContext, event: LoggedEvent): Promise<LoggedEvent> {
  const { transport, metadata, verdict: first } = event
  if (first.level !== TrustLevel.SUSPICIOUS || !affectsMembership(metadata)) return event
  const verdict = await verifier.verify(metadata, transport, {
    skipEphemeral: true,
    wasEncrypted: true,
  })
  return verdict.level === TrustLevel.VERIFIED ? { ...event, verdict } : event
}

function noteUnverified(
  { db: { unverifiedEvents } }: ChatContext,
  rows: readonly RawEventRow[],
  waiting: readonly WaitingEvent[],
): void {
  // A row without a sync time was written by this device, and nothing may replace it.
  const failed = waiting.filter(({ row, why }) => why && row.syncedAt)
  const ids = new Set(failed.map(({ row }) => row.id))
  for (const { id } of rows) if (!ids.has(id)) unverifiedEvents.delete(id)
  for (const { row, isUnverified } of failed) unverifiedEvents.add(row, !isUnverified)
}
