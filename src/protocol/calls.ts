import type { CallFacts } from './types'

/** All that is known of one call, folded from its events. */
export type CallRecord = CallFacts

export type CallState = 'ongoing' | 'finished' | 'declined' | 'missed'

/** A call whose end never came counts as ongoing for one day. */
export const CALL_ABANDONED_AFTER_MS = 86_400_000

/** One device of one member in a call. */
export const spotOf = (did: string, device?: string): string => (device ? `${did}#${device}` : did)

export const didOfSpot = (spot: string): string => spot.split('#', 1)[0]!

export function callState(call: CallRecord, now: number): CallState {
  const ended = call.durationSec !== undefined
  if (ended && callWasConnected(call)) return 'finished'
  if (!ended && now - call.startedAt <= CALL_ABANDONED_AFTER_MS) return 'ongoing'
  return call.rejectedBy?.length ? 'declined' : 'missed'
}

export function callWasConnected({ initiator, participants, spots }: CallRecord): boolean {
  if (new Set(spots).size > 1) return true
  return initiator ? participants.some((did) => did !== initiator) : new Set(participants).size > 1
}
