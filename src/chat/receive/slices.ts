import { isDeclaringChatMetadata, isGenesisEnvelope } from '@/protocol/codes'
import type { RawEventRow } from '@/storage/schema'
import { type CheckedEvent, touchesMembership } from './apply'

/** So many events are applied before others of the chat have their turn. */
export const SYNC_SLICE_SIZE = 100

type Placed = Pick<RawEventRow, 'streamType' | 'timestamp'>

/** Cuts a batch of logged events. Membership comes first and whole: it decides about the rest. */
export function splitSyncSlices<Row extends Placed>(
  rows: readonly Row[],
  size = SYNC_SLICE_SIZE,
): Row[][] {
  if (!(size >= 1)) throw new Error(`размер порции должен быть положительным: ${size}`)
  if (rows.length <= size) return inPieces(rows, size)
  const isMembership = ({ streamType }: Placed) => streamType === 'membership'
  const membership = rows.filter(isMembership)
  const others = rows.filter((row) => !isMembership(row)).sort((a, b) => timeOf(a) - timeOf(b))
  return [...inPieces(membership, membership.length), ...inPieces(others, size)]
}

/** Rows of older versions may lack it. */
const timeOf = ({ timestamp }: Placed): number => timestamp || 0

export function inPieces<Item>(list: readonly Item[], size: number): Item[][] {
  const pieces: Item[][] = []
  for (let at = 0; at < list.length; at += size) pieces.push(list.slice(at, at + size))
  return pieces
}

type Ordered = Pick<CheckedEvent, 'transport' | 'metadata'>

/** Each event after those that it may depend on. */
export const inApplyOrder = <Event extends Ordered>(events: readonly Event[]): Event[] =>
  [...events].sort((a, b) => rankOf(a) - rankOf(b) || a.transport.ts - b.transport.ts)

function rankOf({ metadata }: Ordered): number {
  if (isGenesisEnvelope(metadata)) return 0
  if (isDeclaringChatMetadata(metadata)) return 1
  return touchesMembership(metadata) ? 2 : 3
}
