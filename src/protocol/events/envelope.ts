import { sha256 } from '@noble/hashes/sha2.js'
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
  isNonEmptyString,
  isRecord,
  sha256Hex,
  textOfUtf8,
  uint8ArrayToBase64,
  utf8,
} from '../encoding'
import { nowMicroseconds } from '../time'
import type {
  FrameClass,
  ProofOfWork,
  ProtocolEvent,
  TransportEnvelope,
  WrappedKeyEntry,
} from '../types'

/** What an event says, apart from who says it, when and where. */
export type EventContent = Record<string, unknown>

/** The place that a signed event is bound to. */
export interface EnvelopeBinding {
  chatId: string
  id: string
  ts: number
}

// ── Reading what comes from outside ──

const isText = (value: unknown): value is string => typeof value === 'string'
const isFrameClass = (value: unknown): value is FrameClass =>
  value === 'a' || value === 'q' || value === 'r' || value === 'b'
const isProofOfWork = (value: unknown): value is ProofOfWork =>
  isRecord(value) && typeof value.epoch === 'number' && isText(value.nonce)

const OPTIONAL_MEMBERS: readonly [string, (value: unknown) => boolean][] = [
  ['route', isText],
  ['cl', isFrameClass],
  ['sy', isFrameClass],
  ['rt', isText],
  ['p', isText],
  ['k', Array.isArray],
  ['pow', isProofOfWork],
  ['b', isText],
  ['pm', isText],
  ['pc', isText],
]

/**
 * An envelope from outside, or null. A missing id reads as empty and a missing time as 0; optional
 * members of a wrong kind are left out, unknown ones stay.
 */
export function readTransport(value: unknown): TransportEnvelope | null {
  if (!isRecord(value) || value.v !== 3 || !isNonEmptyString(value.c) || !isNonEmptyString(value.e))
    return null
  const misfits = OPTIONAL_MEMBERS.filter(
    ([name, fits]) => value[name] !== undefined && !fits(value[name]),
  )
  const isWhole = isText(value.id) && typeof value.ts === 'number' && !misfits.length
  // Every member that the type names was looked at above.
  if (isWhole) return value as object as TransportEnvelope

  const mended: Record<string, unknown> = { ...value }
  for (const [name] of misfits) delete mended[name]
  if (!isText(value.id)) mended.id = ''
  if (typeof value.ts !== 'number') mended.ts = 0
  return mended as object as TransportEnvelope
}

/** An event from outside, or null. All members stay: the signature covers them. */
export function readEvent(value: unknown): ProtocolEvent | null {
  if (!isRecord(value) || !isNonEmptyString(value.T) || !isText(value.S)) return null
  return value as ProtocolEvent
}

const isWrappedKeyEntry = (value: unknown): value is WrappedKeyEntry =>
  isRecord(value) && isText(value.d) && isText(value.k)

/** The readers' wrapped keys: sealed with the metadata, in old envelopes beside it. */
export function wrappedKeysOf(
  metadata: Record<string, unknown> | null | undefined,
  transport?: { k?: unknown },
): WrappedKeyEntry[] {
  const [sealed, open] = [metadata?.k, transport?.k].map((keys) =>
    Array.isArray(keys) ? keys.filter(isWrappedKeyEntry) : [],
  )
  return sealed?.length ? sealed : (open ?? [])
}

// ── The envelope and its frame class ──

export interface TransportOptions {
  route?: string | undefined
  cl?: FrameClass | undefined
  /** Session tag of the node that a sync answer is for. */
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

/** Whether a sync answer is meant for another session than this one. */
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

// ── Metadata and content ──

export const CALL_CONTENT_FIELDS = 'md st dur ps hold mute recv D dr pd pv'.split(' ')
export const PRESENCE_CONTENT_FIELDS = 'pq pa dv fg gd cl cv cp'.split(' ')
export const FORWARD_CONTENT_FIELDS = ['env']

const MESSAGE_FIELDS = 'm mf q a f em img imf lg'.split(' ')
const SPLIT_FIELDS = [...MESSAGE_FIELDS, ...'ke n rids rat fw sm sl sd ctt vt vs'.split(' ')]
/** These say nothing alone: without another member there is no content part. */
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
    // Names stay readable for whoever may list members but not read along.
    if (field !== 'n') delete metadata[field]
  }
  return { metadata, content: saysSomething(content) ? content : null }
}

const saysSomething = (content: EventContent): boolean =>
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

/** The text under an author's content signature. */
export const canonicalContentFields = ({ a, em, f, m, sl }: EventContent): string =>
  JSON.stringify({ a: Array.isArray(a) && a.length ? a : undefined, em, f, m, sl })

// ── Binding an event to its envelope ──

/** Writes chat, time and id into the event, so that its signature covers them. */
export function bindEnvelope(event: ProtocolEvent, binding: EnvelopeBinding): ProtocolEvent {
  // A chat's id is made from the signature of its genesis, which therefore cannot name it.
  if (isGenesisEnvelope(event)) return event
  return Object.assign(event, { cb: binding.chatId, tb: binding.ts, ib: binding.id })
}

export const chatBindingHolds = (event: ProtocolEvent, chatId: string): boolean =>
  event.cb === undefined ? !isDeclaringChatMetadata(event) : event.cb === chatId

export const transportBindingHolds = (
  { tb, ib }: ProtocolEvent,
  envelope: Pick<TransportEnvelope, 'id' | 'ts'>,
): boolean => (tb === undefined || tb === envelope.ts) && (ib === undefined || ib === envelope.id)

export const isFullyBound = ({ cb, tb, ib }: ProtocolEvent): boolean =>
  isText(cb) && typeof tb === 'number' && isText(ib)

/** Whether an event is checked against the hot key that it carries itself. */
export const isSelfKeyedEnvelope = (event: ProtocolEvent): boolean =>
  isJoinEnvelope(event) || isDeclaringChatMetadata(event)

// ── Open packing ──

export const encodePayload = (value: unknown): string =>
  uint8ArrayToBase64(utf8(JSON.stringify(value)))

export const decodePayload = (text: string): unknown =>
  JSON.parse(textOfUtf8(base64ToUint8Array(text)))

/** Base64 of a text that begins with "{" or "[". */
const OPEN_START = /^[eW][w-z0-9+/]/

/** Whether a part is packed open, not sealed. */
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
 * Whether the content is the one that the metadata was signed with. Pass the open payload when it
 * is at hand: its bytes were hashed, not the value.
 */
export function contentHashHolds(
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

/** Packs an event for a chat without encryption, signed and bound to its envelope. */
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
