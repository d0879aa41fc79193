import { useEventListener } from '@vueuse/core'
import { computed, type Ref, shallowRef, watch } from 'vue'
import { useSetting } from '@/account/use-setting'
import { useChatStore } from '@/stores/chat'
import { useFolderStore } from '@/stores/folders'
import { useChatFilter } from '@/stores/use-chat-filter'
import { searchScopeChats, searchScopeLabel } from './search-scope'
import { HITS_PER_PAGE, useMessageSearch } from './use-message-search'

/** Searches the messages of the chats that the chat list's current filter shows. */
export function useSidebarSearch(query: Readonly<Ref<string>>) {
  const store = useChatStore()
  const folderStore = useFolderStore()
  const { filterState, filterChats } = useChatFilter()
  const acrossFolders = useSetting('searchAcrossFolders')

  const chatIds = computed(() =>
    searchScopeChats({
      state: filterState.value,
      visible: filterChats(store.allChats, folderStore.folders, store.currentUser?.id)
        .map(({ id }) => id)
        // Sorted, so that a chat moving up the list does not count as a new scope.
        .sort(),
      acrossFolders: acrossFolders.value,
    }),
  )
  const scopeLabel = computed(() =>
    searchScopeLabel({
      state: filterState.value,
      scoped: chatIds.value !== undefined,
      folders: folderStore.folders,
      pools: store.poolsSnapshot.pools,
    }),
  )

  const limit = shallowRef(HITS_PER_PAGE)
  watch(query, () => (limit.value = HITS_PER_PAGE))
  const search = useMessageSearch({ query, chatIds, limit })
  // Messages may have arrived while a chat covered a phone's chat list.
  useEventListener(document, 'ionWillOpen', () => void search.refresh())
  const hasMore = computed(() => search.total.value > search.hits.value.length)

  /** Asks for another page of hits, unless the previous page has not arrived yet. */
  function loadMore(): void {
    if (hasMore.value && search.hits.value.length >= limit.value) limit.value += HITS_PER_PAGE
  }

  return { ...search, scopeLabel, hasMore, loadMore }
}
