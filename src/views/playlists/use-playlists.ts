import { createSharedComposable } from '@vueuse/core'
import { computed, onScopeDispose, readonly, shallowRef } from 'vue'
import type { PlaylistEntry } from '@/client/contract/types'
import { useChatStore } from '@/stores/chat'

/** All playlists of the user's chats. All users of this composable share one watch. */
export const usePlaylists = createSharedComposable(() => {
  const store = useChatStore()
  const stored = shallowRef<readonly PlaylistEntry[]>([])
  const loaded = shallowRef(false)
  /** A direct chat is stored under the name that its creator gave it, which may be the user's own. */
  const playlists = computed(() =>
    stored.value.map((playlist) => {
      const chatTitle = store.rowOf(playlist.chat)?.title || playlist.chatTitle
      return chatTitle === playlist.chatTitle ? playlist : { ...playlist, chatTitle }
    }),
  )
  try {
    const stop = store.facade.watch(
      'playlists',
      {},
      (value) => {
        stored.value = value.playlists
        loaded.value = true
      },
      { origin: 'auto' },
    )
    onScopeDispose(stop)
  } catch (error) {
    console.warn('[Playlists] The playlists cannot be watched:', error)
  }
  return { playlists, loaded: readonly(loaded) }
})
