import type { PoolEntry } from '@/client/contract/types'
import type { FolderRow } from '@/storage/schema'
import type { ChatFilter } from '@/stores/use-chat-filter'
import { folderDisplayName } from '../chat/folders/folder-display-name'

export interface SearchScopeLabel {
  kind: 'folder' | 'pool'
  name: string
}

/** Returns the ids of the chats that the chat list's search covers, or undefined for all chats. */
export function searchScopeChats({
  state,
  visible,
  acrossFolders,
}: {
  state: ChatFilter
  visible: readonly string[]
  acrossFolders: boolean
}): readonly string[] | undefined {
  const isFiltered = state.type === 'folder' || state.type === 'pool'
  return isFiltered && !acrossFolders && visible.length ? visible : undefined
}

/** Returns the name of the folder or pool that the chat list's search is limited to, if any. */
export function searchScopeLabel({
  state,
  scoped,
  folders,
  pools,
}: {
  state: ChatFilter
  scoped: boolean
  folders: readonly Pick<FolderRow, 'id' | 'name' | 'icon' | 'systemType'>[]
  pools: readonly Pick<PoolEntry, 'slug' | 'name'>[]
}): SearchScopeLabel | undefined {
  if (!scoped) return undefined
  if (state.type === 'pool') {
    const name = pools.find(({ slug }) => slug === state.poolSlug)?.name.trim()
    return { kind: 'pool', name: name || state.poolSlug }
  }
  const folder = state.type === 'folder' && folders.find(({ id }) => id === state.folderId)
  if (!folder) return undefined
  const name = folderDisplayName(folder)
  return { kind: 'folder', name: folder.icon ? `${folder.icon} ${name}` : name }
}
