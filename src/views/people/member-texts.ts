import { currentLocale, translate } from '@/locales'
import { dateFormat } from '@/locales/dates'
import { bidiIsolated } from '@/text/bidi-isolated'

const TIME = { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const
const NUMERIC_MOMENT = { day: '2-digit', month: '2-digit', year: 'numeric', ...TIME } as const
const DATE_ONLY = {}
export const DATE_AND_TIME_FORMAT = {
  day: 'numeric',
  month: 'short',
  year: 'numeric',
  ...TIME,
} as const

/** Formats a date that came from another member. Returns "" for an invalid date. */
export const memberDate = (
  date: Date,
  options: Intl.DateTimeFormatOptions = NUMERIC_MOMENT,
): string => (Number.isNaN(date.getTime()) ? '' : dateFormat(currentLocale(), options).format(date))

/** Returns a text such as "5m ago". Dates older than a week are formatted with `olderFormat`. */
export function relativeTime(
  date: Date,
  olderFormat: Intl.DateTimeFormatOptions = DATE_ONLY,
  now = Date.now(),
): string {
  const minutes = Math.floor((now - date.getTime()) / 60_000)
  const hours = Math.floor(minutes / 60)
  const days = Math.floor(hours / 24)
  if (minutes < 1) return translate('time.just_now')
  if (minutes < 60) return translate('time.minutes_ago', { n: minutes })
  if (hours < 24) return translate('time.hours_ago', { n: hours })
  return days < 7 ? translate('time.days_ago', { n: days }) : memberDate(date, olderFormat)
}

export interface Departure {
  leftAt?: Date | undefined
  leftReason?: 'left' | 'removed' | undefined
  /** The DID of the member who did the removal. */
  removedBy?: string | undefined
}

/** Says when a former member left, or when and by whom they were removed. */
export function departureText(
  { leftAt, leftReason, removedBy }: Departure,
  nameOf: (did: string) => string,
): string {
  const date = leftAt && memberDate(leftAt)
  if (!date) return translate('participants.left_unknown')
  if (leftReason !== 'removed') return translate('participants.left_at', { date })
  if (!removedBy) return translate('participants.removed_at', { date })
  return translate('participants.removed_by', { date, by: bidiIsolated(nameOf(removedBy)) })
}

/** Shortens a public key for display, keeping its start and end. */
export function shortKey(key: string | undefined): string {
  if (!key) return translate('participant_card.na')
  return key.length > 16 ? `${key.slice(0, 8)}...${key.slice(-8)}` : key
}
