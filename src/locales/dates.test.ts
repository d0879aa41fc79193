/*
 * Checks the compact date labels against a fixed present, and the regional order of day and month.
 */
import { expect, it, vi } from 'vitest'
import { dateFormat, shortDateLabel } from './dates'

/**
 * Months count from 0, so this is noon on Wednesday, 15 July 2026.
 */
const now = new Date(2026, 6, 15, 12)

// Exactly seven days ago is no longer under the limit of 7 * DAY_MS, so it shows a date and not a
// weekday.
it.each<[string, Date | number | undefined, string]>([
  ['nothing', undefined, ''],
  ['an unreadable date', Number.NaN, ''],
  ['a clock that was never set', new Date(2019, 11, 31), ''],
  ['today', new Date(2026, 6, 15, 0, 5), '00:05'],
  ['yesterday, less than a day ago', new Date(2026, 6, 14, 23, 30), 'Tue 23:30'],
  ['tomorrow, by the clock of another', new Date(2026, 6, 16, 9), 'Thu 09:00'],
  ['next month, by the clock of another', new Date(2026, 7, 16, 9), '08/16 09:00'],
  ['seven days ago', new Date(2026, 6, 8, 12), '07/08 12:00'],
  ['last year', new Date(2025, 6, 15, 12), '07/15/25 12:00'],
])('formats the date for %s', (_, date, label) =>
  expect(shortDateLabel(date, 'en', now)).toBe(label),
)

it.each([
  ['en', 'en-US', '07/15'],
  ['en', 'en-GB', '15/07'],
  ['en', 'fr-FR', '15/07'],
  ['en', 'en', '07/15'],
  ['es-AR', 'en-US', '15/7'],
])('writes a date in %s as the country of a device in %s does', (locale, device, date) => {
  vi.stubGlobal('navigator', { language: device })
  // The options are a new object in each case, so no formatter cached for an earlier region is
  // reused.
  expect(dateFormat(locale, { day: '2-digit', month: '2-digit' }).format(now)).toBe(date)
  vi.unstubAllGlobals()
})
