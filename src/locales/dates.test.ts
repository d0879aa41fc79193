import { expect, it } from 'vitest'
import { shortDateLabel } from './dates'

const now = new Date(2026, 6, 15, 12)

it.each<[string, Date | number | undefined, string]>([
  ['nothing', undefined, ''],
  ['an unreadable date', Number.NaN, ''],
  ['a clock that was never set', new Date(2019, 11, 31), ''],
  ['today', new Date(2026, 6, 15, 0, 5), '00:05'],
  ['yesterday, less than a day ago', new Date(2026, 6, 14, 23, 30), 'Tue 23:30'],
  ['tomorrow, by the clock of another', new Date(2026, 6, 16, 9), 'Thu 09:00'],
  ['seven days ago', new Date(2026, 6, 8, 12), '07/08 12:00'],
  ['last year', new Date(2025, 6, 15, 12), '07/15/25 12:00'],
])('formats the date for %s', (_, date, label) =>
  expect(shortDateLabel(date, 'en', now)).toBe(label),
)
