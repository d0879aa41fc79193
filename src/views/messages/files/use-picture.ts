import { type Ref, shallowRef, watch } from 'vue'
import { ConcurrencyLimiter } from '@/base/limiter'
import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import { type BlobLease, MAX_IDLE_BYTES } from '@/files/cache/media-blob-cache'
import { safeMediaType } from '@/files/cache/safe-media-url'
import { useNearView } from '@/media/use-near-view'
import { loadImage } from '@/platform/canvas'
import type { FileRecord } from '@/stores/files/file-record'
import { whenFilesReadable } from '@/stores/files/ports'
import { checkImageTransparency, type SizedImage } from '../animation/image-transparency'

export interface Picture extends SizedImage {
  isTransparent: boolean
}

/** A file of a few kilobytes can declare a size that takes gigabytes and seconds to paint. */
const MAX_PIXELS = 64_000_000

const loads = new ConcurrencyLimiter(3)

/**
 * Loads a downloaded picture once its element comes near the view, and holds its bytes until the
 * effect scope ends. Stays undefined for a picture that cannot be decoded or is unsafe to draw.
 */
export function usePicture(
  record: () => FileRecord | undefined,
  element: () => Element | null,
): Readonly<Ref<Picture | undefined>> {
  const picture = shallowRef<Picture>()
  const hasFailed = shallowRef(false)
  const isWanted = () => isDrawable(record()) && !hasFailed.value
  const isNear = useNearView(() => (isWanted() && !picture.value ? element() : undefined))

  watch(
    () => isWanted() && (isNear.value || picture.value !== undefined),
    (shouldHold, _, onCleanup) => {
      const file = record()
      if (!shouldHold || !file) return
      let isOver = false
      let lease: BlobLease | undefined
      onCleanup(() => {
        isOver = true
        picture.value = undefined
        lease?.release()
      })
      void loads.run(async () => {
        try {
          // After a reload the rows are drawn before the services that read the bytes have started.
          await whenFilesReadable()
          if (!isOver) lease = await getMediaBlobCache().acquire(file.id)
          const decoded = lease && !isOver ? await decode(lease, file.name) : undefined
          if (!isOver) picture.value = decoded
        } catch (error) {
          if (isOver) return
          console.warn(`[FileMessage] The picture ${file.id} cannot be shown:`, error)
          hasFailed.value = true
        } finally {
          if (isOver) lease?.release()
        }
      })
    },
  )
  return picture
}

/** SVG is left out by its type, because a small one can take the renderer many seconds. */
const isDrawable = (file: FileRecord | undefined): boolean =>
  file?.downloadStatus === 'complete' &&
  !file.isDeleted &&
  file.size <= MAX_IDLE_BYTES &&
  file.mime.startsWith('image/') &&
  safeMediaType(file.mime).startsWith('image/')

async function decode({ url, blob }: BlobLease, name: string): Promise<Picture> {
  // Loading reads only the header. The pixels are decoded below.
  const element = await loadImage(url)
  const { naturalWidth: width, naturalHeight: height } = element
  if (width * height > MAX_PIXELS) throw new Error(`Too large: ${width} × ${height} pixels`)
  await element.decode()
  const image = { url, blob, width, height }
  return { ...image, isTransparent: await checkImageTransparency(image, name) }
}
