import { createSharedComposable } from '@vueuse/core'
import { onScopeDispose, readonly, shallowRef } from 'vue'
import type { PlaylistEntry } from '@/client/contract/types'
import { useChatStore } from '@/stores/chat'

/** All playlists of the user's chats. All users of this composable share one watch. */
export const usePlaylists = createSharedComposable(() => {
  const playlists = shallowRef<readonly PlaylistEntry[]>([])
  const loaded = shallowRef(false)
  try {
    const stop = useChatStore().facade.watch(
      'playlists',
      {},
      (value) => {
        playlists.value = value.playlists
        loaded.value = true
      },
      { origin: 'auto' },
    )
    onScopeDispose(stop)
  } catch (error) {
    console.warn('[Playlists] The playlists cannot be watched:', error)
  }
  return { playlists: readonly(playlists), loaded: readonly(loaded) }
})
