import {
  classifyStream,
  isGenesisEnvelope,
  isInviteEnvelope,
  isJoinEnvelope,
  TrustLevel,
} from '@/protocol/codes'
import { isSelfKeyedEnvelope, parseTransport, relayTimeOf } from '@/protocol/events/envelope'
import { errorMessageOf } from '@/base/errors'
import type { ProtocolEvent, TransportEnvelope, TrustVerdict } from '@/protocol/types'
import { placeInLog } from '@/storage/log/new-event-row'
import type { RawEventRow } from '@/storage/schema'
import type { ChatContext } from '../chat-context'
import { admitJoin } from '../membership/admit-join'
import { verifyGenesis } from '../membership/verify-genesis'
import { chatFormRule } from '../membership/channels'
import { type VerifiedEvent, affectsMembership } from './apply/verified-event'
import {
  isEncryptedEnvelope,
  decodePlainEnvelope,
  openSealed,
  type DecryptionResult,
} from './decrypt'
import { splitIntoBatches } from './slices'

interface OpenedEvent extends VerifiedEvent {
  row: RawEventRow
  wasEncrypted: boolean
}

/** A decrypted event from the log, with the verdict on its signature. */
export interface LoggedEvent extends OpenedEvent {
  verdict: TrustVerdict
}

/** An event that stays pending in the log, with an optional warning that explains why. */
export interface WaitingEvent {
  row: RawEventRow
  why?: string | undefined
  /** Set if the row is not proven authentic: it could be a forgery using a real event's id. */
  isUnverified?: boolean
}

/** The number of envelopes decrypted and verified at a time. */
const DECODE_BATCH_SIZE = 100

/**
 * Decrypts events from a chat's log and verifies their signatures.
 *
 * @param areApplied whether they have been applied already. In a channel, their authors may have lost the right to
 *   post since.
 */
export async function decodeLoggedEvents(
  context: ChatContext,
  chatId: string,
  rows: readonly RawEventRow[],
  { areApplied = false } = {},
): Promise<{ events: LoggedEvent[]; waiting: WaitingEvent[] }> {
  const events: LoggedEvent[] = []
  const waiting: WaitingEvent[] = []
  for (const piece of splitIntoBatches(rows, DECODE_BATCH_SIZE)) {
    const opened = await openRows(context, chatId, piece)
    const fitsForm = areApplied ? async () => true : chatFormRule(context, chatId)
    const checked = await Promise.all(opened.map((each) => check(context, each, fitsForm)))
    for (const each of checked)
      if ('metadata' in each) events.push(each)
      else waiting.push(each)
  }
  return { events, waiting }
}

async function openRows(
  context: ChatContext,
  chatId: string,
  rows: readonly RawEventRow[],
): Promise<(OpenedEvent | WaitingEvent)[]> {
  const envelopes = new Map(rows.map((row) => [row, transportIn(row)]))
  const sealed: TransportEnvelope[] = []
  for (const transport of envelopes.values())
    if (transport && (await isEncryptedEnvelope(context, transport))) sealed.push(transport)
  // The block list applies only to live events. Synced history is kept complete.
  const opened = await openSealed(context, chatId, sealed, () => false)
  const results = new Map(sealed.map((transport, at) => [transport, opened[at]!]))

  return Promise.all(
    rows.map(async (row) => {
      const transport = envelopes.get(row)
      if (!transport) return skipped(row, 'Parse failed')
      const result = results.get(transport)
      return result ? unsealed(row, transport, result) : unpacked(context, row, transport)
    }),
  )
}

function transportIn({ id, chatId, envelope }: RawEventRow): TransportEnvelope | undefined {
  const transport = parseTransport(envelope)
  return transport?.id === id && transport.c === chatId ? transport : undefined
}

function unsealed(
  row: RawEventRow,
  transport: TransportEnvelope,
  opened: DecryptionResult,
): OpenedEvent | WaitingEvent {
  if (opened.error !== undefined) return skipped(row, opened.error)
  if (opened.contentWaits) return { row }
  const { metadata, content } = opened
  return { row, transport, metadata, content, wasEncrypted: true }
}

async function unpacked(
  context: ChatContext,
  row: RawEventRow,
  transport: TransportEnvelope,
): Promise<OpenedEvent | WaitingEvent> {
  try {
    const event = await decodePlainEnvelope(context, transport)
    if (event) return { row, transport, ...event, wasEncrypted: false }
    return skipped(row, 'открытый канал: событие не принято правилом класса')
  } catch (error) {
    return skipped(row, errorMessageOf(error) ?? 'Parse failed')
  }
}

const skipped = (row: RawEventRow, why: string): WaitingEvent => ({
  row,
  why: `[ChatService] Skipping failed event: ${row.id} ${why}`,
  isUnverified: true,
})

export const notByAuthor = (row: RawEventRow): WaitingEvent =>
  skipped(row, 'канал: событие не от автора')

async function check(
  { db, verifier }: ChatContext,
  opened: OpenedEvent | WaitingEvent,
  fitsForm: (event: ProtocolEvent) => Promise<boolean>,
): Promise<LoggedEvent | WaitingEvent> {
  if (!('metadata' in opened)) return opened
  const { row, transport, metadata, wasEncrypted } = opened
  // Whether a membership event fits depends on those before it, which may not be applied yet.
  if (wasEncrypted && !affectsMembership(metadata) && !(await fitsForm(metadata)))
    return notByAuthor(row)
  const options = { skipEphemeral: true, wasEncrypted }
  const verdict = await verifier.verify(metadata, transport, options)
  if (verdict.level === TrustLevel.REJECTED)
    return {
      row,
      why: `[ChatService] Rejected synced envelope: ${verdict.reason}`,
      isUnverified: true,
    }
  const filed = correctRow(row, transport, metadata)
  if (filed !== row && !db.arrivingEvents.has(row.id)) await db.saveRawEvent(filed)
  return { ...opened, row: filed, verdict }
}

/**
 * Corrects a log row's type and time from the decrypted event. The peer that supplied the row could
 * have claimed any values, and a mislabelled genesis or key event would never be found.
 */
function correctRow(
  row: RawEventRow,
  { ts }: TransportEnvelope,
  { T: envelopeType, cat }: ProtocolEvent,
): RawEventRow {
  const { chatId } = row
  const isFounding = envelopeType === 'G' && typeof cat === 'number'
  // A chat's bootstrap events may arrive in envelopes without a timestamp.
  const timestamp = isFounding ? cat * 1000 : ts || row.timestamp
  const place = placeInLog({ chatId, streamType: classifyStream(envelopeType), timestamp })
  const isRight = row.timestamp === place.timestamp && row.streamType === place.streamType
  return isRight && row.envelopeType === envelopeType ? row : { ...row, ...place, envelopeType }
}

// ── The same checks as for live events, except that a failing event stays pending in the log ──

/** Returns the reason why a logged event cannot be applied yet, or undefined if it can. */
export async function findApplyBlocker(
  context: ChatContext,
  { transport, metadata, verdict }: LoggedEvent,
): Promise<string | undefined> {
  const { id, c: chatId } = transport
  const { T: type, S: sender } = metadata
  if (isJoinEnvelope(metadata)) return findJoinBlocker(context, transport, metadata)
  if (isGenesisEnvelope(metadata) && !(await verifyGenesis(metadata, chatId)))
    return `[ChatService] Rejecting invalid genesis in sync for chat: ${chatId}`
  if (isInviteEnvelope(metadata)) await context.keys.envelopes.registerKeysFromInvite(metadata)

  // Other membership events have rules of their own for a sender who is no longer a member.
  const needsSeat = !affectsMembership(metadata) || type === 'K'
  if (needsSeat && !(await isSeated(context, transport, metadata)))
    return `[ChatService] Событие отложено: отправитель ещё не участник. chat=${chatId.slice(-12)} тип=${type} отправитель=${sender.slice(-12)}`
  if (verdict.level === TrustLevel.SUSPICIOUS && !isSelfKeyedEnvelope(metadata))
    return `[ChatService] Членское событие ${id} (${type}) ждёт: ключ отправителя не подтвердил подпись — ${verdict.reason}`
  return undefined
}

async function findJoinBlocker(
  context: ChatContext,
  transport: TransportEnvelope,
  join: ProtocolEvent,
): Promise<string | undefined> {
  const verdict = await admitJoin(context, transport, join)
  if (verdict.result === 'accept') return undefined
  const { reason } = verdict
  if (verdict.result === 'reject')
    return `[ChatService] Rejecting synced J event: unauthorized sender=${join.S} (${reason})`
  const inviter = verdict.inviterDid?.slice(-12)
  return `[ChatService] J ждёт места: ${reason ?? `приглашающий ${inviter} ещё не известен`}`
}

function isSeated(
  { db, state }: ChatContext,
  { c: chatId, ts }: TransportEnvelope,
  event: ProtocolEvent,
): Promise<boolean> {
  return state.membershipPeriods.seatedForEvent(chatId, event.S, relayTimeOf(event, ts), db)
}
