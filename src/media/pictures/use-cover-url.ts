import { type Ref, shallowRef, watch } from 'vue'
import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import type { BlobLease } from '@/files/cache/media-blob-cache'
import { safeMediaType } from '@/files/cache/safe-media-url'
import { loadImage } from '@/platform/canvas'
import { fileDescription } from '@/stores/files/file-descriptions'

const MAX_BYTES = 10 * 1024 * 1024
const MAX_PIXELS = 16_000_000

/**
 * Borrows the picture of a track's cover file until the effect scope ends. Stays undefined for a
 * file that is unsafe to draw and, unless `mayDownload` is set, for one that is not on this device.
 */
export function useCoverUrl(
  fileId: () => string | undefined,
  chatId: () => string,
  { mayDownload = false } = {},
): Readonly<Ref<string | undefined>> {
  const url = shallowRef<string>()
  watch(
    fileId,
    async (id, _, onCleanup) => {
      if (!id) return
      const run: { isOver?: true; lease?: BlobLease | undefined } = {}
      onCleanup(() => {
        run.isOver = true
        url.value = undefined
        run.lease?.release()
      })
      try {
        run.lease = await borrowCover(id, chatId(), mayDownload)
        if (run.isOver) run.lease?.release()
        else url.value = run.lease?.url
      } catch (error) {
        console.warn('[Cover] A cover did not load:', error)
      }
    },
    { immediate: true },
  )
  return url
}

/** The cover's sender chose its type and size, so both are checked before anything is drawn. */
async function borrowCover(
  id: string,
  chatId: string,
  mayDownload: boolean,
): Promise<BlobLease | undefined> {
  const file = await fileDescription(id, chatId)
  const isDrawable = file && !file.isDeleted && safeMediaType(file.mime).startsWith('image/')
  if (!isDrawable || file.mime.includes('svg') || file.size > MAX_BYTES) return undefined
  if (!mayDownload && file.downloadStatus !== 'complete') return undefined
  const lease = await getMediaBlobCache().acquire(id, file.chatId)
  if (!lease) return undefined
  const size = await loadImage(lease.url).catch(() => undefined)
  if (size && size.naturalWidth * size.naturalHeight <= MAX_PIXELS) return lease
  lease.release()
  return undefined
}
