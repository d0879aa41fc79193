/*
 * Checks the wording of ages, departures and mute ends as tables of inputs and expected texts.
 * Where a function takes the current time, the tests pass a fixed one, so the results do not
 * depend on the clock.
 */
import { expect, it } from 'vitest'
import '@/locales/on-demand'
import { MUTE_FOREVER } from '@/protocol/time'
import { type Departure, departureText, relativeTime } from './member-texts'
import { muteStatusText } from './mute-texts'

/**
 * Built from local parts, so the expected 12:00 holds in the time zone of the machine. Months
 * count from zero: 2 is March.
 */
const NOW = new Date(2026, 2, 20, 12, 0)
const MINUTE = 60_000

// Minus five minutes is a date in the future, as from a sender whose clock runs ahead.
it.each([
  [-5, 'just now'],
  [12, '12m ago'],
  [60, '1h ago'],
  [6 * 1440, '6d ago'],
  [8 * 1440, '3/12/2026'],
  [Number.NaN, ''],
])('relativeTime words a date %d minutes back as "%s"', (minutes, text) =>
  expect(relativeTime(new Date(+NOW - minutes * MINUTE), undefined, +NOW)).toBe(text),
)

it.each<[Departure, string]>([
  [{}, 'left, date unknown'],
  [{ leftAt: new Date(Number.NaN) }, 'left, date unknown'],
  [{ leftAt: NOW, leftReason: 'left' }, 'left 03/20/2026, 12:00'],
  [{ leftAt: NOW, leftReason: 'removed' }, 'removed 03/20/2026, 12:00'],
  [
    { leftAt: NOW, leftReason: 'removed', removedBy: 'did:anna' },
    'removed 03/20/2026, 12:00 (by \u2068Anna\u2069)',
  ],
])('departureText(%o) returns "%s"', (departure, text) =>
  expect(departureText(departure, () => 'Anna')).toBe(text),
)

it.each([
  [0, ''],
  [+NOW + 65 * MINUTE, 'Muted until 13:05'],
  [+NOW + 1440 * MINUTE, 'Muted until Mar 21, 12:00'],
  [MUTE_FOREVER, 'Muted indefinitely'],
])('muteStatusText(%d) returns "%s"', (until, text) =>
  expect(muteStatusText(until, +NOW)).toBe(text),
)
