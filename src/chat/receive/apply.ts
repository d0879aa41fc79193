/*
 * Applies one checked event to the stored chat and reports the outcome, such as applied, waiting
 * or unserved. Live events are logged and applied in one pass, while events already in the log can
 * enter at the second step. A table keyed by event code picks the handler, and a code that is not
 * in it is treated as a message. Handlers settle the event once their work is done; one that has
 * to wait, or whose feature is absent, is left unsettled.
 */
import { isDeclaringChatMetadata } from '@/protocol/codes'
import { type EventContent, mergeEnvelope } from '@/protocol/events/envelope'
import { ProtocolV3Adapter } from '@/protocol/events/messages'
import { microsToDate } from '@/protocol/time'
import type { MessageView, ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import type { ReactionItem } from '@/storage/messages/reactions'
import type { RawEventRow } from '@/storage/schema'
import type { ChatContext } from '../context'
import { ACCEPTED, refuse } from '../membership/context'
import { applyChatKeyRotation } from '../rotation/epochs'
import type { ChatFeature } from '../membership/promises'
import type { IncomingReceipt } from '../signals/receipts'
import { refusedSignal } from '../signals/verdicts'
import { followLogged, logLiveEvent, receivedRow } from './log'
import {
  applyMessage,
  followMembership,
  isMembershipMessage,
  type Outcome,
  reconcileKnownMessage,
  settle,
} from './messages'
import type { Arrival } from './outcomes'

/** An opened event that passed all checks. */
export interface CheckedEvent {
  transport: TransportEnvelope
  metadata: ProtocolEvent
  content: EventContent | null
}

/** Logs and applies one event, under the chat's lock. */
export async function applyLiveLogged(
  context: ChatContext,
  transport: TransportEnvelope,
  metadata: ProtocolEvent,
  content: EventContent | null,
): Promise<void> {
  const { id, c: chatId } = transport
  const event = { transport, metadata, content }
  const message = messageIn(event)
  // Undefined passes on, because it means an event with its own applier. Null ends here, before
  // anything is logged, and gives up the event's place in quarantine.
  if (message === null) {
    console.warn(`[ChatService] Записываемый тип без формы сообщения: ${metadata.T}`)
    if (context.quarantine.has(id)) await context.quarantine.release(id)
    return
  }
  // A message that is already known is reconciled and goes no further, so it is not logged or
  // applied twice.
  if (message && (await reconcileKnownMessage(context, message))) return

  const row = receivedRow(transport, metadata)
  // What people write is logged in the same step in which it is applied.
  const isWritten = message && !isMembershipMessage(message)
  // For events with an applier isWritten is undefined, so they are logged here before they are
  // applied, as membership messages are. If applying then fails, the row is already in the log.
  if (!isWritten && (await logLiveEvent(context, row)) === 'terminal') return
  const outcome = await applyLogged(context, event, row, 'live', message)
  // These events skipped logLiveEvent above, so the log is followed up only now, after the step
  // that wrote them.
  if (isWritten) await followLogged(context, row)
  if (outcome === 'waiting') context.seatWaits.noteLogWaiting(chatId)
  if (outcome === 'applied' && touchesMembership(metadata)) await followMembership(context, chatId)
}

/** Applies an event of the log, and marks it there unless it has to stay. */
export async function applyLogged(
  context: ChatContext,
  event: CheckedEvent,
  row: RawEventRow,
  arrival: Arrival,
  message = messageIn(event),
): Promise<Outcome> {
  // The table takes precedence over the message. A null message with no applier ends as
  // 'unserved'.
  const apply = APPLIERS.get(event.metadata.T)
  if (apply) return apply(context, event)
  return message ? applyMessage(context, message, row, arrival) : 'unserved'
}

/** Nothing for events that are no messages, null for those that nobody takes. */
export const messageIn = ({
  transport,
  metadata,
  content,
}: CheckedEvent): MessageView | null | undefined =>
  APPLIERS.has(metadata.T)
    ? undefined
    : ProtocolV3Adapter.envelopeToMessage(metadata, content, transport)

/**
 * CK also has an applier. The two lists are independent: the applier handles the key change, and
 * this set makes applyLiveLogged follow up on membership afterwards.
 */
const MEMBERSHIP_CODES: ReadonlySet<string> = new Set('G J L K CK I R AC'.split(' '))

/** Whether other events may be judged anew after this one. */
export const touchesMembership = (event: ProtocolEvent): boolean =>
  MEMBERSHIP_CODES.has(event.T) || isDeclaringChatMetadata(event)

// ── Events that are no messages ──

type Applier = (context: ChatContext, event: CheckedEvent) => Promise<Outcome>

/**
 * Also decides what counts as a message: messageIn returns undefined for the codes listed here, so
 * adding one keeps its events away from applyMessage.
 */
const APPLIERS: ReadonlyMap<string, Applier> = new Map<string, Applier>([
  ['CK', applyChatKey],
  ['RC', applyReaction],
  ['RX', applyReaction],
  ['RR', applyReceipt],
  ['FA', applyFile],
  ['FI', applyFile],
  ['FD', applyFile],
  ['SP', applyStickerPack],
  ['SC', applyDeclaration],
])

async function applyChatKey(
  context: ChatContext,
  { transport: { id, c: chatId, ts }, metadata, content }: CheckedEvent,
): Promise<Outcome> {
  // The rotation's own verdict is settled, not a fixed ACCEPTED, so a rotation can also end in a
  // refusal.
  return settle(context, id, await applyChatKeyRotation(context, chatId, metadata, content, ts))
}

async function applyReaction(context: ChatContext, event: CheckedEvent): Promise<Outcome> {
  const { id, c: chatId } = event.transport
  // Permission comes before content, so even an unreadable reaction waits while the chat's verdict
  // is still open.
  const refused = await refusal(context, chatId, 'reactions', id)
  if (refused) return refused
  const reaction = reactionIn(event)
  if (!reaction) return settle(context, id, refuse('unreadable'))
  // No settle follows, because the stored reaction carries the envelope that marks the event in
  // the log.
  await context.db.persistReactions([reaction])
  return 'applied'
}

/** Nothing when it names no message or no emoji. */
export function reactionIn({
  transport,
  metadata,
  content,
}: CheckedEvent): ReactionItem | undefined {
  const { id: eventId, c: chatId, ts: timestamp } = transport
  const { t, em, S: senderDid } = mergeEnvelope(metadata, content)
  // A value that is not a string becomes '' and counts as missing: em = 5 gives no reaction, and
  // applyReaction refuses the event as unreadable.
  const [messageId, emoji] = [textOf(t), textOf(em)]
  if (!messageId || !emoji) return undefined
  return {
    eventId,
    chatId,
    type: metadata.T === 'RX' ? 'RX' : 'RC',
    messageId,
    emoji,
    senderDid,
    timestamp,
    wallClockTime: microsToDate(timestamp),
    // With it, the log says in the same step that the event is applied.
    envelope: JSON.stringify(transport),
  }
}

async function applyReceipt(context: ChatContext, event: CheckedEvent): Promise<Outcome> {
  const { id, c: chatId } = event.transport
  const refused = await refusal(context, chatId, 'readReceipts', id)
  if (refused) return refused
  await context.readReceiptService.handleIncomingBatch([receiptIn(event)])
  return settle(context, id, ACCEPTED)
}

export function receiptIn({ transport, metadata, content }: CheckedEvent): IncomingReceipt {
  const { id: eventId, c: chatId, ts } = transport
  const { rids, rat, S: senderDid } = mergeEnvelope(metadata, content)
  // Entries that are not strings or are empty drop out: ['a', 5, ''] becomes ['a']. Anything but
  // an array gives an empty list.
  const messageIds = Array.isArray(rids) ? rids.map(textOf).filter(Boolean) : []
  // rat counts seconds and Date takes milliseconds, so 1700000000 becomes 1700000000000. Without a
  // number, the time of the event itself is used.
  const readAt = typeof rat === 'number' ? new Date(rat * 1000) : microsToDate(ts)
  return { eventId, chatId, senderDid, senderName: senderDid, messageIds, readAt }
}

/** What becomes of a signal that the chat does not allow, or not yet. */
async function refusal(
  context: ChatContext,
  chatId: string,
  feature: ChatFeature,
  eventId: string,
): Promise<Outcome | undefined> {
  const verdict = await refusedSignal(context, chatId, feature, eventId)
  // Waiting must not settle the event, or it would not be judged again. No verdict means that the
  // signal is allowed, and any other verdict is the reason for the refusal.
  if (verdict === 'wait') return 'waiting'
  return verdict ? settle(context, eventId, refuse(verdict)) : undefined
}

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

async function applyFile(
  context: ChatContext,
  { transport: { id, c: chatId, ts }, metadata, content }: CheckedEvent,
): Promise<Outcome> {
  const { files } = context.ports
  if (!files) return 'unserved'
  // Only an announcement gets the content, the event id and a time, which is cut from microseconds
  // to whole milliseconds: 1700000000123456 becomes 1700000000123.
  if (metadata.T === 'FI') await files.handleFileInfo(metadata, chatId)
  else if (metadata.T === 'FD') await files.handleFileDeleted(metadata, chatId)
  else await files.handleFileAdded(metadata, content, chatId, id, Math.floor(ts / 1000))
  return settle(context, id, ACCEPTED)
}

async function applyStickerPack(
  context: ChatContext,
  { transport: { id, c: chatId }, metadata, content }: CheckedEvent,
): Promise<Outcome> {
  const { stickers } = context.ports
  if (!stickers) return 'unserved'
  await stickers.handleStickerPackManifest(mergeEnvelope(metadata, content), chatId)
  return settle(context, id, ACCEPTED)
}

async function applyDeclaration(
  context: ChatContext,
  { transport: { id, c: chatId }, metadata, content }: CheckedEvent,
): Promise<Outcome> {
  const { collections } = context.ports
  if (!collections) return 'unserved'
  // Settled only after this has finished: if it throws, the event is not marked as accepted.
  await collections.receiveDeclaration(chatId, id, mergeEnvelope(metadata, content))
  return settle(context, id, ACCEPTED)
}
