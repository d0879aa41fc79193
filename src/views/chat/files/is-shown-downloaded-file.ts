import { isPersonBlocked } from '@/stores/blocked-list'
import type { FileRecord } from '@/stores/files/file-record'

/**
 * Whether the viewer's gallery includes a file: the requested one, and all that are on this device,
 * except those of blocked people.
 */
export const isShownDownloadedFile = (file: FileRecord, requestedId: string): boolean =>
  file.id === requestedId ||
  (!file.isDeleted && file.downloadStatus === 'complete' && !isPersonBlocked(file.senderDid))
