import { isNonEmptyString } from '@/base/values'
import { readTransport } from '@/protocol/events/envelope'
import { isRecord } from '@/protocol/encoding'
import type { TransportEnvelope } from '@/protocol/types'

// The control frames exchanged between a client and a relay. Times are microseconds since 1970.

/** Frames that a client sends, by type. */
export interface ClientFrames {
  pool_auth_request: { poolIds: string[] }
  pool_proof: {
    proofs: Record<string, string>
    boundProofs: Record<string, string>
    boundHost: string
  }
  subscribe: { chatId: string }
  unsubscribe: { chatId: string }
  peers_request: Record<string, never>
  ice_request: Record<string, never>
  knock_probe: { chatId: string }
  ping: PingPayload
}

export interface PingPayload {
  /**
   * Id of the pool whose key the presence hashes are derived from. Empty when no presence is sent.
   */
  p: string
  /** The sender's presence hash. Omitted while the sender hides its online status. */
  h?: string
  /** Presence hashes to watch. Sent only when the list has changed. */
  w?: string[]
  t1: number
}

/** Frames that a relay sends, by type. */
export interface ServerFrames {
  pool_challenge: { challenges: Record<string, string> }
  pool_authorized: { results: Record<string, boolean> }
  subscribed: { chatId: string }
  unsubscribed: { chatId: string }
  ack: AckPayload
  pong: PongPayload
  presence_update: { h: string; on: boolean; ts?: number }
  peers: { serverId?: string; peers: PeerEntry[] }
  ice_servers: { servers: IceServer[] }
  knock_terms: { chatId: string; epoch: number; difficulty?: number }
  evicted: EvictedPayload
  error: { code: string; chatId?: string; poolId?: string; id?: string }
  event: { type: string; chatId: string; [member: string]: unknown }
}

/**
 * Optional fields shared by "ack" and "pong": presence for one slice of the watch list, the relay's
 * queue size and its clock.
 */
export interface RelayTail {
  /** The watched hashes in this slice that are online. */
  on?: string[]
  /** Position in the watch list where this slice ends, or 0 for the last slice. */
  c?: number
  /** Bytes still queued at the relay for this client. */
  q?: number
  t2?: number
  t3?: number
}

export interface AckPayload extends RelayTail {
  eventId: string
  chatId: string
}

export interface PongPayload extends RelayTail {
  t1?: number
}

export interface PeerEntry {
  serverId: string
  endpoints: string[]
  poolIds?: string[]
  status?: string
  lastSeen?: number
}

export interface IceServer {
  urls: string | string[]
  username?: string
  credential?: string
}

export interface EvictedPayload {
  frames: number
  lost: { c: string; id: string; ts: number }[]
  /**
   * By chat id, the earliest timestamp among the evicted envelopes that are not listed in `lost`.
   */
  folded: Record<string, number>
  chats: Record<string, unknown>
}

export type ClientFrame = FrameOf<ClientFrames>
export type ServerFrame = FrameOf<ServerFrames>
export type RelayFrame = ClientFrame | ServerFrame

type FrameOf<Frames> = {
  [Type in keyof Frames]: { type: Type; payload: Frames[Type] }
}[keyof Frames]

/** The "error" frame codes with which a relay refuses a knock. */
export const KNOCK_REFUSAL_CODES: ReadonlySet<string> = new Set([
  'knock_rate_limited',
  'knock_disabled',
  'knock_underpaid',
])

// ── Parsing relay messages ──

export type RelayMessage = TransportEnvelope | ServerFrame

export const isEnvelope = (message: RelayMessage): message is TransportEnvelope => 'v' in message

/**
 * Parses a message from a relay. Returns undefined if it is malformed; optional fields of the wrong
 * type are dropped.
 */
export function readRelayMessage(text: string): RelayMessage | undefined {
  let message: unknown
  try {
    message = JSON.parse(text)
  } catch (error) {
    console.warn('[PoolRouter] Failed to parse message:', error)
    return undefined
  }
  return readTransport(message) ?? readFrame(message)
}

function readFrame(message: unknown): ServerFrame | undefined {
  const type = isRecord(message) && message.type
  if (!isNonEmptyString(type) || !isFrameType(type)) {
    console.warn('[PoolRouter] Unknown message type:', type)
    return undefined
  }
  const { payload } = message as { payload?: unknown }
  const read = READERS[type](isRecord(payload) ? payload : {})
  if (!read) {
    console.warn('[PoolRouter] Unreadable frame:', type)
    return undefined
  }
  // The cast is safe: `READERS` pairs each frame type with its payload type.
  return { type, payload: read } as ServerFrame
}

type Payload = Record<string, unknown>

const READERS: {
  [Type in keyof ServerFrames]: (payload: Payload) => ServerFrames[Type] | undefined
} = {
  pool_challenge: ({ challenges }) =>
    isRecord(challenges) ? { challenges: filterValues(isString, challenges) } : undefined,
  pool_authorized: ({ results }) =>
    isRecord(results) ? { results: filterValues(isBoolean, results) } : undefined,
  subscribed: readChat,
  unsubscribed: readChat,
  ack: (payload) => {
    const { eventId, chatId } = payload
    if (!isString(eventId) || !isString(chatId)) return undefined
    return Object.assign(readTail(payload), { eventId, chatId })
  },
  pong: (payload) => Object.assign(readTail(payload), pickFields(isNumber, payload, ['t1'])),
  presence_update: (payload) => {
    const { h, on } = payload
    if (!isNonEmptyString(h) || !isBoolean(on)) return undefined
    return { h, on, ...pickFields(isNumber, payload, ['ts']) }
  },
  // Start-up waits for this frame, so a missing list is read as "no peers" rather than rejected.
  peers: (payload) => ({
    ...pickFields(isString, payload, ['serverId']),
    peers: readEach(payload.peers, readPeer),
  }),
  ice_servers: ({ servers }) => ({ servers: readEach(servers, readIceServer) }),
  knock_terms: (payload) => {
    const { chatId, epoch } = payload
    if (!isNonEmptyString(chatId) || !isNumber(epoch)) return undefined
    return { chatId, epoch, ...pickFields(isNumber, payload, ['difficulty']) }
  },
  evicted: ({ frames, lost, folded, chats }) => ({
    frames: isNumber(frames) ? frames : 0,
    lost: readEach(lost, readLost),
    folded: isRecord(folded) ? filterValues(isNumber, folded) : {},
    chats: isRecord(chats) ? chats : {},
  }),
  error: ({ code, chatId, poolId, id, ...more }) => {
    if (!isNonEmptyString(code)) return undefined
    const names = pickFields(isString, { chatId, poolId, id }, ['chatId', 'poolId', 'id'])
    return { ...more, code, ...names }
  },
  event: (payload) => {
    const { type, chatId } = payload
    return isString(type) && isString(chatId) ? { ...payload, type, chatId } : undefined
  },
}

const isFrameType = (type: string): type is keyof ServerFrames => Object.hasOwn(READERS, type)

const isString = (value: unknown): value is string => typeof value === 'string'
const isNumber = (value: unknown): value is number => typeof value === 'number'
const isBoolean = (value: unknown): value is boolean => typeof value === 'boolean'

function readChat({ chatId }: Payload): { chatId: string } | undefined {
  return isNonEmptyString(chatId) ? { chatId } : undefined
}

function readTail(payload: Payload): RelayTail {
  const tail: RelayTail = pickFields(isNumber, payload, ['c', 'q', 't2', 't3'])
  if (Array.isArray(payload.on)) tail.on = payload.on.filter(isString)
  return tail
}

function readPeer(peer: Payload): PeerEntry | undefined {
  const { serverId, endpoints, poolIds } = peer
  if (!isNonEmptyString(serverId)) return undefined
  return {
    serverId,
    endpoints: Array.isArray(endpoints) ? endpoints.filter(isNonEmptyString) : [],
    ...(Array.isArray(poolIds) && { poolIds: poolIds.filter(isNonEmptyString) }),
    ...pickFields(isString, peer, ['status']),
    ...pickFields(isNumber, peer, ['lastSeen']),
  }
}

function readIceServer(server: Payload): IceServer | undefined {
  const { urls } = server
  if (!isString(urls) && !(Array.isArray(urls) && urls.every(isString))) return undefined
  return { urls, ...pickFields(isString, server, ['username', 'credential']) }
}

function readLost({ c, id, ts }: Payload): EvictedPayload['lost'][number] | undefined {
  return isString(c) && isString(id) && isNumber(ts) ? { c, id, ts } : undefined
}

function readEach<Item>(list: unknown, read: (item: Payload) => Item | undefined): Item[] {
  if (!Array.isArray(list)) return []
  return list.flatMap((item: unknown) => (isRecord(item) && read(item)) || [])
}

function filterValues<Value>(
  fits: (value: unknown) => value is Value,
  record: Payload,
): Record<string, Value> {
  const fitting = Object.entries(record).filter((entry): entry is [string, Value] => fits(entry[1]))
  return Object.fromEntries(fitting)
}

function pickFields<Name extends string, Value>(
  fits: (value: unknown) => value is Value,
  payload: Payload,
  names: readonly Name[],
): { [Each in Name]?: Value } {
  const found: { [Each in Name]?: Value } = {}
  for (const name of names) {
    const value = payload[name]
    if (fits(value)) found[name] = value
  }
  return found
}
