import { useTimeoutFn } from '@vueuse/core'
import { volumeHigh, volumeLow, volumeMute } from 'ionicons/icons'
import { computed, shallowRef } from 'vue'
import { mediaVolume, setMediaVolume } from '../sound/media-volume'

const CLOSE_AFTER_MS = 3000

/** The state of a volume slider that closes by itself a while after its last use. */
export function useMiniPlayerVolume() {
  const volumeOpen = shallowRef(false)
  let isHeld = false
  const closing = useTimeoutFn(() => (volumeOpen.value = false), CLOSE_AFTER_MS, {
    immediate: false,
  })

  function arm(): void {
    if (isHeld) closing.stop()
    else closing.start()
  }

  return {
    volumeOpen,
    volumeIcon: computed(() => {
      if (mediaVolume.value <= 0) return volumeMute
      return mediaVolume.value < 0.5 ? volumeLow : volumeHigh
    }),
    mediaVolume,
    openVolume() {
      volumeOpen.value = true
      arm()
    },
    closeVolume() {
      isHeld = false
      closing.stop()
      volumeOpen.value = false
    },
    onVolume({ target }: Event) {
      if (target instanceof HTMLInputElement) setMediaVolume(Number(target.value))
      arm()
    },
    /** Keeps the slider open, for example while the pointer is pressed on it. */
    holdVolume(hold: boolean) {
      isHeld = hold
      if (hold) closing.stop()
      else if (volumeOpen.value) arm()
    },
  }
}
