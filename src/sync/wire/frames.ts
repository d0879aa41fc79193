import type { ProtocolEvent, StreamType, TransportEnvelope } from '@/protocol/types'

// The three frames (announce, request, response) with which members compare and exchange history.
// Event times are in microseconds; `lt`, `since` and `wait_ms` are in milliseconds. Days are UTC.

/** The maximum number of events in one response, and so the most that one request may ask for. */
export const MAX_EVENTS_PER_CRS = 3000
/** The maximum length of one response's JSON, in characters. */
export const MAX_SYNC_FRAME_BYTES = 3 * 1024 * 1024
/** The maximum number of collection records in one response. */
export const MAX_STATE_RECORDS_PER_CRS = 500
/** A day with more events than this is announced by per-hour digests instead of event ids. */
export const MAX_LISTED_IDS = 100

/** The hash (`h`) and count (`n`) of one day's event ids. */
export interface DayDigest {
  h: string
  n: number
}

/** A summary of a device's history: digests by stream, then by day, keyed "YYYY-MM-DD:0". */
export type ChunkState = Partial<Record<StreamType, Record<string, DayDigest>>>

/** Event count and id hash by UTC hour, "00" to "23". */
export type HourDigests = Record<string, { n: number; h: string }>

export interface StreamDay {
  st: StreamType
  d: string
}

/** The detailed description of one day in an announce: its event ids or its per-hour digests. */
export type AnnounceDrillDown = StreamDay & {
  /** The number of events on that day. */
  n: number
  /** The time of the day's newest event. */
  t: number
} & ({ m: 'ids'; data: { ids: string[] } } | { m: 'hours'; data: { hrs: HourDigests } })

/** A logged event in the form in which sync sends it. */
export interface SyncEvent {
  id: string
  ts: number
  /** The envelope's JSON exactly as it was logged, because members hash it. */
  env: string
  st: StreamType
  /** The event type, or an empty string if unknown. */
  et: string
}

/** All events of one stream on one day, with the hashes to verify them. */
export interface WireChunk {
  id: string
  streamType: StreamType
  date: string
  seq: number
  events: SyncEvent[]
  /**
   * Set on received chunks: every event that the hashes cover, including invalid ones dropped from
   * `events`.
   */
  listed?: Pick<SyncEvent, 'id' | 'env'>[]
  merkleRoot: string
  hash: string
  previousChunkHash: string | null
}

export interface DrillDownAsk extends StreamDay {
  hrs?: string[]
  ids?: string[]
  /** With `hrs`: return only events after this time. */
  after?: number
  /** With `hrs`: return only the event ids, not the events. */
  want?: 'ids'
}

export interface DrillDownAnswer extends StreamDay {
  events: SyncEvent[]
  ids?: string[]
}

/** The digest of each partition of a chat's collections. */
export type StateDigests = Record<string, string>
/** Record ids by partition, then by bucket. */
export type PartitionLists = Record<string, Record<string, string[]>>

interface SyncFrameHead extends ProtocolEvent {
  /** The sender's device id, or an empty string. */
  D: string
  /** Set on received frames: the original event, for verifying its signature. */
  signed?: ProtocolEvent
}

/** The announce frame: a summary of the history that the sender has. */
export interface ChunkStateAnnounce extends SyncFrameHead {
  T: 'CSA'
  cst: ChunkState
  /** The time of the sender's newest event, or 0 if there is none. */
  lt: number
  pv: 1
  /** Set in the last announce of all days by a member who has the whole history. */
  all?: true
  dd?: AnnounceDrillDown[]
  sst?: StateDigests
}

/** The `since` of a request by somebody who has not received any event yet. */
export const NOTHING_RECEIVED = 1

/** The request frame: the history that the sender wants. Days are keyed "stream:day:0". */
export interface ChunkRequest extends SyncFrameHead {
  T: 'CRQ'
  rid: string
  need: string[]
  /** Days that both sides have, but with different events. */
  conf?: string[]
  dd?: DrillDownAsk[]
  /** Requests all events after this time. */
  since?: number
  sneed?: string[]
  sids?: string[]
  /** The requester's session tag. */
  mt?: string
  /** Set on received requests: the id of the chat key under which the request came. */
  keyId?: string
}

/**
 * Why a response has no events: "cool" asks the requester to wait, "nothing" means there are none
 * to send.
 */
export type RefusalReason = 'cool' | 'nothing'

/**
 * The reason in a response that tells a guest to join again, because the chat was closed when he did. The chat
 * service handles it. Older clients take such a response for an empty one.
 */
export const REOPENED = 'reopened'

/** The reason in a response that tells a guest that the chat was closed to links like his. Handled like `REOPENED`. */
export const CLOSED = 'closed'

export interface ChunkResponse extends SyncFrameHead {
  T: 'CRS'
  /** The id of the request being answered. Absent in an unsolicited response. */
  rid?: string
  /** The requester's session tag, copied from the request. */
  rt?: string
  chunks: WireChunk[]
  events?: SyncEvent[]
  dd?: DrillDownAnswer[]
  /** Set if the response was truncated and the requester should ask again. */
  more?: true
  why?: RefusalReason
  wait_ms?: number
  spl?: PartitionLists
  srec?: TransportEnvelope[]
}

export type SyncFrame = ChunkStateAnnounce | ChunkRequest | ChunkResponse
