import { isPlayableMime, mimeOf, UNKNOWN_MIME } from '@/files/describe/media-types'
import { translate } from '@/locales'
import { fileSizeText } from '@/locales/byte-format'
import { downloadPercent, type FileRecord } from '@/stores/files/file-record'
import { nodeFiles } from '@/stores/files/ports'
import { shownFileName } from '@/text/shown-file-name'
import type { FileAction } from '../component-types'

/** What the bodies of a file message show about their file. */
export interface ShownFile {
  id: string
  /** As the sender wrote it. Pass it through `shownFileName` before it is displayed. */
  name: string
  mime: string
  sizeText: string
  stateText: string
  isComplete: boolean
  isPartial: boolean
  /** Whether the download waits for somebody who has the file. */
  isStalled: boolean
  /** Whether a part of the file is here, and the rest is arriving or awaited. */
  hasProgress: boolean
  percent: number
  /** False for a deleted file and for one whose record is missing. No press acts on those. */
  isUsable: boolean
  isFetchOffered: boolean
  /** A local node does not stop a download once it has begun. */
  isCancelOffered: boolean
}

export type FileBody = 'picture' | 'video' | 'note' | 'voice' | 'audio' | 'card'

const MAX_TYPE_LABEL_CHARS = 12

export function shownFileOf(
  id: string,
  record: FileRecord | undefined,
  missingKey = 'common.loading',
): ShownFile {
  const isComplete = record?.downloadStatus === 'complete'
  const isPartial = record?.downloadStatus === 'partial'
  const isUsable = record?.isDeleted === false
  const percent = record?.chunks.length ? (downloadPercent(record) ?? 100) : 0
  const isNodes = nodeFiles() !== null
  const isRunning = isNodes ? record?.downloadActive : isPartial
  const isAwaited = Boolean(record?.downloadStalled && record.downloadedChunks)
  const hasProgress = isPartial || (isAwaited && !isComplete)
  const state = isComplete ? 'here' : hasProgress ? 'coming' : 'not_here'
  return {
    id,
    name: record ? record.name : translate(missingKey),
    mime: record?.mime || UNKNOWN_MIME,
    sizeText: record ? fileSizeText(record.size) : '',
    stateText: record ? translate(`file_message.${state}`, { percent }) : '',
    isComplete,
    isPartial,
    isStalled: Boolean(record?.downloadStalled),
    hasProgress,
    percent,
    isUsable,
    isFetchOffered: isUsable && !isComplete && !isRunning,
    isCancelOffered: hasProgress && !isNodes,
  }
}

/** Chooses how a file is drawn. `hasImage` is whether a thumbnail or the picture itself is at hand. */
export function fileBodyOf(
  { name, mime, isComplete }: Pick<ShownFile, 'name' | 'mime' | 'isComplete'>,
  hasImage: boolean,
): FileBody {
  if (mime.startsWith('image/') && hasImage) return 'picture'
  const effective = mimeOf(mime, name)
  if (effective.startsWith('video/') && (hasImage || isComplete)) return 'video'
  return effective.startsWith('audio/') ? 'audio' : 'card'
}

/** Returns the action for a press on a file's body. Audio and video open before they are complete. */
export function pressActionOf(
  { mime, isComplete }: Pick<ShownFile, 'mime' | 'isComplete'>,
  body: FileBody,
): FileAction {
  if (body === 'audio') return 'file-open'
  if (!isComplete && !isPlayableMime(mime)) return 'file-download'
  return body === 'card' ? 'file-open' : 'preview-image'
}

/** Returns a short label for a file's type, such as "PDF". */
export function typeLabelOf({ name, mime }: Pick<ShownFile, 'name' | 'mime'>): string {
  if (mime === 'application/pdf') return 'PDF'
  const extension = shownFileName(name.slice(name.lastIndexOf('.') + 1), MAX_TYPE_LABEL_CHARS)
  const family = ['image', 'video', 'audio'].find((each) => mime.startsWith(`${each}/`))
  return extension.toUpperCase() || translate(`file_message.kind_${family ?? 'file'}`)
}
