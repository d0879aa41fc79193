import { type Ref, shallowRef, watch } from 'vue'
import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import type { BlobLease } from '@/files/cache/media-blob-cache'
import { fitsStickerLimits } from '@/protocol/events/sticker-packs'
import { whenFilesReadable } from '@/stores/files/ports'
import { readStickerMedia, type StickerMedia } from './sticker-media'

export interface StickerFile {
  fileId: string
  /** The chat whose members are asked for the file. */
  chatId: string
  format: string | undefined
  /** As its sender declared it. */
  size: number
  w?: number | undefined
  h?: number | undefined
  /** Whether the whole file is on this device. If loading has failed, it is tried again then. */
  isHeld?: boolean
}

/**
 * Loads a sticker's file, and holds it for as long as `file` returns one. Stays undefined for a
 * sticker that is missing, too large or unsafe to draw.
 */
export function useStickerMedia(
  file: () => StickerFile | undefined,
): Readonly<Ref<StickerMedia | undefined>> {
  const media = shallowRef<StickerMedia>()
  const wanted = (): StickerFile | undefined => {
    const sticker = file()
    const { size = 0, w = 0, h = 0 } = sticker ?? {}
    return fitsStickerLimits({ size, w, h }) ? sticker : undefined
  }

  watch(
    () => wanted()?.fileId,
    (fileId, _, onCleanup) => {
      if (!fileId) return
      let isOver = false
      let lease: BlobLease | undefined
      let isLoading = false

      async function load(): Promise<void> {
        const sticker = wanted()
        if (!sticker || isLoading || lease) return
        isLoading = true
        const wasHeld = sticker.isHeld
        try {
          await whenFilesReadable()
          if (isOver) return
          lease = await getMediaBlobCache().acquire(sticker.fileId, sticker.chatId)
          const read = lease && !isOver ? await readStickerMedia(lease, sticker.format) : undefined
          if (!isOver) media.value = read
        } catch (error) {
          console.warn(`[StickerMessage] The sticker ${fileId} cannot be shown:`, error)
        } finally {
          isLoading = false
          if (isOver) lease?.release()
          else if (!lease && !wasHeld && wanted()?.isHeld) void load()
        }
      }

      const stopWatching = watch(
        () => wanted()?.isHeld,
        (isHeld) => isHeld && void load(),
      )
      onCleanup(() => {
        isOver = true
        stopWatching()
        media.value = undefined
        if (!isLoading) lease?.release()
      })
      void load()
    },
    { immediate: true },
  )
  return media
}
