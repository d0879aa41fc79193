/*
 * Checks the summary of an auto-download rule with the default photo, video and file rules, and
 * with a video rule that has Wi-Fi turned off.
 */
import { expect, it } from 'vitest'
import '@/locales/on-demand'
import { DEFAULT_AUTO_DOWNLOAD } from '@/storage/settings/registry'
import { autoDownloadRuleSummary } from './auto-download-rules'

const { photos, videos, files } = DEFAULT_AUTO_DOWNLOAD

it.each([
  ['All sizes', photos],
  ['Up to 100 MB, Wi-Fi only', videos],
  ['Up to 100 MB', { ...videos, onWifi: false }],
  ['Off', files],
])('summarises an auto-download rule as "%s"', (summary, rule) =>
  expect(autoDownloadRuleSummary(rule)).toBe(summary),
)
