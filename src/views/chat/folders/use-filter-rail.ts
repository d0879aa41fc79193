import { computed, watch, watchEffect } from 'vue'
import { localUser } from '@/account/current-user'
import { useSetting } from '@/account/use-setting'
import type { ChatRow, PoolEntry } from '@/client/contract/types'
import { useChatStore } from '@/stores/chat'
import { useFolderStore } from '@/stores/folders'
import { isMemberOf } from '@/stores/chat/open-chat-row'
import { chatsOfClass, trashFolderShown } from '@/stores/folders/folder-rules'
import { useChatFilter } from '@/stores/use-chat-filter'
import { usePlaylists } from '../../playlists/use-playlists'

/**
 * Decides what the filter rail offers. Resets a filter that it no longer offers, or that would hide a
 * chat that the user has just created or joined.
 */
export function useFilterRail(
  chats: () => readonly ChatRow[],
  pools: () => readonly PoolEntry[],
  openChat: () => string | undefined,
) {
  const store = useChatStore()
  const folders = useFolderStore()
  const { filterState, filterChats, setAll, validateFilter, shouldShowFilterSidebar } =
    useChatFilter()

  const isTrashForced = useSetting('showTrashFolder')
  const switches = new Map([
    ['sticker-packs', useSetting('showStickerPackFolder')],
    ['sync', useSetting('showSyncFolder')],
    ['trash', computed(() => trashFolderShown(isTrashForced.value, chats(), folders.folders))],
  ])
  const systemFolders = computed(() =>
    folders.systemFolders.filter(({ systemType = '' }) => switches.get(systemType)?.value),
  )
  const isPlaylistsFolderShown = useSetting('showPlaylistsFolder')
  const { playlists, loaded: arePlaylistsLoaded } = usePlaylists()
  const arePlaylistsOffered = computed(
    () => isPlaylistsFolderShown.value && playlists.value.length > 0,
  )
  /** A single pool has no button, because "All" shows the same chats. */
  const offeredPools = computed(() => (pools().length > 1 ? pools() : []))

  watchEffect(() => {
    const areFoldersKnown = folders.isLoaded && store.chatsSnapshotSeen && localUser() !== null
    validateFilter(
      pools().length ? offeredPools.value : null,
      areFoldersKnown ? [...folders.userFolders, ...systemFolders.value] : null,
    )
    const areGone = arePlaylistsLoaded.value && !arePlaylistsOffered.value
    if (filterState.value.type === 'playlists' && areGone) setAll()
  })

  /** The chats that the user was in when the list began, or opened since, and has not left. */
  let known: Set<string> | undefined
  watch(
    [() => store.chatsSnapshotSeen && chats(), openChat],
    ([rows, chatId]) => {
      if (!rows) return
      known ??= new Set(rows.map(({ id }) => id))
      for (const row of rows) if (!isMemberOf(row)) known.delete(row.id)
      const isOpen = ({ id }: ChatRow) => id === chatId
      const opened = rows.find(isOpen)
      if (!opened || !isMemberOf(opened) || known.has(opened.id)) return
      known.add(opened.id)
      if (!filterChats(rows, folders.folders, store.currentUser?.id).some(isOpen)) setAll()
    },
    { immediate: true },
  )

  return {
    arePlaylistsOffered,
    offeredPools,
    systemFolders,
    isSystemFolderChosen: computed(() => {
      const filter = filterState.value
      return (
        filter.type === 'folder' && systemFolders.value.some(({ id }) => id === filter.folderId)
      )
    }),
    normalChats: computed(() => chatsOfClass('normal', chats(), folders.folders)),
    // While a filter cannot be validated yet, the rail is the user's only way back to all chats.
    isShown: computed(
      () =>
        shouldShowFilterSidebar(pools(), folders.userFolders) ||
        systemFolders.value.length > 0 ||
        arePlaylistsOffered.value ||
        filterState.value.type !== 'all',
    ),
  }
}
