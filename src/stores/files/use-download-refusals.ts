import { createSharedComposable } from '@vueuse/core'
import { shallowReactive, watch } from 'vue'
import type { PreloadRefusal } from '@/files/auto/media-preloader'
import { usePreloaderState } from './use-preloader-state'

/** Looks up why a file was not downloaded automatically. A lookup is reactive for its file alone. */
export const useDownloadRefusals = createSharedComposable(() => {
  const { state } = usePreloaderState()
  const refusals = shallowReactive(new Map<string, PreloadRefusal>())
  watch(
    state,
    ({ refusals: latest }) => {
      for (const [id, refusal] of refusals) if (!latest.includes(refusal)) refusals.delete(id)
      for (const refusal of latest) refusals.set(refusal.fileId, refusal)
    },
    { immediate: true },
  )
  return { refusalFor: (fileId: string) => refusals.get(fileId) }
})
