import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import { audioOnlyMime } from '@/files/describe/media-types'
import { translate } from '@/locales'
import type { FileRecord } from '@/stores/files/file-record'
import type { Track } from './types'

interface SoundFile extends Pick<FileRecord, 'id' | 'chatId' | 'name' | 'mime'> {
  /** In seconds, as the sender declared it. */
  duration?: number | undefined
}

/** Without `mayDownload`, a file that is not on this device plays only if it can be streamed. */
export const songTrack = (
  { id, chatId, name, mime, duration }: SoundFile,
  { mayDownload = true } = {},
): Track => ({
  fileId: id,
  chatId,
  kind: 'file',
  duration,
  async acquire() {
    const lease = await getMediaBlobCache().acquireForPlayback(id, mayDownload ? chatId : undefined)
    return lease && { url: lease.url, release: lease.release, mime, name }
  },
})

/** `sender` is the name that the user knows the sender by. */
export function voiceTrack(file: SoundFile, sender: string | undefined): Track {
  const title = sender
    ? translate('voice.now_playing_from', { name: sender })
    : translate('voice.now_playing')
  const mime = audioOnlyMime(file.mime, file.name)
  return { ...songTrack({ ...file, mime }), kind: 'voice', title }
}
