import { type Ref, shallowRef, watch } from 'vue'
import type { useChatStore } from '@/stores/chat'

/** Shorter disconnects are not worth a word. */
const LOST_AFTER_MS = 5000

/** Whether this device has had no connection for a while. */
export function useLostConnection(
  store: Pick<ReturnType<typeof useChatStore>, 'isConnected' | 'isConnectionKnown' | 'currentUser'>,
): Readonly<Ref<boolean>> {
  const isLost = shallowRef(false)
  watch(
    // Nothing connects before the engine is loaded and there is an identity, so that time must not count.
    () => store.isConnected || !store.isConnectionKnown || !store.currentUser,
    (isFine, _, onCleanup) => {
      isLost.value = false
      if (isFine) return
      const timer = setTimeout(() => (isLost.value = true), LOST_AFTER_MS)
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )
  return isLost
}
