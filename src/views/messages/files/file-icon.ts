/*
 * Maps a MIME type to an icon by prefix first, then exact match or substring, so
 * `application/gzip` counts as an archive and an empty type as a document.
 */
import {
  archiveOutline,
  documentOutline,
  documentTextOutline,
  imageOutline,
  musicalNotesOutline,
  videocamOutline,
} from 'ionicons/icons'

export function fileIconForMime(mime: string): string {
  if (mime.startsWith('image/')) return imageOutline
  if (mime.startsWith('video/')) return videocamOutline
  if (mime.startsWith('audio/')) return musicalNotesOutline
  if (mime === 'application/pdf') return documentTextOutline
  return /zip|archive/.test(mime) ? archiveOutline : documentOutline
}
