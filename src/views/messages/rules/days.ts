/** The calendar day here, as "2026-01-31". */
export function dayKey(date: Date): string {
  const padded = (part: number, length = 2) => String(part).padStart(length, '0')
  return `${padded(date.getFullYear(), 4)}-${padded(date.getMonth() + 1)}-${padded(date.getDate())}`
}

/** What stands above the messages of a day. */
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
  return formatOf(locale, date.getFullYear() !== now.getFullYear()).format(date)
}

// Making one takes longer than drawing a row.
const formats = new Map<string, Intl.DateTimeFormat>()

function formatOf(locale: string, withYear: boolean): Intl.DateTimeFormat {
  const key = `${locale}:${withYear}`
  const known = formats.get(key)
  if (known) return known
  const format = new Intl.DateTimeFormat(locale, {
    day: 'numeric',
    month: 'long',
    ...(withYear && { year: 'numeric' }),
  })
  formats.set(key, format)
  return format
}
