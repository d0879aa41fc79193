/*
 * Checks the automatic download decision with a table of files, settings and connections. Each row
 * names only what differs from a small, announced photo and the default settings with a limit of
 * seven days.
 */
import { expect, test } from 'vitest'
import { DEFAULT_AUTO_DOWNLOAD } from '@/storage/settings/registry'
import { autoDownloadDecision } from './auto-download-decision'

const MIB = 2 ** 20
const nowMs = Date.now()
/**
 * Negative days lie ahead: `daysAgo(-9)` is nine days from now, as from a sender whose clock is
 * fast.
 */
const daysAgo = (days: number) => nowMs - days * 86_400_000
const noWifi = { photos: { ...DEFAULT_AUTO_DOWNLOAD.photos, onWifi: false } }
const nowhere = { photos: { ...noWifi.photos, onCellular: false } }

// Rows to which several refusals apply fix the order of the checks: a missing body is named before
// the switch that is off, and "already-here" comes last. An announcement dated nine days ahead
// does not rescue a file that arrived eight days ago, since the earlier time counts. An
// announcement time of 0 counts as unknown.
test.each([
  [{ size: 30 * MIB }, {}, 'cellular', true],
  [{ hasBody: false }, { enabled: false }, 'wifi', 'no-body'],
  [{ state: 'complete' }, { enabled: false }, 'wifi', 'off'],
  [{ mime: 'application/pdf', size: 99 * MIB }, {}, 'wifi', 'kind-off'],
  [{ announcedAtMs: daysAgo(8), arrivedAtMs: nowMs }, {}, 'wifi', 'too-old'],
  [{ announcedAtMs: daysAgo(-9), arrivedAtMs: daysAgo(8) }, {}, 'wifi', 'too-old'],
  [{ announcedAtMs: 0, arrivedAtMs: nowMs }, {}, 'wifi', true],
  [{ arrivedAtMs: daysAgo(800) }, { maxAgeDays: 0 }, 'wifi', true],
  [{ mime: 'video/mp4', size: 150 * MIB, state: 'complete' }, {}, 'wifi', 'too-big'],
  [{ mime: 'video/mp4', size: 80 * MIB }, {}, 'cellular', 'cellular-denied'],
  [{ mime: 'video/mp4', size: 80 * MIB }, {}, 'unknown', true],
  [{}, noWifi, 'wifi', 'wifi-denied'],
  [{}, nowhere, 'cellular', 'kind-off'],
  [{ state: 'complete' }, {}, 'wifi', 'already-here'],
] as const)('decides on %o with %o over %s: %s', (file, settings, connection, expected) => {
  const decision = autoDownloadDecision(
    { mime: 'image/png', size: 1, state: 'announced', hasBody: true, ...file },
    { settings: { ...DEFAULT_AUTO_DOWNLOAD, maxAgeDays: 7, ...settings }, connection, nowMs },
  )
  // Yields true for a download and the reason otherwise, so one column can hold both outcomes.
  expect(decision.download || decision.reason).toBe(expected)
})
