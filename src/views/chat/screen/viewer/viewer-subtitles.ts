import { onScopeDispose } from 'vue'
import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import { DOCUMENT_MAX_BYTES } from '@/media/documents/document-kind'
import { fileDescription } from '@/stores/files/file-descriptions'
import { subtitlesToWebVtt } from '@/text/subtitles'

/**
 * Returns a function that converts a subtitle file to WebVTT and returns its URL. The URLs work
 * until the current effect scope is disposed.
 */
export function useSubtitleUrls(chatId: string) {
  const urls = new Map<string, Promise<string | undefined>>()
  let isOver = false
  onScopeDispose(() => {
    isOver = true
    for (const making of urls.values()) void making.then((url) => url && URL.revokeObjectURL(url))
  })

  async function convert(fileId: string): Promise<string | undefined> {
    // The user's language chooses subtitles by itself, so "Play" would fetch and convert any file.
    const { size = 0 } = (await fileDescription(fileId, chatId)) ?? {}
    if (size > DOCUMENT_MAX_BYTES) throw new Error(`${size} bytes are too many for subtitles`)
    const lease = await getMediaBlobCache().acquire(fileId, chatId)
    try {
      const bytes = lease && new Uint8Array(await lease.blob.arrayBuffer())
      if (!bytes || isOver) return undefined
      return URL.createObjectURL(new Blob([subtitlesToWebVtt(bytes)], { type: 'text/vtt' }))
    } finally {
      lease?.release()
    }
  }

  return async (fileId: string): Promise<string | undefined> => {
    const making =
      urls.get(fileId) ??
      convert(fileId).catch((error: unknown) => {
        console.warn('[ChatView] Subtitles were not converted:', error)
        return undefined
      })
    urls.set(fileId, making)
    const url = await making
    // A failure is not kept, so that the next request tries again.
    if (!url) urls.delete(fileId)
    return url
  }
}
