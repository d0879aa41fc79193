/*
 * Turns a file record into a viewer item, choosing its shape by the media type derived from the
 * record's type and name.
 */
import { omitNullish } from '@/base/values'
import { displayTitleOf } from '@/files/describe/info-blocks'
import { mimeOf } from '@/files/describe/media-types'
import { readThumbnail } from '@/media/pictures/read-thumbnail'
import type { FileRecord } from '@/stores/files/file-record'
import type { ViewerItem } from '../../viewer/types'

/** Describes a file for the media viewer, which adds the URL of its bytes itself. */
export function fileToViewerItem(file: FileRecord): ViewerItem {
  const { id: fileId, name, size: fileSize, info, coverFileId: posterFileId, duration } = file
  const mime = mimeOf(file.mime, name)
  const item = { fileId, fileName: name, fileSize, mime, ...omitNullish({ info }) }
  // Pictures carry no `kind`, and need neither poster nor duration.
  if (mime.startsWith('image/')) return item
  const kind = (['video', 'audio'] as const).find((each) => mime.startsWith(`${each}/`))
  if (!kind) return { ...item, kind: 'other' }
  // Audio is named by the title from its info. Poster and duration are left out if unknown.
  return {
    ...item,
    kind,
    fileName: kind === 'audio' ? displayTitleOf(info, name) : name,
    ...omitNullish({ poster: readThumbnail(file.thumb)?.url, posterFileId, duration }),
  }
}
