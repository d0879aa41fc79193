import { isNeverLoggedType } from '@/protocol/codes'
import type { MessageView } from '@/protocol/types'
import type { ReactionItem } from '@/storage/messages/reactions'
import type { RawEventRow } from '@/storage/schema'
import type { TimelineEntry } from '@/storage/messages/timeline'
import type { ChatContext } from '../context'
import type { Job } from '../locks'
import { restoreKeyEpochs } from '../rotation/epochs'
import {
  foldMembershipPeriods,
  membershipEventFromMessage,
  membershipEventsOf,
} from '../rosters/periods'
import type { ChatFeature, PromiseVerdict } from '../membership/promises'
import type { IncomingReceipt } from '../signals/receipts'
import { refusedSignal } from '../signals/verdicts'
import { applyLogged, messageIn, reactionIn, receiptIn, touchesMembership } from './apply'
import { writingReceived } from './log'
import { type LoggedEvent, openLogged, refusalOf, type WaitingEvent } from './logged'
import {
  catchUpWithMembership,
  hasLine,
  isIntroduction,
  isMembershipMessage,
  judgeMembership,
  type Outcome,
  tellMembership,
} from './messages'
import { inApplyOrder, splitSyncSlices } from './slices'
import { violatesStrictBinding } from './verify'

// ── A batch: slices under the chat's lock, then once what follows from all of them ──

interface Batch {
  context: ChatContext
  chatId: string
  /** What needs the lock or the network, for the time after the last slice. */
  later: Job[]
  /** How many applied events told of the chat's members, keys or class. */
  foldTouched: number
  leftUnapplied: boolean
}

/** Applies logged events of a chat, without notices and ringing. */
export const handleSyncedEvents = (
  context: ChatContext,
  chatId: string,
  rows: readonly RawEventRow[],
): Promise<void> =>
  applySlices(
    context,
    chatId,
    splitSyncSlices(rows).map((slice) => slice.map(({ id }) => id)),
  )

/** Applies logged events by their ids. Live ones of the chat have their turn between the slices. */
export async function applySlices(
  context: ChatContext,
  chatId: string,
  slices: readonly (readonly string[])[],
): Promise<void> {
  const batch: Batch = { context, chatId, later: [], foldTouched: 0, leftUnapplied: false }
  const { later } = batch
  const leave = enter(context, chatId)
  try {
    for (const ids of slices)
      await context.locks.withLiveChatLock(chatId, () => applySlice(batch, ids), { later })
  } finally {
    leave()
    afterSyncedBatch(batch)
  }
}

/** Nobody waits for what follows: it may need the network, or the lock that its caller wants next. */
function afterSyncedBatch({ context, chatId, later, foldTouched, leftUnapplied }: Batch): void {
  if (leftUnapplied) context.seatWaits.noteLogWaiting(chatId)
  if (foldTouched) {
    later.push(() => context.settleKeyRotationLater(chatId))
    later.push(() => catchUpWithMembership(context, chatId))
  }
  void context.locks.runJobs(chatId, later)
}

/** The chats of the batches that are being applied. */
const underWay = new WeakMap<ChatContext, string[]>()

function enter(context: ChatContext, chatId: string): () => void {
  const chats = underWay.get(context) ?? []
  underWay.set(context, chats)
  chats.push(chatId)
  return () => void chats.splice(chats.indexOf(chatId), 1)
}

/** Whether more of a chat's history is on its way: a key that seems to be missing may be in it. */
export const isCatchingUp = (context: ChatContext, chatId: string): boolean =>
  Boolean(underWay.get(context)?.includes(chatId)) ||
  context.ports.sync.sessionOf(chatId)?.hasOpenRequest === true

// ── A slice ──

async function applySlice(batch: Batch, ids: readonly string[]): Promise<void> {
  const { context, chatId } = batch
  let rows = await pendingAmong(context, chatId, ids)
  if (!rows.length) return
  console.log(`[ChatService] Processing ${rows.length} synced events for ${chatId}`)
  await handOverArrivedFromLog(context, rows)

  const hasRotations = rows.some(({ envelopeType }) => envelopeType === 'CK')
  const before = batch.foldTouched
  let waiting: WaitingEvent[] = []
  // Each event may be what another one waits for: its inviter, its key or the class of the chat.
  for (let hasNews = true; hasNews && rows.length; rows = waiting.map(({ row }) => row)) {
    const touched = batch.foldTouched
    waiting = await applyOnce(batch, rows)
    const restored = hasRotations ? await restoreKeys(context, chatId) : 0
    hasNews = batch.foldTouched > touched || restored > 0
  }
  for (const each of waiting) tellOnce(context, each)
  if (waiting.length) batch.leftUnapplied = true
  if (batch.foldTouched > before) tellMembership(context, chatId)
}

/** The waiting events of which the console was told. They are tried again with every change. */
const told = new WeakMap<ChatContext, Set<string>>()

function tellOnce(context: ChatContext, { row: { id }, why }: WaitingEvent): void {
  const ids = told.get(context) ?? new Set<string>()
  told.set(context, ids)
  if (!why || ids.has(id)) return
  ids.add(id)
  console.warn(why)
}

/** Whoever held the lock before may have applied or erased some of them. */
async function pendingAmong(
  { db }: ChatContext,
  chatId: string,
  ids: readonly string[],
): Promise<RawEventRow[]> {
  const stored = await db.rawEvents.bulkGet([...ids])
  const pending = stored.flatMap((row) => (row?.chatId === chatId && !row.materialized ? row : []))
  return [...db.keptByRetention(pending)]
}

async function handOverArrivedFromLog(
  { quarantine }: ChatContext,
  rows: readonly RawEventRow[],
): Promise<void> {
  for (const { id } of rows) if (quarantine.has(id)) await quarantine.handOverToLog(id)
}

const restoreKeys = (context: ChatContext, chatId: string): Promise<number> =>
  restoreKeyEpochs(context, chatId).catch((error: unknown) => {
    const name = chatId.slice(-12)
    console.error(`[ChatService] Размотка эпох после партии ${name} не удалась:`, error)
    return 0
  })

/** What the events of a slice have in common, and what is written for all of them at once. */
interface SyncBatchSide {
  signalVerdicts: Map<ChatFeature, PromiseVerdict>
  messages: (TimelineEntry & { logged: RawEventRow })[]
  reactions: ReactionItem[]
  receiptItems: IncomingReceipt[]
  /** Events that are done without leaving anything to show. */
  done: string[]
  /** Applied events after which others may be judged anew. */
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

/** Answers the events that have to stay in the log. */
async function applyOnce(batch: Batch, rows: readonly RawEventRow[]): Promise<WaitingEvent[]> {
  const { context, chatId } = batch
  const { events, waiting } = await openLogged(context, chatId, rows)
  const inOrder = inApplyOrder(events)
  const first = inOrder.findIndex(({ metadata }) => !touchesMembership(metadata))
  const end = first < 0 ? inOrder.length : first
  // Who sat in the chat, and when, has to be written before the others are judged by it.
  for (const part of [inOrder.slice(0, end), inOrder.slice(end)]) {
    const side = newSide()
    for (const event of part) {
      const left = await take(context, event, side)
      if (left) waiting.push(left)
    }
    const unwritten = new Set(await writeSide(context, chatId, side))
    for (const { row } of part) if (unwritten.has(row.id)) waiting.push({ row })
    for (const id of side.touched) if (!unwritten.has(id)) batch.foldTouched++
  }
  return waiting
}

async function take(
  context: ChatContext,
  event: LoggedEvent,
  side: SyncBatchSide,
): Promise<WaitingEvent | undefined> {
  const { row, metadata } = event
  try {
    if (await isRefusedForGood(context, event, side)) return undefined
    const why = await refusalOf(context, event)
    if (why) return { row, why }
    const outcome = await prepareSyncEvent(context, event, side)
    if (outcome === 'applied' && touchesMembership(metadata)) side.touched.add(row.id)
    return outcome === 'waiting' ? { row } : undefined
  } catch (error) {
    console.error('[ChatService] Failed to process synced event:', row.id, error)
    return { row }
  }
}

async function isRefusedForGood(
  context: ChatContext,
  { row: { id, chatId }, metadata }: LoggedEvent,
  { done }: SyncBatchSide,
): Promise<boolean> {
  if (await violatesStrictBinding(context, chatId, metadata)) {
    console.warn(
      `[ChatService] Rejected synced envelope ${id} (${metadata.T}): строгий чат, событие без подписанных копий`,
    )
    done.push(id)
    return true
  }
  return pruneIfNotLogged(context, id, metadata.T)
}

/** Takes an event out of the log that has no place there. */
async function pruneIfNotLogged({ db }: ChatContext, id: string, type: string): Promise<boolean> {
  if (!isNeverLoggedType(type)) return false
  console.warn(
    `[ChatService] Эфемерное событие в журнале — удаляю: тип=${type} id=${id.slice(-12)}`,
  )
  await db.deleteRawEventsTracked([id])
  return true
}

// ── One event ──

const SIGNALS: ReadonlyMap<string, ChatFeature> = new Map([
  ['RC', 'reactions'],
  ['RX', 'reactions'],
  ['RR', 'readReceipts'],
])

/** Applies an event as the live road does, or puts it to what its slice writes at once. */
async function prepareSyncEvent(
  context: ChatContext,
  event: LoggedEvent,
  side: SyncBatchSide,
): Promise<Outcome> {
  const { row, metadata } = event
  const feature = SIGNALS.get(metadata.T)
  if (feature) return prepareSignal(context, event, feature, side)

  const message = messageIn(event)
  if (message === null)
    console.warn(`[ChatService] Конверт не превратился в сообщение: тип=${metadata.T}`)
  if (!message) return applyLogged(context, event, row, 'history', message)
  if (isMembershipMessage(message)) {
    const { accepted, retryable } = await judgeMembership(context, message, 'history')
    if (!accepted && retryable) return 'waiting'
    if (!accepted) {
      side.done.push(row.id)
      return 'refused'
    }
  }
  side.messages.push({ message, logged: row })
  return 'applied'
}

async function prepareSignal(
  context: ChatContext,
  event: LoggedEvent,
  feature: ChatFeature,
  side: SyncBatchSide,
): Promise<Outcome> {
  const { id, chatId } = event.row
  const refused = await refusedSignal(context, chatId, feature, id, side.signalVerdicts)
  if (refused === 'wait') return 'waiting'
  const reaction = refused || feature !== 'reactions' ? undefined : reactionIn(event)
  if (reaction) side.reactions.push(reaction)
  else side.done.push(id)
  if (!refused && feature === 'readReceipts') side.receiptItems.push(receiptIn(event))
  return refused ? 'refused' : 'applied'
}

// ── Writing ──

/** Answers the ids of events that could not be written. */
async function writeSide(
  context: ChatContext,
  chatId: string,
  side: SyncBatchSide,
): Promise<string[]> {
  const { db, readReceiptService, state } = context
  const lines = await linesAmong(context, chatId, side)
  const rows: MessageView[] = []
  const write = async (some: typeof lines) =>
    rows.push(...(await writingReceived(() => db.persistMessages(some, { source: 'sync' }))))
  const lost = await writeAll(lines, write)
  const lostReactions = await writeAll(side.reactions, (some) => db.persistReactions(some))
  await readReceiptService.handleIncomingBatch(side.receiptItems)
  await db.markEventsMaterialized(side.done)

  if (lines.some(({ message }) => isMembershipMessage(message)))
    state.membershipPeriods.invalidate(chatId)
  listStored(context, chatId, lines, rows)
  return [...lost.map(({ logged }) => logged.id), ...lostReactions.map(({ eventId }) => eventId)]
}

/** The messages that the timeline tells of. */
async function linesAmong(
  { db }: ChatContext,
  chatId: string,
  { messages, done }: SyncBatchSide,
): Promise<SyncBatchSide['messages']> {
  const stays = messages.some(({ message }) => isIntroduction(message))
    ? foldMembershipPeriods([
        ...(await membershipEventsOf(chatId, db)),
        ...messages.flatMap(({ message }) => membershipEventFromMessage(message) ?? []),
      ])
    : []
  const lines = messages.filter(({ message }) => hasLine(message, stays))
  const shown = new Set(lines)
  for (const each of messages) if (!shown.has(each)) done.push(each.logged.id)
  return lines
}

/** Writes all at once. When that fails, it writes one by one, and answers those that are at fault. */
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
      console.error('[ChatService] Synced event not written:', error)
      return items
    }
  }
  const failed: Item[] = []
  for (const item of items) failed.push(...(await writeAll([item], write)))
  return failed
}

/** Lets the chat's list show what the timeline now says. */
function listStored(
  { state }: ChatContext,
  chatId: string,
  lines: readonly TimelineEntry[],
  rows: readonly MessageView[],
): void {
  const list = state.messageListRegistry.get(chatId)
  if (!list || !rows.length) return
  const said = new Set(lines.map(({ message }) => message.id))
  // Of older messages that were changed, only those show that are listed already.
  list.merge(rows.filter((row) => row.chatId === chatId && (said.has(row.id) || list.has(row.id))))
  list.trimUnseen()
}
