type Time = Date | number | string | null | undefined

export type LeftChatAction = 'return' | 'return-knock' | 'return-ask-invite' | 'block' | 'purge'

const DAY_MS = 86_400_000

/** Returns the buttons of the left-chat banner: a way back first, then the two ways out. */
export function leftChatActions(form: string, returnable: boolean | undefined): LeftChatAction[] {
  const askFor = form === 'direct' ? 'return-knock' : 'return-ask-invite'
  return [returnable ? 'return' : askFor, 'block', 'purge']
}

/** Whether the value is a valid timestamp. Numbers must be positive. */
export const hasTimestamp = (time: Time): boolean =>
  typeof time === 'number' ? Number.isFinite(time) && time > 0 : timeOf(time) !== undefined

/**
 * Returns the whole days until a chat that the user left is erased, or undefined without a valid
 * time.
 */
export function purgeCountdown(
  purgeAt: Time,
  now: number,
): { days: number; due: boolean } | undefined {
  const time = timeOf(purgeAt)
  if (time === undefined) return undefined
  const left = time - now
  return left > 0 ? { days: Math.floor(left / DAY_MS), due: false } : { days: 0, due: true }
}

function timeOf(time: Time): number | undefined {
  if (time === null || time === undefined || time === '') return undefined
  const ms = new Date(time).getTime()
  return Number.isNaN(ms) ? undefined : ms
}
