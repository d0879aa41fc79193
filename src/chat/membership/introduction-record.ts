import { omitNullish } from '@/base/values'
import type { Seat } from './seats'

const TIMES = [
  'introducedAt',
  'leftAt',
  'awaitedSince',
  'rolesAt',
  'hotKeyAt',
  'languageAt',
  'profileAt',
  'pictureAt',
  'muteAt',
] as const

/**
 * Normalises a stored seat: drops nullish fields and converts times, which old rows hold as strings
 * or numbers, to dates.
 */
export function introductionRecord(row: Seat): Seat {
  const seat = omitNullish(row) as Seat
  for (const field of TIMES) {
    const time = seat[field]
    if (time !== undefined) seat[field] = new Date(time)
  }
  return seat
}
