import { sha256 } from '@noble/hashes/sha2.js'
import { isNonEmptyString } from '@/base/values'
import {
  isCallEnvelopeType,
  isContentBearingType,
  isDeclaringChatMetadata,
  isGenesisEnvelope,
  isJoinEnvelope,
} from '../codes'
import {
  base64ToUint8Array,
  bytesToHex,
  decodeUtf8,
  isRecord,
  safeJsonParse,
  sha256Hex,
  uint8ArrayToBase64,
  utf8,
} from '../encoding'
import { limitTime, nowMicroseconds, truncateClockOffset } from '../time'
import type {
  FrameClass,
  ProofOfWork,
  ProtocolEvent,
  TransportEnvelope,
  WrappedKeyEntry,
} from '../types'

/** The content part of an event, such as message text, as opposed to its metadata. */
export type EventContent = Record<string, unknown>

/** The chat id, envelope id and timestamp that an event's signature covers. */
export interface EnvelopeBinding {
  chatId: string
  id: string
  ts: number
}

// ── Parsing untrusted input ──

const isString = (value: unknown): value is string => typeof value === 'string'
const isFrameClass = (value: unknown): value is FrameClass =>
  value === 'a' || value === 'q' || value === 'r' || value === 'b'
const isProofOfWork = (value: unknown): value is ProofOfWork =>
  isRecord(value) && typeof value.epoch === 'number' && isString(value.nonce)

const OPTIONAL_FIELDS: readonly [string, (value: unknown) => boolean][] = [
  ['route', isString],
  ['cl', isFrameClass],
  ['sy', isFrameClass],
  ['rt', isString],
  ['p', isString],
  ['k', Array.isArray],
  ['pow', isProofOfWork],
  ['b', isString],
  ['pm', isString],
  ['pc', isString],
]

/**
 * Validates an untrusted envelope, returning null if it is unusable. A missing id becomes "" and a
 * missing time 0. Optional fields of the wrong type are dropped; unknown fields are kept.
 */
export function readTransport(value: unknown): TransportEnvelope | null {
  if (!isRecord(value) || value.v !== 3 || !isNonEmptyString(value.c) || !isNonEmptyString(value.e))
    return null
  const misfits = OPTIONAL_FIELDS.filter(
    ([name, fits]) => value[name] !== undefined && !fits(value[name]),
  )
  const isWhole = isString(value.id) && typeof value.ts === 'number' && !misfits.length
  // Safe cast: all fields were checked above.
  if (isWhole) return value as object as TransportEnvelope

  const mended: Record<string, unknown> = { ...value }
  for (const [name] of misfits) delete mended[name]
  if (!isString(value.id)) mended.id = ''
  if (typeof value.ts !== 'number') mended.ts = 0
  return mended as object as TransportEnvelope
}

/** Reads an untrusted envelope from its JSON. Returns null if it is malformed. */
export function parseTransport(text: string): TransportEnvelope | null {
  try {
    return readTransport(safeJsonParse(text))
  } catch {
    return null
  }
}

/**
 * Validates an untrusted event, returning null if it is unusable. All fields are kept, because the
 * signature covers them.
 */
export function readEvent(value: unknown): ProtocolEvent | null {
  if (!isRecord(value) || !isNonEmptyString(value.T) || !isString(value.S)) return null
  return value as ProtocolEvent
}

const isWrappedKeyEntry = (value: unknown): value is WrappedKeyEntry =>
  isRecord(value) && isString(value.d) && isString(value.k)

/**
 * Returns the recipients' wrapped keys from the metadata, or from the envelope itself for legacy
 * envelopes.
 */
export function readWrappedKeys(
  metadata: Record<string, unknown> | null | undefined,
  transport?: { k?: unknown },
): WrappedKeyEntry[] {
  const [sealed, open] = [metadata?.k, transport?.k].map((keys) =>
    Array.isArray(keys) ? keys.filter(isWrappedKeyEntry) : [],
  )
  return sealed?.length ? sealed : (open ?? [])
}

// ── Envelopes and frame classes ──

export interface TransportOptions {
  route?: string | undefined
  cl?: FrameClass | undefined
  /** For a sync response, the session tag of the requester. */
  rt?: string | undefined
}

export function createTransportEnvelope(
  id: string,
  chatId: string,
  metadataPart: string,
  { route, cl, rt }: TransportOptions = {},
): TransportEnvelope {
  return {
    v: 3,
    id,
    c: chatId,
    ts: nowMicroseconds(),
    e: metadataPart,
    ...(route && { route }),
    ...(cl && { cl }),
    ...(cl && isSyncFrameClass(cl) && { sy: cl }),
    ...(rt && { rt }),
  }
}

export const frameClass = (envelope: TransportEnvelope): FrameClass | undefined =>
  envelope.cl ?? envelope.sy

export const isSyncFrameClass = (value: unknown): boolean =>
  value === 'a' || value === 'q' || value === 'r'

const SYNC_FRAME_KINDS: ReadonlyMap<string, FrameClass> = new Map([
  ['CSA', 'a'],
  ['CRQ', 'q'],
  ['CRS', 'r'],
])

export const syncFrameKind = (code: string): FrameClass | undefined => SYNC_FRAME_KINDS.get(code)

/** Whether to ignore an envelope because it is a sync response meant for another session. */
export function dropsSyncFrame(
  envelope: TransportEnvelope,
  sessionTag: string | undefined,
  hasOpenRequest: boolean,
  busyReceiving = false,
): boolean {
  if (frameClass(envelope) !== 'r') return false
  if (envelope.rt) return envelope.rt !== sessionTag
  return busyReceiving || !hasOpenRequest
}

/** Whether the envelope claims to be a chat key rotation, which carries the keys it replaces. */
export const carriesPreviousKeys = ({ pm }: TransportEnvelope): boolean => pm !== undefined

// ── Metadata and content ──

export const CALL_CONTENT_FIELDS = 'md st dur ps hold mute recv D dr pd pv'.split(' ')
export const PRESENCE_CONTENT_FIELDS = 'pq pa dv fg gd cl cv cp'.split(' ')
export const FORWARD_CONTENT_FIELDS = ['env']

const MESSAGE_FIELDS = 'm mf q a f em img imf lg'.split(' ')
const SPLIT_FIELDS = [...MESSAGE_FIELDS, ...'ke n rids rat fw sm sl sd ctt vt vs'.split(' ')]
/** Fields that only accompany other content. On their own they do not create a content part. */
const COMPANIONS = new Set(['mf', 'q', 'sl'])
const MERGED_FIELDS = [
  ...MESSAGE_FIELDS,
  ...'rids rat fw'.split(' '),
  ...CALL_CONTENT_FIELDS,
  ...'sm sl sd ctt vt vs'.split(' '),
  ...PRESENCE_CONTENT_FIELDS,
]

function contentFieldsOf(code: string): string[] {
  if (isCallEnvelopeType(code)) return [...SPLIT_FIELDS, ...CALL_CONTENT_FIELDS]
  if (code === 'PR') return [...SPLIT_FIELDS, ...PRESENCE_CONTENT_FIELDS]
  return code === 'FW' ? [...SPLIT_FIELDS, ...FORWARD_CONTENT_FIELDS] : SPLIT_FIELDS
}

export interface SplitEvent {
  metadata: ProtocolEvent
  content: EventContent | null
}

export function splitEnvelope(event: ProtocolEvent): SplitEvent {
  if (!isContentBearingType(event.T)) return { metadata: event, content: null }

  const metadata = { ...event }
  const content: EventContent = {}
  for (const field of contentFieldsOf(event.T)) {
    if (event[field] === undefined) continue
    content[field] = event[field]
    // The name also stays in the metadata, for readers who can list members but not decrypt
    // content.
    if (field !== 'n') delete metadata[field]
  }
  return { metadata, content: hasSubstantiveField(content) ? content : null }
}

const hasSubstantiveField = (content: EventContent): boolean =>
  Object.entries(content).some(([field, value]) =>
    field === 'rids' ? Array.isArray(value) && value.length > 0 : !COMPANIONS.has(field),
  )

export function mergeEnvelope(
  metadata: ProtocolEvent,
  content?: EventContent | null,
): ProtocolEvent {
  if (!content) return metadata
  const event = { ...metadata }
  for (const field of MERGED_FIELDS) {
    if (content[field] !== undefined) event[field] = content[field]
  }
  return event
}

/** Returns the string that a content signature covers. */
export const canonicalContentFields = ({ a, em, f, m, sl }: EventContent): string =>
  JSON.stringify({ a: Array.isArray(a) && a.length ? a : undefined, em, f, m, sl })

// ── Binding an event to its envelope ──

/**
 * Adds the chat id, timestamp and envelope id to the event in place, so that its signature covers
 * them.
 */
export function bindEnvelope(event: ProtocolEvent, binding: EnvelopeBinding): ProtocolEvent {
  // A genesis cannot contain the chat id, because the id is derived from its signature.
  if (isGenesisEnvelope(event)) return event
  return Object.assign(event, { cb: binding.chatId, tb: binding.ts, ib: binding.id })
}

export const chatBindingHolds = (event: ProtocolEvent, chatId: string): boolean =>
  event.cb === undefined ? !isDeclaringChatMetadata(event) : event.cb === chatId

export const transportBindingHolds = (
  { tb, ib }: ProtocolEvent,
  envelope: Pick<TransportEnvelope, 'id' | 'ts'>,
): boolean => (tb === undefined || tb === envelope.ts) && (ib === undefined || ib === envelope.id)

/** Returns an event's time on the relays' clock (µs): its envelope's time less the sender's offset. */
export const relayTimeOf = ({ o }: ProtocolEvent, ts: number): number =>
  limitTime(
    limitTime(ts) - (typeof o === 'number' && Number.isFinite(o) ? truncateClockOffset(o) : 0),
  )

/** Returns the DID whose seat a join, leave, invite or removal opens or closes. */
export const seatHolderOf = ({ T, S, p }: ProtocolEvent): unknown =>
  T === 'I' || T === 'R' ? p : S

export const isFullyBound = ({ cb, tb, ib }: ProtocolEvent): boolean =>
  isString(cb) && typeof tb === 'number' && isString(ib)

/**
 * Whether an event is verified with the hot key it carries, rather than the key in the sender's
 * seat.
 */
export const isSelfKeyedEnvelope = (event: ProtocolEvent): boolean =>
  isJoinEnvelope(event) || isDeclaringChatMetadata(event)

// ── Unencrypted payloads ──

export const encodePayload = (value: unknown): string =>
  uint8ArrayToBase64(utf8(JSON.stringify(value)))

export const decodePayload = (text: string): unknown =>
  JSON.parse(decodeUtf8(base64ToUint8Array(text)))

/** Matches the base64 of a string that starts with "{" or "[". */
const OPEN_START = /^[eW][w-z0-9+/]/

/** Whether a payload is plain base64 JSON rather than ciphertext. */
export function isEncodedPayload(text: string): boolean {
  if (!OPEN_START.test(text)) return false
  try {
    decodePayload(text)
    return true
  } catch {
    return false
  }
}

export const isOpenPayload = isEncodedPayload

export const sha256HexOfBytes = (bytes: Uint8Array): string => bytesToHex(sha256(bytes))

export const hashPayloadJson = (value: unknown): string => sha256Hex(JSON.stringify(value))

export const hashPayloadBytes = (text: string): string => sha256HexOfBytes(base64ToUint8Array(text))

/**
 * Whether the content matches the hash in the signed metadata. Pass the encoded payload if
 * available, because the hash is over the original bytes.
 */
export function contentHashMatches(
  metadata: Record<string, unknown>,
  content: unknown,
  payload?: string,
): boolean {
  if (!payload && !content) return true
  try {
    return metadata.ph === (payload ? hashPayloadBytes(payload) : hashPayloadJson(content))
  } catch {
    return false
  }
}

export interface PackedEvent {
  encryptedPayload: string
  contentPayload?: string
}

/** Encodes an event for an unencrypted chat, bound to its envelope and signed. */
export async function packSignedPayload(
  event: ProtocolEvent,
  binding: EnvelopeBinding,
  sign: (metadata: ProtocolEvent) => Promise<string>,
): Promise<PackedEvent> {
  const { metadata, content } = splitEnvelope(event)
  const bytes = content && utf8(JSON.stringify(content))
  const signed = bindEnvelope(
    { ...metadata, ...(bytes && { ph: sha256HexOfBytes(bytes) }) },
    binding,
  )
  signed.sig = await sign(signed)
  return {
    encryptedPayload: encodePayload(signed),
    ...(bytes && { contentPayload: uint8ArrayToBase64(bytes) }),
  }
}
