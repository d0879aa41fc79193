import type { LinkQuality } from './types'

/**
 * The caps on the sound that we send, in bits per second. A link starts on the first step, which has
 * none, and moves down as its quality falls.
 */
const AUDIO_BITRATE_LADDER = [0, 24_000, 16_000, 12_000]
const LOWEST_STEP = AUDIO_BITRATE_LADDER.length - 1
const RECOVERY_BACKOFF_MS = 15_000
const RECOVERY_BACKOFF_MAX_MS = 240_000
/** So many good samples in a row are needed to move up. */
const GOOD_STREAK_TO_CLIMB = 5

/** Where one link stands. All times are in milliseconds. */
export interface BitrateLadder {
  readonly step: number
  readonly goodStreak: number
  /** No step up before this time. */
  readonly recoverAfter: number
  /** How many steps up did not hold. Each one doubles the wait before the next. */
  readonly failedRecoveries: number
  /** Whether the last move was a step up. */
  readonly ascending: boolean
  /** Since when the link has had no cap, or 0 if it has one. */
  readonly topSince: number
}

export const freshLadder: BitrateLadder = {
  step: 0,
  goodStreak: 0,
  recoverAfter: 0,
  failedRecoveries: 0,
  ascending: false,
  topSince: 0,
}

/** Returns the ladder after one more sample of the link. */
export function stepLadder(ladder: BitrateLadder, state: LinkQuality, now: number): BitrateLadder {
  if (state === 'good') return stepUp(ladder, now)
  return stepDown(ladder, now, state === 'bad' ? 2 : 1)
}

/** The cap in bits per second, or 0 for none. */
export const ladderCap = ({ step }: BitrateLadder): number => AUDIO_BITRATE_LADDER[step]!

export const recoveryBackoff = (failedRecoveries: number): number =>
  Math.min(RECOVERY_BACKOFF_MS * 2 ** failedRecoveries, RECOVERY_BACKOFF_MAX_MS)

function stepDown(ladder: BitrateLadder, now: number, steps: number): BitrateLadder {
  const failedRecoveries = ladder.failedRecoveries + Number(ladder.ascending)
  return {
    step: Math.min(ladder.step + steps, LOWEST_STEP),
    goodStreak: 0,
    recoverAfter: now + recoveryBackoff(failedRecoveries),
    failedRecoveries,
    ascending: false,
    topSince: 0,
  }
}

function stepUp(before: BitrateLadder, now: number): BitrateLadder {
  const ladder = { ...before, goodStreak: before.goodStreak + 1 }
  const backoff = recoveryBackoff(ladder.failedRecoveries)
  if (ladder.step === 0) {
    const topSince = ladder.topSince || now
    const hasHeld = ladder.failedRecoveries > 0 && now - topSince >= backoff
    const forgiven = { failedRecoveries: 0, recoverAfter: 0, ascending: false }
    return { ...ladder, topSince, ...(hasHeld && forgiven) }
  }
  if (ladder.goodStreak < GOOD_STREAK_TO_CLIMB || now < ladder.recoverAfter) return ladder
  const step = ladder.step - 1
  return {
    ...ladder,
    step,
    goodStreak: 0,
    recoverAfter: now + backoff,
    ascending: true,
    topSince: step === 0 ? now : 0,
  }
}
