type Time = Date | number | string | null | undefined

const DAY_MS = 86_400_000

/** Whether a time is named, and is one. */
export const hasTimestamp = (time: Time): boolean =>
  typeof time === 'number' ? Number.isFinite(time) && time > 0 : timeOf(time) !== undefined

/** The whole days until a left chat is erased. */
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
