import { asNonEmptyString, isNonEmptyString } from '@/base/values'
import { isDeclaringChatMetadata, isMessageEnvelope } from '@/protocol/codes'
import { type EventContent, mergeEnvelope, relayTimeOf } from '@/protocol/events/envelope'
import { isOverlongId } from '@/protocol/events/event-id'
import { ProtocolV3Adapter } from '@/protocol/events/protocol-adapter'
import { microsToDate } from '@/protocol/time'
import type { MessageView, ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import type { ReactionItem } from '@/storage/messages/reactions'
import { orderKeyNow } from '@/storage/messages/relay-clock'
import type { IncomingReceipt } from '../../signals/receipts'

/** A decrypted event that has passed verification. */
export interface VerifiedEvent {
  transport: TransportEnvelope
  metadata: ProtocolEvent
  content: EventContent | null
}

/** The types of logged events that are not messages. Each has an applier of its own. */
const DEDICATED_CODES = ['CK', 'RC', 'RX', 'RR', 'FA', 'FI', 'FD', 'SP', 'SC'] as const

export type DedicatedCode = (typeof DEDICATED_CODES)[number]

const dedicatedCodes: ReadonlySet<string> = new Set(DEDICATED_CODES)

export const isDedicatedCode = (code: string): code is DedicatedCode => dedicatedCodes.has(code)

/**
 * Converts an event to a timeline message. Returns undefined if its type has a dedicated applier
 * (keys, reactions, files and so on), and null if it cannot be converted.
 */
export const toTimelineMessage = ({
  transport,
  metadata,
  content,
}: VerifiedEvent): MessageView | null | undefined =>
  isDedicatedCode(metadata.T)
    ? undefined
    : ProtocolV3Adapter.envelopeToMessage(metadata, content, transport)

const MEMBERSHIP_CODES: ReadonlySet<string> = new Set('G J L K CK I R AC'.split(' '))

/**
 * Whether the event affects the chat's members, keys or class, and so may unblock waiting events.
 */
export const affectsMembership = (event: ProtocolEvent): boolean =>
  MEMBERSHIP_CODES.has(event.T) || isDeclaringChatMetadata(event)

/** Whether many live events of this type can be written in one transaction. */
export const isBatchable = (event: ProtocolEvent): boolean =>
  isMessageEnvelope(event) || event.T === 'SC'

/** Returns a sender's time by the relay's clock, like that of messages. A lie must not lead into the future. */
const shownTimeOf = (chatId: string, metadata: ProtocolEvent, claimed: number): Date =>
  microsToDate(Math.min(relayTimeOf(metadata, claimed), orderKeyNow(chatId)))

/** Converts an event to a reaction. Returns undefined if it lacks a message id or an emoji. */
export function toReaction({
  transport,
  metadata,
  content,
}: VerifiedEvent): ReactionItem | undefined {
  const { id: eventId, c: chatId, ts: timestamp } = transport
  const { t, em, S: senderDid } = mergeEnvelope(metadata, content)
  const [messageId, emoji] = [asNonEmptyString(t), asNonEmptyString(em)]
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
    givenAt: shownTimeOf(chatId, metadata, timestamp),
    // Passing the envelope marks the event as materialized in the same transaction.
    envelope: JSON.stringify(transport),
  }
}

/**
 * Each id in a read receipt becomes a database row, so one huge receipt could block all writes for
 * minutes. Clients send receipts for a few dozen messages at a time.
 */
const MAX_RECEIPT_IDS = 1000

export function toReadReceipt({ transport, metadata, content }: VerifiedEvent): IncomingReceipt {
  const { id: eventId, c: chatId, ts } = transport
  const { rids, rat, S: senderDid } = mergeEnvelope(metadata, content)
  const messageIds = Array.isArray(rids)
    ? rids
        .slice(0, MAX_RECEIPT_IDS)
        .filter(isNonEmptyString)
        .filter((id) => !isOverlongId(id))
    : []
  const claimed = typeof rat === 'number' ? rat * 1_000_000 : ts
  const readAt = shownTimeOf(chatId, metadata, claimed)
  return { eventId, chatId, senderDid, senderName: senderDid, messageIds, readAt }
}
