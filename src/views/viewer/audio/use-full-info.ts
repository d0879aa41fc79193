/*
 * Shows a file's short info at once and replaces it with the full list after a separate read. One
 * watcher follows the short info, the other starts the read when the slide becomes the current
 * one, and `isFull` settles which of them may write.
 */
import { shallowRef, watch } from 'vue'
import { FullInfoTooLargeError, fullFileInfoRef } from '@/protocol/events/file-info'
import type { InfoBlock } from '@/protocol/types'
import { fullFileInfo } from '@/stores/files/file-descriptions'
import type { ViewerSlide } from '../types'
import { useViewer } from '../use-viewer'

/**
 * Returns a file's info: the short list at first, and the full one once its own file is read, unless
 * that is too large.
 */
export function useFullInfo(slide: () => ViewerSlide) {
  const { chatId } = useViewer().inputs
  const info = shallowRef<readonly InfoBlock[]>()
  const isTooLarge = shallowRef(false)
  let isFull = false

  async function readFull(fileId: string): Promise<void> {
    const full = await fullFileInfo(fileId, chatId)
    if (!full) return
    info.value = full
    isFull = true
  }

  watch(
    () => slide().item.info,
    (short) => {
      // Once the full list is shown, a later change of the short one must not replace it.
      if (!isFull) info.value = short
    },
    { immediate: true },
  )
  watch(
    () => slide().offset === 0,
    (isCurrent) => {
      const { fileId, info: short } = slide().item
      // After a failed read `isFull` is still false, so returning to the slide tries again.
      if (isCurrent && !isFull && fullFileInfoRef(short))
        readFull(fileId).catch((error: unknown) => {
          isTooLarge.value = error instanceof FullInfoTooLargeError
          console.warn('[Вложение] опись целиком не прочитана, подпись краткая', error)
        })
    },
    { immediate: true },
  )
  return { info, isTooLarge }
}
