import { steadyNow } from '@/base/steady-now'
import { compareStrings } from '@/base/values'
import type { SyncContext } from '../sync-context'
import type { ChunkRequest } from '../wire/frames'
import type { Namings } from './day-ledger'

// Decides who goes first when several members could say the same.

/** How long a member waits for each other member whose turn to answer comes first. */
export const TURN_MS = 150
/** In a larger chat, the turns follow more closely. */
const MAX_TURNS = 30
/** How long a member who is catching up lets the others go first. */
export const CATCHING_UP_MS = 1000
/** How long the others wait for the member who announced a day to send it. */
export const ANNOUNCER_LEAD_MS = 10_000
/** How long after an announce its sender is expected to send the announced days. */
const ANNOUNCER_TERM_MS = 60_000

interface TurnOrder {
  /** What all members draw the order from. */
  seed: string
  /** The DID of the member who needs the answer. */
  asker?: string
}

/** Returns how long (ms) to let other members go first with what any of them could say. */
export async function turnDelay(
  context: SyncContext,
  chatId: string,
  { seed, asker }: TurnOrder,
): Promise<number> {
  const { S: own } = await context.frameHeader(chatId)
  const members = (await context.options.memberDids?.(chatId)) ?? []
  const others = members.filter((member) => member !== asker && member !== own)
  const spacing = TURN_MS * Math.min(1, MAX_TURNS / others.length)
  return (
    placeAmong(own, others, seed) * spacing + (context.flow.isArriving(chatId) ? CATCHING_UP_MS : 0)
  )
}

/**
 * Returns who announced what a request asks for, if that was recently. That member serves it at once,
 * and the others only in their place.
 */
export function findAnnouncer(
  { ledger }: SyncContext,
  chatId: string,
  { sneed, sids }: ChunkRequest,
  days: readonly string[],
): keyof Namings | undefined {
  const since = steadyNow() - ANNOUNCER_TERM_MS
  const namings = days.map((day) => ledger.namingsOf(chatId, day))
  if (sneed || sids) namings.push(ledger.collectionNamings(chatId))
  const isRecent = (whose: keyof Namings) =>
    namings.some((naming) => (naming?.[whose]?.at ?? -Infinity) >= since)
  // Members may have announced different versions of a day. Each of them serves its own.
  if (isRecent('own')) return 'own'
  return isRecent('others') ? 'others' : undefined
}

/**
 * Returns how many of the `others` have their turn before `own`. The order is drawn from `seed`, so
 * all members agree on it.
 */
export function placeAmong(own: string, others: readonly string[], seed: string): number {
  const place = hash(seed + own)
  const earlier = others.filter((other) => {
    const theirs = hash(seed + other)
    return theirs < place || (theirs === place && compareStrings(other, own) < 0)
  })
  return earlier.length
}

/** A fast non-cryptographic hash (FNV-1a). Members only need to spread evenly. */
function hash(text: string): number {
  let value = 0x811c9dc5
  for (let at = 0; at < text.length; at++)
    value = Math.imul(value ^ text.charCodeAt(at), 0x01000193) >>> 0
  return value
}
