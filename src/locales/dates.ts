// Formatters are cached because creating one costs more than rendering the row that uses it.
const formats = new WeakMap<Intl.DateTimeFormatOptions, Map<string, Intl.DateTimeFormat>>()

/**
 * Returns a cached formatter. Pass a constant as `options`: the cache is keyed by object identity.
 */
export function dateFormat(
  locale: string,
  options: Intl.DateTimeFormatOptions,
): Intl.DateTimeFormat {
  let byLocale = formats.get(options)
  if (!byLocale) formats.set(options, (byLocale = new Map()))
  let format = byLocale.get(locale)
  if (!format) {
    format = new Intl.DateTimeFormat(regionalForm(locale), options)
    byLocale.set(locale, format)
  }
  return format
}

/**
 * Adds the device's region to a language without one. In English, 01/08 is a day in January or in
 * August, depending on the country.
 */
function regionalForm(locale: string): string {
  const device = globalThis.navigator?.language
  const region = device && new Intl.Locale(device).region
  return region && !new Intl.Locale(locale).region ? `${locale}-${region}` : locale
}

const TIME = { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const
const WEEKDAY = { weekday: 'short' } as const
const DAY = { day: '2-digit', month: '2-digit' } as const
const DAY_OF_YEAR = { ...DAY, year: '2-digit' } as const

const DAY_MS = 86_400_000
/** Dates before this year are assumed to come from a clock that was never set. */
const FIRST_YEAR = 2020

/** Formats a time in 24-hour form, such as 09:05, in every language. */
export const timeOfDay = (date: Date, locale: string): string =>
  dateFormat(locale, TIME).format(date)

const MONTH_DAY = { month: 'short', day: 'numeric' } as const

/** Formats a date such as "May 5 09:05". Returns an empty string for an invalid date. */
export const monthDayAndTime = (date: Date, locale: string): string =>
  Number.isNaN(date.getTime())
    ? ''
    : `${dateFormat(locale, MONTH_DAY).format(date)} ${timeOfDay(date, locale)}`

/**
 * Formats a date compactly for lists: the time, preceded by the weekday or date unless it is today.
 */
export function shortDateLabel(
  date: Date | number | null | undefined,
  locale: string,
  now = new Date(),
): string {
  if (date === null || date === undefined) return ''
  const day = new Date(date)
  if (!(day.getFullYear() >= FIRST_YEAR)) return ''
  const time = timeOfDay(day, locale)
  if (isSameDay(day, now)) return time
  return `${dateFormat(locale, dayOptions(day, now)).format(day)} ${time}`
}

function dayOptions(day: Date, now: Date): Intl.DateTimeFormatOptions {
  const age = now.getTime() - day.getTime()
  // The sender of a message chooses its date, which can be in the future.
  if (age > -DAY_MS && age < 7 * DAY_MS) return WEEKDAY
  return day.getFullYear() === now.getFullYear() ? DAY : DAY_OF_YEAR
}

export const isSameDay = (one: Date, other: Date): boolean =>
  one.getDate() === other.getDate() &&
  one.getMonth() === other.getMonth() &&
  one.getFullYear() === other.getFullYear()

const DATE_AND_TIME = { dateStyle: 'medium', timeStyle: 'medium', hourCycle: 'h23' } as const

/** Formats a full date with its time. A value that is no valid date is returned as text. */
export function dateAndTime(value: Date | number | string, locale: string): string {
  const date = new Date(value)
  return Number.isNaN(date.getTime())
    ? String(value)
    : dateFormat(locale, DATE_AND_TIME).format(date)
}
