import { isNonEmptyString } from '@/base/values'
import { isRecord } from '../encoding'
import type { ProtocolEvent, TransportEnvelope } from '../types'
import { relayTimeOf } from './envelope'

// A collection is a key-value map inside a chat. A declaration (SC) sets its rules, and a record
// (SV) writes one key. All times are in microseconds.

/** The rules of a collection, in the wire format of its declaration. */
export interface CollectionDescription {
  /** Which record wins: the newest ("l") or the one with the largest number ("m"). */
  r: string
  /** How many days records are kept, or 0 for no limit. */
  h: number
  /** The chunk size in days. */
  p: number
  /** Who may write besides the owner: nobody ("o"), admins ("a") or members ("m"). */
  w: string
  /** The object types that a pointer may name. */
  ot: readonly string[]
  /** The state kind, which fixes the required fields of a state. */
  sk: string
}

/**
 * The object a record refers to: its type (`y`), its id (`i`), and its chat (`c`) if that is a
 * different chat.
 */
export interface RecordPointer {
  y: string
  i: string
  c?: string
}

export type RecordState = Record<string, unknown>

/** A pointer and a state. A body with neither is a tombstone, which removes the key's value. */
export interface RecordBody {
  t?: RecordPointer | undefined
  s?: RecordState | undefined
}

export interface ParsedRecord {
  id: string
  key: string
  ts: number
  /** `ts` converted to relay time, for looking up the author's role at that moment. */
  seatTs?: number
  author: string
  body: RecordBody
  /** Set if the record has content that we cannot read. Its empty body is not a tombstone. */
  closed?: true
}

export interface CollectionDeclaration {
  id: string
  sender: string
  /** The owner's DID. */
  o: string
  /** The collection's name. */
  c: string
  /** The signed time. */
  sat?: number
  /** `sat` on the relays' clock. */
  seatTs?: number
  d?: CollectionDescription | undefined
  /** The title. */
  n?: string
  del?: boolean | undefined
}

export interface DeclarationFields {
  owner: string
  name: string
  description?: CollectionDescription | undefined
  title?: string | undefined
  del?: boolean | undefined
}

export interface ValueFields {
  owner: string
  name: string
  key: string
  body: RecordBody
}

export interface ParsedValue {
  owner: string
  name: string
  record: ParsedRecord
}

export function buildDeclarationEvent(
  sender: string,
  { owner, name, description, title, del }: DeclarationFields,
): ProtocolEvent {
  const event = { T: 'SC', S: sender, co: owner, cc: name }
  if (del) return { ...event, del: true }
  return {
    ...event,
    ...(description && { cd: description }),
    ...(title !== undefined && { ctt: title }),
  }
}

export const buildValueEvent = (
  author: string,
  { owner, name, key, body: { t, s } }: ValueFields,
): ProtocolEvent => ({
  T: 'SV',
  S: author,
  cc: name,
  ck: key,
  ...(owner !== author && { co: owner }),
  ...(t && { vt: t }),
  ...(s && { vs: s }),
})

/** Adds how far the sender's clock is ahead of the relays', if that is known. */
export const withClockOffset = (event: ProtocolEvent, o: number | undefined): ProtocolEvent =>
  o === undefined ? event : { ...event, o }

export function parseDeclaration(
  id: string,
  event: ProtocolEvent,
): CollectionDeclaration | undefined {
  const { T, S: sender, co, cc, cd, ctt, tb, del } = event
  if (T !== 'SC' || !isNamePart(co) || !isNamePart(cc)) return undefined
  // The description's fields are checked whenever declarations are folded.
  const d = isRecord(cd) ? (cd as unknown as CollectionDescription) : undefined
  return {
    id,
    sender,
    o: co,
    c: cc,
    ...(isTime(tb) && { sat: tb, seatTs: relayTimeOf(event, tb) }),
    ...(del === true ? { del } : d && { d }),
    ...(typeof ctt === 'string' && { n: ctt }),
  }
}

export function parseValue(id: string, event: ProtocolEvent): ParsedValue | undefined {
  const { T, S: author, co, cc: name, ck: key, tb: ts, vt, vs, ph } = event
  const owner = isNonEmptyString(co) ? co : author
  if (T !== 'SV' || !isNamePart(owner) || !isNamePart(name)) return undefined
  if (!isKeyPart(key) || !isTime(ts)) return undefined
  const body: RecordBody = {
    // The pointer's fields are checked against the collection's description.
    ...(isRecord(vt) && { t: vt as unknown as RecordPointer }),
    ...(isRecord(vs) && { s: vs }),
  }
  // The signed content hash shows that there was content, even if it was encrypted for others.
  const closed = ph !== undefined && !body.t && !body.s
  const seatTs = relayTimeOf(event, ts)
  return { owner, name, record: { id, key, ts, seatTs, author, body, ...(closed && { closed }) } }
}

export const isBoundToChat = ({ cb }: ProtocolEvent, chatId: string): boolean => cb === chatId

/** Whether the event's signature covers this chat and this envelope's id and time. */
export const isBoundToEnvelope = (
  event: ProtocolEvent,
  chatId: string,
  { id, ts }: TransportEnvelope,
): boolean => isBoundToChat(event, chatId) && event.ib === id && event.tb === ts

/** Owners, names and keys go into database keys, and a huge key slows down every later write. */
const MAX_KEY_PART_LENGTH = 4096

const isKeyPart = (value: unknown): value is string =>
  isNonEmptyString(value) && value.length <= MAX_KEY_PART_LENGTH

/** Owners and names are joined with NUL into ids, so they must not contain it. */
const isNamePart = (value: unknown): value is string => isKeyPart(value) && !value.includes('\0')

/** A later write adds 1 to a key's newest time, which must therefore be exact. */
const isTime = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0
