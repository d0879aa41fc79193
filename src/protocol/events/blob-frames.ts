import { isNonEmptyString } from '@/base/values'
import { isRecord } from '../encoding'
import type { ProtocolEvent } from '../types'

/** One installation of a member. Tabs of the same browser profile share a device id. */
export interface BlobPeer {
  did: string
  device?: string | undefined
}

/** Tells `holder` to send `count` consecutive chunks of a beacon's `need`, starting at `first`. */
export interface BlobShare {
  holder: BlobPeer
  first: number
  count: number
}

/** What a file transfer frame says, apart from its sender and its file. */
export type BlobMessage =
  /** Asks who holds these chunks. Nobody is asked to send yet. */
  | { kind: 'request'; need: readonly string[] }
  /** Lists the chunks that are still missing, and who is to send which. */
  | { kind: 'beacon'; need: readonly string[]; shares?: readonly BlobShare[] | undefined }
  /** Lists all that a holder is going to send, replacing its earlier claim. */
  | { kind: 'claim'; hashes: readonly string[] }
  /** Carries one encrypted chunk as base64, not yet checked against its hash. */
  | { kind: 'chunk'; hash: string; data: string }
  | { kind: 'not-held'; hashes: readonly string[] }
  /** The requester has finished or given up. */
  | { kind: 'complete' }

export type BlobFrame<Kind extends BlobMessage['kind'] = BlobMessage['kind']> = Extract<
  BlobMessage,
  { kind: Kind }
> & { sender: BlobPeer; fileId: string }

export const BLOB_FRAME_CODES = {
  request: 'BRQ',
  beacon: 'BRA',
  claim: 'BSC',
  chunk: 'BRS',
  'not-held': 'BRN',
  complete: 'BRC',
} as const

// File ids and chunk hashes become file names in the native shells, so their alphabets are strict.
export const isFileId = (value: unknown): value is string =>
  typeof value === 'string' && /^[\w-]{1,64}$/.test(value)

export const isChunkHash = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)

export const buildBlobFrame = (frame: BlobFrame): ProtocolEvent => ({
  T: BLOB_FRAME_CODES[frame.kind],
  S: frame.sender.did,
  ...(frame.sender.device && { D: frame.sender.device }),
  fid: frame.fileId,
  ...writeMessage(frame),
})

function writeMessage(message: BlobMessage): Record<string, unknown> {
  switch (message.kind) {
    case 'request':
      return { need: message.need }
    case 'beacon':
      return { need: message.need, ...(message.shares && { to: message.shares.map(writeShare) }) }
    case 'claim':
      return { claim: message.hashes }
    case 'chunk':
      return { bchunks: [{ h: message.hash, d: message.data }] }
    case 'not-held':
      return { absent: message.hashes }
    case 'complete':
      return {}
  }
}

const writeShare = ({ holder, first, count }: BlobShare) => ({
  d: holder.did,
  ...(holder.device && { dv: holder.device }),
  f: first,
  n: count,
})

export const readSender = ({ S, D }: ProtocolEvent): BlobPeer | null => readPeer(S, D)

/** Validates an untrusted file transfer frame. Returns null if any part of it is malformed. */
export function readBlobFrame(event: ProtocolEvent): BlobFrame | null {
  const sender = readSender(event)
  if (!sender || !isFileId(event.fid)) return null
  const message = readMessage(event)
  return message && { ...message, sender, fileId: event.fid }
}

function readMessage({ T, need, to, claim, absent, bchunks }: ProtocolEvent): BlobMessage | null {
  switch (T) {
    case 'BRQ':
      return isHashList(need) ? { kind: 'request', need } : null
    case 'BRA':
      return isHashList(need) ? readBeacon(need, to) : null
    case 'BSC':
      return isHashList(claim) ? { kind: 'claim', hashes: claim } : null
    case 'BRS':
      return readChunk(bchunks)
    case 'BRN':
      return isHashList(absent) ? { kind: 'not-held', hashes: absent } : null
    case 'BRC':
      return { kind: 'complete' }
    default:
      return null
  }
}

/** Shares must lie within `need` and must not overlap, which bounds the work that they cause. */
function readBeacon(need: string[], to: unknown): BlobMessage | null {
  if (to === undefined) return { kind: 'beacon', need }
  if (!Array.isArray(to)) return null
  const shares: BlobShare[] = []
  let end = 0
  for (const entry of to) {
    const share = readShare(entry)
    if (!share || share.first < end) return null
    end = share.first + share.count
    shares.push(share)
  }
  return end <= need.length ? { kind: 'beacon', need, shares } : null
}

function readShare(value: unknown): BlobShare | null {
  if (!isRecord(value)) return null
  const { d, dv, f: first, n: count } = value
  const holder = readPeer(d, dv)
  return holder && isCount(first) && isCount(count) ? { holder, first, count } : null
}

function readChunk(list: unknown): BlobMessage | null {
  const [chunk]: unknown[] = Array.isArray(list) ? list : []
  if (!isRecord(chunk) || !isChunkHash(chunk.h) || typeof chunk.d !== 'string') return null
  return { kind: 'chunk', hash: chunk.h, data: chunk.d }
}

function readPeer(did: unknown, device: unknown): BlobPeer | null {
  if (!isNonEmptyString(did)) return null
  if (device === undefined) return { did }
  return isNonEmptyString(device) ? { did, device } : null
}

const isHashList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every(isChunkHash)

const isCount = (value: unknown): value is number =>
  typeof value === 'number' && Number.isSafeInteger(value) && value >= 0
