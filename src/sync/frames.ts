import type { ProtocolEvent, StreamType, TransportEnvelope } from '@/protocol/types'

// The three frames in which members of a chat compare and hand over its history.
// Times of events are microseconds; `lt`, `since` and `wait_ms` are milliseconds. Days are UTC.

/** Events in one answer, and events that one request may ask for. */
export const MAX_EVENTS_PER_CRS = 3000
/** Characters of one answer's JSON text. */
export const MAX_SYNC_FRAME_BYTES = 3 * 1024 * 1024
/** Collection records in one answer. */
export const MAX_STATE_RECORDS_PER_CRS = 500
/** A day with more events is announced by its hours. */
export const MAX_LISTED_IDS = 100

/** A digest of event ids, and how many there are. */
export interface DayDigest {
  h: string
  n: number
}

/** What somebody holds: by stream, then by day, written "YYYY-MM-DD:0". */
export type ChunkState = Partial<Record<StreamType, Record<string, DayDigest>>>

/** By UTC hour, "00" to "23". */
export type HourDigests = Record<string, { n: number; h: string }>

export interface StreamDay {
  st: StreamType
  d: string
}

/** What somebody holds of one day, in detail. */
export type AnnounceDrillDown = StreamDay & {
  /** How many events. */
  n: number
  /** The newest one's time. */
  t: number
} & ({ m: 'ids'; data: { ids: string[] } } | { m: 'hours'; data: { hrs: HourDigests } })

/** A logged event on its way to another member. */
export interface SyncEvent {
  id: string
  ts: number
  /** The logged JSON text, to the letter: members hash it. */
  env: string
  st: StreamType
  /** Its kind, or an empty text. */
  et: string
}

/** A day of one stream with all its events. */
export interface WireChunk {
  id: string
  streamType: StreamType
  date: string
  seq: number
  events: SyncEvent[]
  /** On a received chunk: all that its hashes cover, with what `events` leaves out. */
  listed?: Pick<SyncEvent, 'id' | 'env'>[]
  merkleRoot: string
  hash: string
  previousChunkHash: string | null
}

export interface DrillDownAsk extends StreamDay {
  hrs?: string[]
  ids?: string[]
  /** With hours: only later events are wanted. */
  after?: number
  /** With hours: their ids, and no events. */
  want?: 'ids'
}

export interface DrillDownAnswer extends StreamDay {
  events: SyncEvent[]
  ids?: string[]
}

/** By partition of the chat's collections: their digest. */
export type StateDigests = Record<string, string>
/** By partition, then by bucket: ids of records. */
export type PartitionLists = Record<string, Record<string, string[]>>

interface SyncFrameHead extends ProtocolEvent {
  /** The sender's device, or an empty text. */
  D: string
  /** On a received frame: the event as it was signed. */
  signed?: ProtocolEvent
}

/** What the sender holds. */
export interface ChunkStateAnnounce extends SyncFrameHead {
  T: 'CSA'
  cst: ChunkState
  /** The newest event's time; 0 when there is none. */
  lt: number
  pv: 1
  dd?: AnnounceDrillDown[]
  sst?: StateDigests
}

/** What the sender wants. Days stand as "stream:day:0". */
export interface ChunkRequest extends SyncFrameHead {
  T: 'CRQ'
  rid: string
  need: string[]
  /** Days that both hold, and differently. */
  conf?: string[]
  dd?: DrillDownAsk[]
  /** All events after this time. */
  since?: number
  sneed?: string[]
  sids?: string[]
  /** The asker's session tag. */
  mt?: string
}

/** "cool": ask again after a pause. "nothing": there is nothing to hand over. */
export type RefusalReason = 'cool' | 'nothing'

export interface ChunkResponse extends SyncFrameHead {
  T: 'CRS'
  /** Nothing when nobody asked. */
  rid?: string
  /** The asker's session tag. */
  rt?: string
  chunks: WireChunk[]
  events?: SyncEvent[]
  dd?: DrillDownAnswer[]
  /** There is more: ask again. */
  more?: true
  why?: RefusalReason
  wait_ms?: number
  spl?: PartitionLists
  srec?: TransportEnvelope[]
}

export type SyncFrame = ChunkStateAnnounce | ChunkRequest | ChunkResponse
