import type { ParticipationRecord } from '@/storage/schema'

const DAY_MS = 24 * 3600 * 1000

/** How long after leaving a chat the user can rejoin with all its messages still stored. */
export const LEAVING_GRACE_MS = 7 * DAY_MS
/** How long after leaving a chat we keep serving its membership events to other members. */
export const DEPARTED_SERVING_MS = 30 * DAY_MS

export type ParticipationState = NonNullable<ParticipationRecord['state']>

/** The join and leave facts of our seat in a chat. Times are epoch milliseconds. */
export interface OwnSeat {
  leftByOwnLeave: boolean
  /** In milliseconds, like `joinedAt`. */
  leftAt?: number | undefined
  joinedAt?: number | undefined
}

export interface ParticipationStep {
  /** The record to store, or null if the chat should be erased. */
  record: ParticipationRecord | null
  action: 'none' | 'mark' | 'clear' | 'retire' | 'purge'
}

export const participationOf = (record?: ParticipationRecord | null): ParticipationState =>
  record?.state ?? 'member'

/**
 * Computes the next step of our participation in a chat: member, leaving, departed and finally
 * erased.
 */
export function nextParticipation(
  record: ParticipationRecord | null | undefined,
  ownSeat: OwnSeat | null | undefined,
  now: number,
): ParticipationStep {
  const present: ParticipationRecord = record ?? { state: 'member' }
  const { leftAt, joinedAt, leftByOwnLeave } = ownSeat ?? {}
  if (participationOf(present) === 'member') {
    const isLeft =
      leftByOwnLeave &&
      leftAt !== undefined &&
      (joinedAt === undefined || leftAt >= joinedAt) &&
      (present.since === undefined || leftAt > present.since)
    if (!isLeft) return { record: present, action: 'none' }
    return { record: { state: 'leaving', since: now, leftAt }, action: 'mark' }
  }

  const left = present.leftAt ?? present.since
  if (joinedAt !== undefined && left !== undefined && joinedAt > left)
    return { record: { state: 'member', since: joinedAt }, action: 'clear' }

  const age = now - (present.since ?? 0)
  if (age >= DEPARTED_SERVING_MS) return { record: null, action: 'purge' }
  if (present.state === 'leaving' && age >= LEAVING_GRACE_MS)
    return { record: { ...present, state: 'departed' }, action: 'retire' }
  return { record: present, action: 'none' }
}
