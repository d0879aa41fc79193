// Every control message between a client and a relay. Times are microseconds since 1970.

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
  /** The pool whose key makes the hashes; empty when no presence is sent. */
  p: string
  /** The sender's own hash; present only while it shows itself. */
  h?: string
  /** Hashes to watch, sent only when the list changed. */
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

/** What "ack" and "pong" may both carry: presence of a piece of the watch list, and the queue. */
export interface RelayTail {
  /** Watched hashes of this piece that are online. */
  on?: string[]
  /** Position in the watch list where this piece ends; 0 at its end. */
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
  /** The smallest time of the envelopes that are not named one by one, by chat. */
  folded: Record<string, number>
  chats: Record<string, unknown>
}

export type ClientFrame = FrameOf<ClientFrames>
export type ServerFrame = FrameOf<ServerFrames>
export type RelayFrame = ClientFrame | ServerFrame

type FrameOf<Frames> = {
  [Type in keyof Frames]: { type: Type; payload: Frames[Type] }
}[keyof Frames]

/** Codes of an "error" frame that answer a knock. */
export const KNOCK_REFUSAL_CODES: ReadonlySet<string> = new Set([
  'knock_rate_limited',
  'knock_disabled',
  'knock_underpaid',
])
