/*
 * Gives callers one object through which messages become protocol events and events become
 * messages or short-lived notices. The conversions themselves are done by `messageToEvent` and
 * `eventToMessage`; the adapter adds the clock offset, the transport fields and the lookups
 * between message types and event codes. An outgoing message first becomes an event, and
 * `createTransport` then wraps the metadata string made from it. Nothing here keeps state between
 * calls, and no method uses `this`, so the methods can be destructured.
 */
import {
  buildSyncAckEnvelope,
  buildSyncRequestEnvelope,
  buildSyncResponseEnvelope,
} from './builders'
import { isEphemeralType } from '../codes'
import { createTransportEnvelope, type TransportOptions } from './envelope'
import { messageToEvent, type OutgoingMessage } from './message-to-event'
import { eventToMessage } from './event-to-message'
import { truncateClockOffset } from '../time'
import type { ProtocolEvent, TransportEnvelope, WrappedKeyEntry } from '../types'

const CODES_BY_MESSAGE_TYPE: ReadonlyMap<string, string> = new Map([
  ['message_edit', 'E'],
  ['message_delete', 'D'],
  ['avatar_introduction', 'J'],
  ['join', 'J'],
  ['invite', 'I'],
  ['leave', 'L'],
  ['key_rotation', 'K'],
  ['chat_key_rotation', 'CK'],
  ['participant_removed', 'R'],
  ['access_change', 'AC'],
  ['genesis', 'G'],
  ['chat_metadata', 'CM'],
])

/**
 * "join" must be left out. It follows "avatar_introduction" in the list above, and a `Map` keeps
 * the last value for a key, so "J" would otherwise become "join".
 */
const MESSAGE_TYPES_BY_CODE: ReadonlyMap<string, string> = new Map(
  [...CODES_BY_MESSAGE_TYPE]
    .filter(([type]) => type !== 'join')
    .map(([type, code]) => [code, type] as const),
)

export interface EnvelopeOptions extends TransportOptions {
  /** The timestamp that the event was bound to. */
  ts?: number | undefined
  /**
   * Becomes `p` of the envelope. An empty string adds no `p`.
   */
  contentPayload?: string | undefined
  recipientKeys?: readonly WrappedKeyEntry[] | undefined
}

/** An ephemeral event, such as a typing indicator, that is handled immediately and never stored. */
export interface EphemeralNotice {
  type: string
  chatId: string
  senderId: string
  timestamp: number
  transportId: string
  envelope: ProtocolEvent
}

/**
 * Each kind uses only some fields: a request the chunk hashes and the members' hash, a response
 * the raw events and the members' hash, an acknowledgement the count.
 */
export interface SyncPayload {
  requestId: string
  chunkHashes?: Record<string, unknown>
  membersHash?: string
  rawEvents?: readonly unknown[]
  receivedCount?: number
}

/** Converts between messages, which the UI and database use, and protocol events. */
export const ProtocolV3Adapter = {
  messageToEnvelope: (message: OutgoingMessage, senderDid: string): ProtocolEvent => {
    const event = messageToEvent(message, senderDid)
    const { clockOffset } = message
    // Checks the type rather than the truth, so that an offset of 0 is still sent as `o: 0`.
    return typeof clockOffset === 'number'
      ? { ...event, o: truncateClockOffset(clockOffset) }
      : event
  },

  messageToEnvelopeBody: messageToEvent,
  envelopeToMessage: eventToMessage,

  envelopeToEphemeral: (
    event: ProtocolEvent,
    { id, c, ts }: Pick<TransportEnvelope, 'id' | 'c' | 'ts'>,
  ): EphemeralNotice | null => {
    // Other events, such as "M", give null here and belong to `envelopeToMessage`, which in turn
    // returns null for ephemeral ones.
    if (!isEphemeralType(event.T)) return null
    return {
      type: event.T,
      chatId: c,
      senderId: event.S,
      timestamp: ts,
      transportId: id,
      envelope: event,
    }
  },

  // The spreads come after the basic envelope, so a given `ts` replaces the one set there, even if
  // it is 0. An empty list of recipient keys adds no `k`, and a filled one is copied, so later
  // changes to the caller's array do not alter the envelope.
  createTransport: (
    id: string,
    chatId: string,
    metadataPart: string,
    { ts, contentPayload, recipientKeys, ...options }: EnvelopeOptions = {},
  ): TransportEnvelope => ({
    ...createTransportEnvelope(id, chatId, metadataPart, options),
    ...(ts !== undefined && { ts }),
    ...(contentPayload && { p: contentPayload }),
    ...(recipientKeys?.length && { k: [...recipientKeys] }),
  }),

  /** Builds an event of the legacy sync protocol, which this client recognizes but does not use. */
  syncPayloadToEnvelope: (
    did: string,
    kind: string,
    payload: SyncPayload,
  ): ProtocolEvent | undefined => {
    const { requestId, chunkHashes = {}, membersHash, rawEvents = [], receivedCount = 0 } = payload
    if (kind === 'sync_request')
      return buildSyncRequestEnvelope(did, requestId, chunkHashes, membersHash)
    if (kind === 'sync_response')
      return buildSyncResponseEnvelope(did, requestId, rawEvents, membersHash)
    return kind === 'sync_ack' ? buildSyncAckEnvelope(did, requestId, receivedCount) : undefined
  },

  // Unknown types give "M" here, while `messageToEnvelope` throws for them.
  messageTypeToEnvelopeType: (type: string): string => CODES_BY_MESSAGE_TYPE.get(type) ?? 'M',
  envelopeTypeToMessageType: (code: string): string => MESSAGE_TYPES_BY_CODE.get(code) ?? 'text',
}
