import { NO_SPACE } from '@/folder-sync/links/rejections'
import { hasTranslation, translate } from '@/locales'
import type { FolderDirection } from '@/storage/schema'

export const directionText = (direction: FolderDirection = 'both'): string =>
  translate(`folderSync.direction_${direction}`)

/** Says why a file did not pass. */
export function rejectionReasonText(code: string): string {
  if (code === NO_SPACE) return translate('downloads.reason_no_space')
  const key = `folderSync.reason_${code}`
  return hasTranslation(key) ? translate(key) : translate('folderSync.reason_unknown', { code })
}

/** Says why a folder's files cannot be sent from where they lie. */
export function serveRefusalText(code: string): string {
  const key = `folderSync.serve_blocked_${code.replaceAll('-', '_')}`
  return hasTranslation(key)
    ? translate(key)
    : translate('folderSync.serve_blocked_reason', { code })
}
