import { perOwner } from '@/base/per-owner'
import { logError } from '@/base/errors'
import { isGenesisEnvelope, isJoinEnvelope, isNeverLoggedType, TrustLevel } from '@/protocol/codes'
import { mergeEnvelope, relayTimeOf } from '@/protocol/events/envelope'
import type { MessageView } from '@/protocol/types'
import type { ReactionItem } from '@/storage/messages/reactions'
import type { RawEventRow } from '@/storage/schema'
import type { TimelineEntry } from '@/storage/messages/timeline'
import type { ChatContext } from '../chat-context'
import type { Job } from '../locks'
import { restoreKeyEpochs } from '../rotation/epochs'
import type { MembershipPeriod } from '../rosters/periods'
import { periodsWith, placeRefusedJoins } from '../rosters/place-joins'
import type { ChatFeature, PromiseVerdict } from '../membership/chat-promises'
import { notifyMembershipListeners } from '../membership/handle-membership-change'
import { isAfterOwnExclusion } from '../membership/own-exclusion'
import { closeNoticesOfDeleted } from '../signals/notices'
import type { IncomingReceipt } from '../signals/receipts'
import { refusedSignal } from '../signals/promise-verdicts'
import { updateUnreadAfterHistory } from '../signals/unread-after-history'
import { applyLoggedEvent } from './apply/apply'
import {
  affectsMembership,
  toReaction,
  toReadReceipt,
  toTimelineMessage,
} from './apply/verified-event'
import { isChatStored, withStorageFullWarning } from './event-log'
import {
  type LoggedEvent,
  decodeLoggedEvents,
  findApplyBlocker,
  type WaitingEvent,
} from './logged-events'
import {
  erasedStays,
  hasOtherGenesis,
  getsTimelineRow,
  isJoinMessage,
  reportKeeperAccess,
  isMembershipMessage,
  isPastExit,
  processMembershipMessage,
  type ApplyOutcome,
} from './apply/apply-message'
import { newestFirst, sortForApply, splitSyncSlices } from './slices'
import { isStrangersDeclaration, violatesStrictBinding } from './verify'

// ── Batches: each slice is applied under the chat's lock, follow-up work runs once at the end ──

interface Batch {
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
 * Applies events that came from sync, the newest first, because the user is waiting for them. They
 * trigger no notifications and no ringing.
 */
export async function handleSyncedEvents(
  context: ChatContext,
  chatId: string,
  rows: readonly RawEventRow[],
): Promise<void> {
  const arrivals = context.db.arrivingEvents.arrivalsOf(rows.map(({ id }) => id))
  try {
    const slices = newestFirst(splitSyncSlices(rows))
    const received = new Map(rows.map((row) => [row.id, row]))
    await applyEventSlices(
      context,
      chatId,
      slices.map((slice) => slice.map(({ id }) => id)),
      received,
    )
  } finally {
    await context.db.finishArrivals(arrivals)
  }
}

/** Applies events by id. The chat's lock is released between slices to let live events in. */
export async function applyEventSlices(
  context: ChatContext,
  chatId: string,
  slices: readonly (readonly string[])[],
  received: Batch['received'] = new Map(),
): Promise<void> {
  const later: Job[] = []
  const batch: Batch = {
    context,
    chatId,
    received,
    later,
    receipts: [],
    foldTouched: 0,
    leftUnapplied: false,
  }
  const leave = context.state.historyBatches.enter(chatId)
  try {
    let opening = openArrived(batch, slices[0])
    for (const [at, ids] of slices.entries()) {
      const opened = await opening
      const apply = () => applySlice(batch, ids, opened)
      const applied = context.locks.withLiveChatLock(chatId, apply, { later })
      // The first slice may bring the keys and members that the others are checked against.
      const isMessage = (id: string) => received.get(id)?.envelopeType === 'M'
      if (at === 0 && !ids.every(isMessage)) await applied
      opening = openArrived(batch, slices[at + 1])
      await applied
    }
  } finally {
    leave()
    afterSyncedBatch(batch)
  }
}

/**
 * Starts a batch's follow-up jobs without awaiting them: they may need the network, or the lock
 * that the caller takes next.
 */
function afterSyncedBatch(batch: Batch): void {
  const { context, chatId, received, later, receipts, foldTouched, leftUnapplied } = batch
  if (leftUnapplied) context.seatWaits.noteLogWaiting(chatId)
  if (foldTouched) {
    later.push(() => context.membershipChanges.checkKeyDue(chatId))
    later.push(() => context.membershipChanges.followUp(chatId))
  }
  // This job goes first, because the others may wait for the network. If the user reads a newer
  // message before it runs, the messages that arrived late count as read.
  later.unshift(() => updateUnreadAfterHistory(context, chatId, received.values(), receipts))
  void context.locks.runJobs(chatId, later)
}

/**
 * Whether a chat's history is still being requested or applied, so a missing key may yet arrive.
 */
export const isCatchingUp = (context: ChatContext, chatId: string): boolean =>
  context.state.historyBatches.isRunning(chatId) ||
  context.sync?.sessionOf(chatId)?.hasOpenRequest === true

// ── Messages that are not logged yet ──

/**
 * Decrypts and verifies new messages before their turn, without the chat's lock. Returns those that
 * passed. The others are logged and tried again under the lock. So are those that are edited or deleted
 * in the same slice, or they would be shown as they were before.
 */
async function openArrived(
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

/** Writes new messages to the log and the timeline together, and returns their ids. */
async function addArrived(
  context: ChatContext,
  opened: readonly LoggedEvent[],
): Promise<ReadonlySet<string>> {
  const { arrivingEvents } = context.db
  const side = newSide()
  for (const event of opened)
    if (arrivingEvents.has(event.row.id)) await verifyAndPrepare(context, event, side)
  const entries = side.messages
  if (!entries.length) return new Set()
  const ids = entries.map(({ logged }) => logged.id)
  try {
    const options = { source: 'sync', areNew: true } as const
    await withStorageFullWarning(() => context.db.persistMessages(entries, options))
  } catch (error) {
    // One of them may have come live in the meantime.
    console.log('[ChatService] New messages are logged before they are applied:', error)
    return new Set()
  }
  arrivingEvents.delete(ids)
  for (const id of ids) if (context.quarantine.has(id)) await context.quarantine.handOverToLog(id)
  return new Set(ids)
}

// ── Slices ──

async function applySlice(
  batch: Batch,
  ids: readonly string[],
  opened: readonly LoggedEvent[],
): Promise<void> {
  const { context, chatId, received } = batch
  if (!(await isChatStored(context, chatId))) return dropArrived(context, chatId, ids)
  const added = await addArrived(context, opened)
  const left = ids.filter((id) => !added.has(id))
  await context.db.logArrived(left.flatMap((id) => received.get(id) ?? []))
  let rows = await pendingAmong(context, chatId, left)
  if (!rows.length) return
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

/** State shared by the events of a slice, and the writes collected to be made in bulk. */
interface SyncBatchSide {
  signalVerdicts: Map<ChatFeature, PromiseVerdict>
  messages: (TimelineEntry & { logged: RawEventRow })[]
  reactions: ReactionItem[]
  receiptItems: IncomingReceipt[]
  /** Ids of events that only need to be marked as materialized. */
  done: string[]
  /** Ids of applied events that affected the chat's members, keys or class. */
  touched: Set<string>
}

const newSide = (): SyncBatchSide => ({
  signalVerdicts: new Map(),
  messages: [],
  reactions: [],
  receiptItems: [],
  done: [],
  touched: new Set(),
})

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
      if (left) waiting.push(left)
    }
    const unwritten = new Set(await writeSide(context, chatId, side, erased))
    batch.receipts.push(...side.receiptItems)
    for (const { row } of part) if (unwritten.has(row.id)) waiting.push({ row })
    for (const id of side.touched) if (!unwritten.has(id)) batch.foldTouched++
  }
  noteUnverified(context, rows, waiting)
  return waiting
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

async function verifyAndPrepare(
  context: ChatContext,
  event: LoggedEvent,
  side: SyncBatchSide,
): Promise<WaitingEvent | undefined> {
  const { row, transport, metadata, verdict } = event
  try {
    if (await pruneIfNotLogged(context, row.id, metadata.T)) return undefined
    const objection = await findIdObjection(context, event, side)
    if (objection) return { row, why: objection, isUnverified: true }
    const why = await findApplyBlocker(context, event)
    // A genesis and a join carry their own key, so their signature alone vouches for nothing.
    const isUnverified =
      verdict.level !== TrustLevel.VERIFIED ||
      isGenesisEnvelope(metadata) ||
      isJoinEnvelope(metadata)
    if (why) return { row, why, isUnverified }
    const time = relayTimeOf(metadata, transport.ts)
    if (!affectsMembership(metadata) && (await isAfterOwnExclusion(context, row.chatId, time)))
      return { row }
    const outcome = await prepareSyncEvent(context, event, side)
    if (outcome === 'applied' && affectsMembership(metadata)) side.touched.add(row.id)
    // Calls also need some events from the history. The exit of a member may reach us only there,
    // while this device still tries to restore their call. And only the offer says who has started
    // a call that rings: the heartbeats can come from anybody in it.
    if (outcome === 'applied' && ['CO', 'CX', 'CE'].includes(metadata.T))
      context.ports.calls?.handleEvent(row.chatId, mergeEnvelope(metadata, event.content), {
        arrival: 'history',
        sentAt: Math.round(row.timestamp / 1000),
      })
    return outcome === 'waiting' ? { row } : undefined
  } catch (error) {
    console.error('[ChatService] Failed to process synced event:', row.id, error)
    return { row }
  }
}

/**
 * Returns why an event has no claim to its id, or undefined. No signature ties a genesis or an
 * unbound event to an id, so anybody can repeat them under any.
 */
async function findIdObjection(
  context: ChatContext,
  { row: { id, chatId }, metadata }: LoggedEvent,
  { messages }: SyncBatchSide,
): Promise<string | undefined> {
  if (await violatesStrictBinding(context, chatId, metadata))
    return `[ChatService] Rejected synced envelope ${id} (${metadata.T}): строгий чат, событие без подписанных копий`
  if (await isStrangersDeclaration(context, chatId, metadata))
    return `[ChatService] Rejected synced envelope ${id}: a declaration by a stranger`
  if (!isGenesisEnvelope(metadata)) return undefined
  const isRepeated =
    messages.some(({ message }) => message.type === 'genesis') ||
    (await hasOtherGenesis(context, chatId, id))
  return isRepeated ? `[ChatService] Rejected synced envelope ${id}: a second genesis` : undefined
}

/** Deletes the event if its type must never be logged. Returns whether it did. */
async function pruneIfNotLogged({ db }: ChatContext, id: string, type: string): Promise<boolean> {
  if (!isNeverLoggedType(type)) return false
  console.warn(
    `[ChatService] Эфемерное событие в журнале — удаляю: тип=${type} id=${id.slice(-12)}`,
  )
  await db.deleteRawEventsTracked([id])
  return true
}

// ── Single events ──

const SIGNALS: ReadonlyMap<string, ChatFeature> = new Map([
  ['RC', 'reactions'],
  ['RX', 'reactions'],
  ['RR', 'readReceipts'],
])

/**
 * Adds a message, reaction or receipt to the slice's bulk writes. Applies other events directly.
 */
async function prepareSyncEvent(
  context: ChatContext,
  event: LoggedEvent,
  side: SyncBatchSide,
): Promise<ApplyOutcome> {
  const { row, metadata } = event
  const feature = SIGNALS.get(metadata.T)
  if (feature) return prepareSignal(context, event, feature, side)

  const message = toTimelineMessage(event)
  if (message === null)
    console.warn(`[ChatService] Конверт не превратился в сообщение: тип=${metadata.T}`)
  if (!message) return applyLoggedEvent(context, event, row, 'history', message)
  if (isMembershipMessage(message)) {
    const verdict = await processMembershipMessage(context, message, 'history')
    const { accepted, retryable } = verdict
    if (!accepted && retryable) return 'waiting'
    if (!accepted && !isPastExit(message, verdict)) {
      side.done.push(row.id)
      return 'refused'
    }
    if (isJoinMessage(message)) reportJoin(context, message)
  }
  reportKeeperAccess(context, message)
  side.messages.push({ message, logged: row })
  return 'applied'
}

/** One of the user's keepers may have joined while this device was away. */
function reportJoin({ ports }: ChatContext, { chatId, technicalData }: MessageView): void {
  const { avatarDid, avatarName } = technicalData ?? {}
  if (avatarDid)
    ports.keepers
      ?.onBotJoined(chatId, avatarDid, avatarName)
      .catch(logError('[ChatService] Keeper not completed:'))
}

async function prepareSignal(
  context: ChatContext,
  event: LoggedEvent,
  feature: ChatFeature,
  side: SyncBatchSide,
): Promise<ApplyOutcome> {
  const { id, chatId } = event.row
  const refused = await refusedSignal(context, chatId, feature, id, side.signalVerdicts)
  if (refused === 'wait') return 'waiting'
  const reaction = refused || feature !== 'reactions' ? undefined : toReaction(event)
  if (reaction) side.reactions.push(reaction)
  else side.done.push(id)
  if (!refused && feature === 'readReceipts') side.receiptItems.push(toReadReceipt(event))
  return refused ? 'refused' : 'applied'
}

// ── Bulk writes ──

/**
 * Performs the bulk writes collected for one part of a synced batch. Returns the ids of the events
 * that could not be written.
 */
async function writeSide(
  context: ChatContext,
  chatId: string,
  side: SyncBatchSide,
  erased: readonly MembershipPeriod[],
): Promise<string[]> {
  const { db, readReceiptService } = context
  const lines = await selectTimelineMessages(context, chatId, side, erased)
  const write = async (some: typeof lines) =>
    closeNoticesOfDeleted(
      await withStorageFullWarning(() => db.persistMessages(some, { source: 'sync' })),
    )
  const lost = await writeAll(lines, write)
  const lostReactions = await writeAll(side.reactions, (some) => db.persistReactions(some))
  await readReceiptService.handleIncomingBatch(side.receiptItems)
  await db.markEventsMaterialized(side.done)

  const members = lines.flatMap(({ message }) => (isMembershipMessage(message) ? message : []))
  if (members.length) await placeRefusedJoins(context, chatId, members)
  return [...lost.map(({ logged }) => logged.id), ...lostReactions.map(({ eventId }) => eventId)]
}

/** Returns the messages that belong in the timeline, and adds the ids of the others to `done`. */
async function selectTimelineMessages(
  context: ChatContext,
  chatId: string,
  { messages, done }: SyncBatchSide,
  erased: readonly MembershipPeriod[],
): Promise<SyncBatchSide['messages']> {
  const stays = [...erased]
  if (messages.some(({ message }) => isJoinMessage(message))) {
    const added = messages.map(({ message }) => message)
    stays.push(...(await periodsWith(context.db, chatId, added)))
  }
  const lines = messages.filter(({ message }) => getsTimelineRow(context, message, stays))
  const shown = new Set(lines)
  for (const each of messages) if (!shown.has(each)) done.push(each.logged.id)
  return lines
}

/**
 * Writes the items in bulk. If that fails, retries them one by one and returns those that still
 * fail.
 */
async function writeAll<Item>(
  items: Item[],
  write: (items: Item[]) => Promise<unknown>,
): Promise<Item[]> {
  if (!items.length) return []
  try {
    await write(items)
    return []
  } catch (error) {
    if (items.length === 1) {
      logError('[ChatService] Synced event not written:')(error)
      return items
    }
  }
  const failed: Item[] = []
  for (const item of items) failed.push(...(await writeAll([item], write)))
  return failed
}
