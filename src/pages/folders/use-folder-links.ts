/*
 * Turns the "folders" view into refs, subscribing while the feature is supported. `loaded` tells
 * an empty list apart from one that has not arrived yet.
 */
import { ref, shallowRef, watch } from 'vue'
import type { NodeFolderLink, ViewValues } from '@/client/contract/types'
import { chatContract } from '@/stores/chat/chat-contract'
import { useSupported } from '@/stores/chat/use-supported'

/** Follows the local node's folder links. Without such a node they are not supported. */
export function useFolderLinks() {
  const links = shallowRef<readonly NodeFolderLink[]>([])
  const loaded = ref(false)
  const isSupported = useSupported('folders')
  watch(
    isSupported,
    (supported, _, onCleanup) => {
      if (!supported) return
      const show = ({ folders }: ViewValues['folders']) => {
        links.value = folders
        loaded.value = true
      }
      // Ends the subscription before the watcher runs again and when its scope is disposed.
      onCleanup(chatContract().watch('folders', {}, show, { origin: 'auto' }))
    },
    { immediate: true },
  )
  return { links, loaded, isSupported }
}
