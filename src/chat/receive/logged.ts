/*
 * Takes pending rows of a chat's log through opening, judging and applying. `takeLogged` opens
 * them in slices, then judges and applies the rows of a slice one after another, so each is judged
 * by the state its predecessors left. What cannot be opened or is refused in judging is returned
 * as waiting, usually with a log line. Judging happens outside the chat's lock, so
 * `applyUnderLock` reads the row afresh before it changes anything.
 */
import {
  isGenesisEnvelope,
  isInviteEnvelope,
  isJoinEnvelope,
  isNeverLoggedType,
  TrustLevel,
} from '../../protocol/codes'
import { safeJsonParse } from '../../protocol/encoding'
import { isSelfKeyedEnvelope, readTransport } from '../../protocol/envelope'
import { errorMessageOf } from '../../protocol/errors'
import { computeChunkId } from '../../protocol/time'
import type { ProtocolEvent, TransportEnvelope } from '../../protocol/types'
import type { RawEventRow } from '../../storage/schema'
import type { ChatContext } from '../context'
import { acceptByChatForm } from '../membership/channels'
import { applyLogged, type CheckedEvent, touchesMembership } from './apply'
import { markApplied } from './log'
import type { Outcome } from './messages'
import { isSealed, openPacked, openSealed, type SealedEnvelope } from './opener'
import { admitJoin, violatesStrictBinding } from './verify'

/** So many envelopes are opened at once. */
const OPENED_AT_ONCE = 100

export interface TakenRows {
  /** Events that stay in the log, with the line that says why. */
  waiting: { row: RawEventRow; why?: string | undefined }[]
  /** Something was applied after which others may be judged anew. */
  hasNews: boolean
}

/** Opens, judges and applies events of a chat's log, in the order given. */
export async function takeLogged(
  context: ChatContext,
  chatId: string,
  rows: readonly RawEventRow[],
): Promise<TakenRows> {
  const taken: TakenRows = { waiting: [], hasNews: false }
  // With 250 rows the slices are 0–99, 100–199 and 200–249. A slice is opened only after the one
  // before it has been applied.
  for (let at = 0; at < rows.length; at += OPENED_AT_ONCE)
    for (const opened of await openRows(context, chatId, rows.slice(at, at + OPENED_AT_ONCE)))
      await takeRow(context, opened, taken)
  return taken
}

async function takeRow(
  context: ChatContext,
  { row, event, why }: OpenedRow,
  taken: TakenRows,
): Promise<void> {
  // A failure is confined to its row: the row is reported as waiting, and the loop in `takeLogged`
  // goes on with the next.
  try {
    // For an unopened row this object is truthy even when `why` is undefined, so the row always
    // leaves on the next line. That is what makes `event!` valid below.
    const refusal = event ? await refusalOf(context, event) : { why }
    if (refusal) return void taken.waiting.push({ row, ...refusal })
    const outcome = await applyUnderLock(context, event!)
    // An outcome of 'refused' is reported neither as waiting nor as news.
    if (outcome === 'waiting') taken.waiting.push({ row })
    if (outcome === 'applied' && touchesMembership(event!.metadata)) taken.hasNews = true
  } catch (error) {
    console.error('[ChatService] Failed to process synced event:', row.id, error)
    taken.waiting.push({ row })
  }
}

// ── Opening ──

interface LoggedEvent extends CheckedEvent {
  /**
   * Judging needs this: the chat's form is checked here only for encrypted events, and the
   * verifier is told as well.
   */
  wasEncrypted: boolean
}

interface OpenedRow {
  row: RawEventRow
  /** Nothing for one that cannot be opened now. */
  event?: LoggedEvent
  /**
   * Absent when the envelope opened but its content still has to wait, which is no failure worth a
   * line.
   */
  why?: string
}

async function openRows(
  context: ChatContext,
  chatId: string,
  rows: readonly RawEventRow[],
): Promise<OpenedRow[]> {
  // Keyed by the row and transport objects rather than by id, so two rows with the same id keep
  // separate results.
  const envelopes = new Map(rows.map((row) => [row, transportIn(row)]))
  const sealed: TransportEnvelope[] = []
  for (const transport of envelopes.values())
    if (transport && (await isSealed(context, transport))) sealed.push(transport)
  // Whom the person blocked is left out live. History is the chat's.
  const opened = await openSealed(context, chatId, sealed, () => false)
  // Results are matched by position, so `openSealed` must answer with one entry per envelope, in
  // the order given.
  const results = new Map(sealed.map((transport, at) => [transport, opened[at]!]))

  // `Promise.all` keeps the order of the rows however the unpacking finishes, and `takeLogged`
  // depends on that order.
  return Promise.all(
    rows.map(async (row) => {
      const transport = envelopes.get(row)
      if (!transport) return { row, why: skipped(row, 'Parse failed') }
      const result = results.get(transport)
      return result ? unsealed(row, transport, result) : unpacked(context, row, transport)
    }),
  )
}

function transportIn({ id, chatId, envelope }: RawEventRow): TransportEnvelope | undefined {
  try {
    const transport = readTransport(safeJsonParse(envelope))
    // The envelope must name the same id and chat as its row. Otherwise a row could be judged as
    // one event while the lock and the database lookup, which use the envelope's values, concern
    // another.
    return transport?.id === id && transport.c === chatId ? transport : undefined
  } catch {
    return undefined
  }
}

function unsealed(
  row: RawEventRow,
  transport: TransportEnvelope,
  opened: SealedEnvelope,
): OpenedRow {
  if (opened.error !== undefined) return { row, why: skipped(row, opened.error) }
  if (opened.contentWaits) return { row }
  const { metadata, content } = opened
  return { row, event: { transport, metadata, content, wasEncrypted: true } }
}

async function unpacked(
  context: ChatContext,
  row: RawEventRow,
  transport: TransportEnvelope,
): Promise<OpenedRow> {
  // Caught per row, because one rejection would fail the `Promise.all` in `openRows` and with it
  // the whole slice.
  try {
    const event = await openPacked(context, transport)
    if (event) return { row, event: { transport, ...event, wasEncrypted: false } }
    return { row, why: skipped(row, 'открытый канал: событие не принято правилом класса') }
  } catch (error) {
    return { row, why: skipped(row, errorMessageOf(error) ?? 'Parse failed') }
  }
}

const skipped = ({ id }: RawEventRow, why: string): string =>
  `[ChatService] Skipping failed event: ${id} ${why}`

// ── Judging: the checks of live events, but what fails them stays where it is ──

async function refusalOf(
  context: ChatContext,
  { transport, metadata, wasEncrypted }: LoggedEvent,
): Promise<{ why: string } | undefined> {
  const { id, c: chatId, ts } = transport
  const { T: type, S: sender, o: offset } = metadata
  const [chat, who] = [chatId.slice(-12), sender.slice(-12)]
  // Plain events skip this check. For them `openPacked` has already answered with nothing if they
  // were not accepted.
  if (wasEncrypted && !(await acceptByChatForm(context, chatId, metadata)))
    return { why: `[ChatService] Skipping failed event: ${id} канал: событие не от автора` }

  const options = { skipEphemeral: true, wasEncrypted }
  const { level, reason } = await context.verifier.verify(metadata, transport, options)
  if (level === TrustLevel.REJECTED)
    return { why: `[ChatService] Rejected synced envelope: ${reason}` }
  // Joins leave here with a judgement of their own, so neither the seat nor the suspicious
  // signature is tested below.
  if (isJoinEnvelope(metadata)) return refusalOfJoin(context, transport, metadata)
  if (isGenesisEnvelope(metadata) && !(await context.verifyGenesis(metadata, chatId)))
    return { why: `[ChatService] Rejecting invalid genesis in sync for chat: ${chatId}` }
  if (isInviteEnvelope(metadata)) await context.keys.envelopes.registerKeysFromInvite(metadata)

  // The sender's offset is taken off the envelope's time: 5000 with an offset of 200 gives 4800.
  // Without a numeric offset both times passed to the seat check are equal.
  const correctedTs = typeof offset === 'number' ? ts - offset : ts
  const { membershipPeriods } = context.state
  // Events that touch membership need no seat, and for them the lookup is not even made.
  const isSeated =
    touchesMembership(metadata) ||
    (await membershipPeriods.seatedForEvent(chatId, sender, ts, correctedTs, context.db))
  if (!isSeated)
    return {
      why: `[ChatService] Событие отложено: отправитель ещё не участник. chat=${chat} тип=${type} отправитель=${who}`,
    }
  // This holds for other events too, not just membership ones: a seated sender's message also
  // waits while its signature is suspicious. Events that carry their own key are exempt.
  if (level === TrustLevel.SUSPICIOUS && !isSelfKeyedEnvelope(metadata))
    return {
      why: `[ChatService] Членское событие ${id} (${type}) ждёт: ключ отправителя не подтвердил подпись — ${reason}`,
    }
  return undefined
}

async function refusalOfJoin(
  context: ChatContext,
  transport: TransportEnvelope,
  join: ProtocolEvent,
): Promise<{ why: string } | undefined> {
  const verdict = await admitJoin(context, transport, join)
  if (verdict.result === 'accept') return undefined
  const { reason } = verdict
  // A rejected join and one that waits for its inviter both end up in `waiting`. Only the line
  // differs.
  if (verdict.result === 'reject')
    return {
      why: `[ChatService] Rejecting synced J event: unauthorized sender=${join.S} (${reason})`,
    }
  const inviter = verdict.inviterDid?.slice(-12)
  return {
    why: `[ChatService] J ждёт места: ${reason ?? `приглашающий ${inviter} ещё не известен`}`,
  }
}

// ── Applying ──

function applyUnderLock(context: ChatContext, event: LoggedEvent): Promise<Outcome> {
  const { db, locks } = context
  const { transport, metadata } = event
  const { id, c: chatId } = transport
  return locks.withLiveChatLock(chatId, async () => {
    // The row read here, not the one that was opened, is what gets dated and applied.
    const row = await db.rawEvents.get(id)
    // Somebody else may have applied or erased it since.
    if (!row || row.materialized) return 'refused'
    if (await violatesStrictBinding(context, chatId, metadata)) {
      console.warn(
        `[ChatService] Rejected synced envelope ${id} (${metadata.T}): строгий чат, событие без подписанных копий`,
      )
      // Marked without being applied, so that a later pass stops at the `materialized` test above
      // instead of judging it again.
      await markApplied(context, id)
      return 'refused'
    }
    if (isNeverLoggedType(metadata.T)) {
      console.warn(
        `[ChatService] Эфемерное событие в журнале — удаляю: тип=${metadata.T} id=${id.slice(-12)}`,
      )
      // Such an event is removed rather than marked, and it is not applied.
      await db.deleteRawEventsTracked([id])
      return 'refused'
    }
    return applyLogged(context, event, datedByGenesis(row, metadata), 'history')
  })
}

/** The time of the founding is what the founder signed, not what the envelope says. */
function datedByGenesis(row: RawEventRow, event: ProtocolEvent): RawEventRow {
  // Only a genesis with a numeric `cat` that disagrees with the row is redated. `cat` is in
  // milliseconds and the row's timestamp in microseconds, so 1700000000000 becomes
  // 1700000000000000.
  const { cat } = event
  if (!isGenesisEnvelope(event) || typeof cat !== 'number' || row.timestamp === cat * 1000)
    return row
  const wallClockTime = new Date(cat)
  // The chunk id is derived from the time, so it has to change with it. The result is a copy, and
  // nothing is saved here.
  const chunkId = computeChunkId(row.chatId, row.streamType, wallClockTime)
  return { ...row, timestamp: cat * 1000, wallClockTime, chunkId }
}
