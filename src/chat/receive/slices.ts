import { isDeclaringChatMetadata, isGenesisEnvelope } from '@/protocol/codes'
import type { RawEventRow } from '@/storage/schema'
import { relayTimeOf } from '@/protocol/events/envelope'
import { type VerifiedEvent, affectsMembership } from './apply/verified-event'

/** The number of synced events applied before the chat's lock is released for live events. */
export const SYNC_SLICE_SIZE = 100

type Placed = Pick<RawEventRow, 'streamType' | 'timestamp'>

/**
 * Splits a batch of logged events into slices. All membership events go in the first, because the
 * rest are checked against them.
 */
export function splitSyncSlices<Row extends Placed>(
  rows: readonly Row[],
  size = SYNC_SLICE_SIZE,
): Row[][] {
  if (!(size >= 1)) throw new Error(`размер порции должен быть положительным: ${size}`)
  if (rows.length <= size) return splitIntoBatches(rows, size)
  const isMembership = ({ streamType }: Placed) => streamType === 'membership'
  const membership = rows.filter(isMembership)
  const others = rows.filter((row) => !isMembership(row)).sort((a, b) => timeOf(a) - timeOf(b))
  return [...splitIntoBatches(membership, membership.length), ...splitIntoBatches(others, size)]
}

/** Puts the newest slice first, after the one with the membership events. */
export function newestFirst<Row extends Placed>(slices: readonly Row[][]): Row[][] {
  const [first, ...others] = slices
  if (!first) return []
  const isMembership = first.every(({ streamType }) => streamType === 'membership')
  return isMembership ? [first, ...others.reverse()] : [...others.reverse(), first]
}

/** Rows written by older versions may have no timestamp. */
const timeOf = ({ timestamp }: Placed): number => timestamp || 0

export function splitIntoBatches<Item>(list: readonly Item[], size: number): Item[][] {
  const pieces: Item[][] = []
  for (let at = 0; at < list.length; at += size) pieces.push(list.slice(at, at + size))
  return pieces
}

type Ordered = Pick<VerifiedEvent, 'transport' | 'metadata'>

/**
 * Sorts events so that dependencies come first: genesis, class declarations, membership, then the
 * rest.
 */
export const sortForApply = <Event extends Ordered>(events: readonly Event[]): Event[] =>
  [...events].sort((a, b) => rankOf(a) - rankOf(b) || shownAt(a) - shownAt(b))

const shownAt = ({ metadata, transport }: Ordered): number => relayTimeOf(metadata, transport.ts)

function rankOf({ metadata }: Ordered): number {
  if (isGenesisEnvelope(metadata)) return 0
  if (isDeclaringChatMetadata(metadata)) return 1
  return affectsMembership(metadata) ? 2 : 3
}
