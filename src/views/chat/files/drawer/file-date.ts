import { currentLocale } from '@/locales'
import { dateFormat } from '@/locales/dates'
import type { FileRecord } from '@/stores/files/file-record'

const DAY = { day: 'numeric', month: 'short', year: 'numeric' } as const

/** Returns when a file was sent. `createdAt` alone would date late history by its arrival. */
export const sentAtMs = (file: Pick<FileRecord, 'announcedAtMs' | 'createdAt'>): number =>
  file.announcedAtMs ?? Number(file.createdAt)

/** Formats a file's date. Returns undefined for a number that is no valid time. */
export function fileDateText(ms = Number.NaN): string | undefined {
  const date = new Date(ms)
  return Number.isNaN(date.getTime()) ? undefined : dateFormat(currentLocale(), DAY).format(date)
}
