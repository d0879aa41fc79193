import { type NetworkKind, networkKind } from '@/platform/network-kind'
import { isRecord } from '@/protocol/encoding'
import type { FileMetadataRow } from '@/storage/schema'
import {
  DEFAULT_AUTO_DOWNLOAD,
  DEFAULT_AUTO_DOWNLOAD_MAX_AGE_DAYS,
} from '@/storage/settings/registry'
import { mediaCategoryOf } from '../space/usage'

const DAY_MS = 86_400_000

/** Without a positive `maxAgeDays`, no file is too old. */
export type AutoDownloadSettings = typeof DEFAULT_AUTO_DOWNLOAD & { maxAgeDays?: number }

export interface AutoDownloadFile {
  mime: string
  size: number
  state: 'announced' | 'partial' | 'complete'
  /** False if only the file's thumbnail exists. */
  hasBody: boolean
  /** The sender's time. */
  announcedAtMs?: number | undefined
  /** When this device stored the announcement. */
  arrivedAtMs?: number | undefined
}

export interface AutoDownloadContext {
  settings: AutoDownloadSettings
  connection: NetworkKind
  nowMs?: number
}

export type AutoDownloadRefusal =
  | 'no-body'
  | 'off'
  | 'kind-off'
  | 'too-old'
  | 'too-big'
  | 'cellular-denied'
  | 'wifi-denied'
  | 'already-here'

export type AutoDownloadDecision =
  | { download: true }
  | { download: false; reason: AutoDownloadRefusal }

/** Decides whether a file is fetched without being asked for, and if not, why. */
export function autoDownloadDecision(
  file: AutoDownloadFile,
  { settings, connection, nowMs = Date.now() }: AutoDownloadContext,
): AutoDownloadDecision {
  const rule = settings[mediaCategoryOf(file.mime)]
  const { maxAgeDays = 0 } = settings
  if (!file.hasBody) return refuse('no-body')
  if (!settings.enabled) return refuse('off')
  if (!rule.enabled) return refuse('kind-off')
  if (maxAgeDays > 0 && nowMs - earliestTimeOf(file) > maxAgeDays * DAY_MS) return refuse('too-old')
  if (rule.maxSize > 0 && file.size > rule.maxSize) return refuse('too-big')
  // The user is told that files of this kind come on Wi-Fi only, or not at all.
  if (connection === 'cellular' && !rule.onCellular)
    return refuse(rule.onWifi ? 'cellular-denied' : 'kind-off')
  if (connection === 'wifi' && !rule.onWifi) return refuse('wifi-denied')
  return file.state === 'complete' ? refuse('already-here') : { download: true }
}

const refuse = (reason: AutoDownloadRefusal): AutoDownloadDecision => ({ download: false, reason })

/** Returns Infinity if neither time is known, so that the file is never too old. */
const earliestTimeOf = ({ announcedAtMs = 0, arrivedAtMs = 0 }: AutoDownloadFile): number =>
  Math.min(...[announcedAtMs, arrivedAtMs].filter((time) => time > 0))

export const autoDownloadFileOf = (row: FileMetadataRow): AutoDownloadFile => ({
  mime: row.mime,
  size: row.size,
  state: row.downloadStatus === 'none' ? 'announced' : row.downloadStatus,
  hasBody: Boolean(row.ek),
  announcedAtMs: row.announcedAtMs,
  arrivedAtMs: Number(row.createdAt),
})

/** Builds the context for a decision now, from the user's stored settings. */
export function autoDownloadContextOf(
  stored: Readonly<Record<string, unknown>> | null,
): AutoDownloadContext {
  const { mediaAutoDownload: rules, autoDownloadMaxAgeDays: days } = stored ?? {}
  const maxAgeDays = typeof days === 'number' ? days : DEFAULT_AUTO_DOWNLOAD_MAX_AGE_DAYS
  const settings = { ...DEFAULT_AUTO_DOWNLOAD, ...(isRecord(rules) && rules), maxAgeDays }
  return { settings, connection: networkKind() }
}

/** Returns why a file that is not on this device is not downloaded automatically. */
export function autoDownloadRefusalOf(
  row: FileMetadataRow,
  context: AutoDownloadContext,
): AutoDownloadRefusal | undefined {
  if (row.isDeleted || row.downloadStatus === 'complete') return undefined
  const decision = autoDownloadDecision(autoDownloadFileOf(row), context)
  return decision.download ? undefined : decision.reason
}

/** Returns "age" or "size" if that is why a file is not downloaded automatically. */
export function autoDownloadSkipReason(
  row: FileMetadataRow,
  context: AutoDownloadContext | undefined,
): 'age' | 'size' | undefined {
  const reason = context && autoDownloadRefusalOf(row, context)
  if (reason === 'too-old') return 'age'
  return reason === 'too-big' ? 'size' : undefined
}
