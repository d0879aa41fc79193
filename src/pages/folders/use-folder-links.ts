import { onScopeDispose, ref, shallowRef } from 'vue'
import type { NodeFolderLink } from '@/client/contract/types'
import { useChatStore } from '@/stores/chat'

/** Follows the local node's folder links. Without such a node the list is empty. */
export function useFolderLinks() {
  const { facade } = useChatStore()
  const links = shallowRef<readonly NodeFolderLink[]>([])
  const loaded = ref(false)
  try {
    const onFolders = ({ folders }: { folders: NodeFolderLink[] }) => {
      links.value = folders
      loaded.value = true
    }
    onScopeDispose(facade.watch('folders', {}, onFolders, { origin: 'auto' }))
  } catch {
    // The page's own client refuses this view.
    loaded.value = true
  }
  return { links, loaded }
}
