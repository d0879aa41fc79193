import { useEventListener } from '@vueuse/core'
import { onScopeDispose, readonly, ref } from 'vue'

/** How long the native app has to come to the front. */
export const APP_OPEN_WAIT_MS = 2500

/**
 * Hands a link to the native app. A browser does not say whether an app took it, but this page is
 * hidden if one did.
 */
export function useAppOpening() {
  const isOpening = ref(false)
  const hasFailed = ref(false)
  let stop = (): void => {}

  function open(url: string): void {
    stop()
    let wasHidden = false
    const noteHidden = (): void => void (wasHidden ||= document.hidden)
    const stopVisibility = useEventListener(document, 'visibilitychange', noteHidden)
    const stopPageHide = useEventListener(window, 'pagehide', () => (wasHidden = true))
    const timer = setTimeout(() => {
      noteHidden()
      stop()
      hasFailed.value = !wasHidden
    }, APP_OPEN_WAIT_MS)
    stop = () => {
      clearTimeout(timer)
      stopVisibility()
      stopPageHide()
      isOpening.value = false
    }
    hasFailed.value = false
    isOpening.value = true
    location.href = url
  }

  onScopeDispose(() => stop())
  return { isOpening: readonly(isOpening), hasFailed: readonly(hasFailed), open }
}
