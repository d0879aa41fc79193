import { dateFormat } from '@/locales/dates'
import { sentAtOf, type SentAtFields } from '@/storage/messages/order'

const DAY = { day: 'numeric', month: 'long' } as const
const DAY_OF_YEAR = { ...DAY, year: 'numeric' } as const

/** Returns the local calendar day, such as "2026-01-31". */
export function dayKey(date: Date): string {
  const padded = (part: number, length = 2) => String(part).padStart(length, '0')
  return `${padded(date.getFullYear(), 4)}-${padded(date.getMonth() + 1)}-${padded(date.getDate())}`
}

/** Returns the label of a day separator: today, yesterday or the formatted date. */
export function dayLabel(
  date: Date,
  locale: string,
  { today, yesterday }: { today: string; yesterday: string },
  now = new Date(),
): string {
  const day = dayKey(date)
  if (day === dayKey(now)) return today
  const dayBefore = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1)
  if (day === dayKey(dayBefore)) return yesterday
  const isThisYear = date.getFullYear() === now.getFullYear()
  return dateFormat(locale, isThisYear ? DAY : DAY_OF_YEAR).format(date)
}

/**
 * Returns the index of the first row of the nearest day before that of the row at `index`, or -1 if
 * there is no earlier day.
 */
export function previousDayStart(rows: readonly SentAtFields[], index: number): number {
  const days = rows.slice(0, index + 1).map((row) => dayKey(sentAtOf(row)))
  const last = days.findLastIndex((day) => day !== days[index])
  return last < 0 ? -1 : days.findLastIndex((day, at) => at < last && day !== days[last]) + 1
}
