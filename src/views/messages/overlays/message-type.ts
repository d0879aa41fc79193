import { mimeOf } from '@/files/describe/media-types'
import { isVoiceRecording, videoNoteShapeOf } from '@/protocol/events/file-info'
import type { MessageView } from '@/protocol/types'
import type { FileRecord } from '@/stores/files/file-record'

type DescribedFile = Pick<FileRecord, 'info' | 'mime' | 'name' | 'waveform'>

/**
 * Returns what a message is to its readers, such as "voice" or "album": one with files is sent as a
 * text. `files` has an entry for each of its files, which is undefined until the file is known here.
 */
export function messageTypeOf(
  { type }: Pick<MessageView, 'type'>,
  files: readonly (DescribedFile | undefined)[],
): string {
  if (!files.length || (type !== 'text' && type !== 'file')) return type
  const kinds = files.map((file) => (file ? fileKindOf(file) : 'file'))
  if (kinds.length === 1) return kinds[0]!
  if (kinds.every((kind) => kind === 'image' || kind === 'video')) return 'album'
  return kinds.every((kind) => kind === 'audio') ? 'audios' : 'files'
}

function fileKindOf({ info, mime, name, waveform }: DescribedFile): string {
  if (videoNoteShapeOf(info)) return 'video_note'
  if (isVoiceRecording(info, waveform)) return 'voice'
  const family = mimeOf(mime, name).split('/', 1)[0]!
  return ['image', 'video', 'audio'].includes(family) ? family : 'file'
}
