import { computed, shallowRef } from 'vue'
import { isNonEmptyString } from '@/base/values'
import type { ChatRow } from '@/client/contract/types'
import { readLocalStorageJson, writeLocalStorage } from '@/platform/local-storage'
import { isRecord } from '@/protocol/encoding'
import type { FolderRow } from '@/storage/schema'
import { textFilter } from '@/text/text-filter'
import { chatsInFolder, chatsOfClass, isInPool } from './folders/folder-rules'

/** The part of the chat list that is shown. */
export type ChatFilter =
  | { type: 'all' | 'playlists' }
  | { type: 'pool'; poolSlug: string }
  | { type: 'folder'; folderId: string }

const STORAGE_KEY = 'kiv-chat-filter'
const ALL: ChatFilter = { type: 'all' }

const state = shallowRef(readChatFilter(readLocalStorageJson(STORAGE_KEY)))
const filterState = computed(() => state.value)

/** The page's one chat filter, which is kept across restarts. */
export const useChatFilter = () => ({
  filterState,
  setFilter,
  setAll: () => setFilter(ALL),
  setPool: (poolSlug: string) => setFilter({ type: 'pool', poolSlug }),
  setFolder: (folderId: string) => setFilter({ type: 'folder', folderId }),
  setPlaylists: () => setFilter({ type: 'playlists' }),
  filterChats,
  validateFilter,
  shouldShowFilterSidebar,
})

/** Validates a stored filter. A value of any other shape becomes "all". */
export function readChatFilter(value: unknown): ChatFilter {
  const { type, poolSlug, folderId } = isRecord(value) ? value : {}
  if (type === 'pool' && isNonEmptyString(poolSlug)) return { type, poolSlug }
  if (type === 'folder' && isNonEmptyString(folderId)) return { type, folderId }
  return type === 'playlists' ? { type } : ALL
}

function setFilter(filter: ChatFilter): void {
  state.value = filter
  writeLocalStorage(STORAGE_KEY, JSON.stringify(filter))
}

/** Returns the chats that pass the filter and whose title contains `query`, in their given order. */
function filterChats(
  chats: readonly ChatRow[],
  folders: readonly FolderRow[],
  ownId: string | undefined,
  query = '',
): ChatRow[] {
  const filter = state.value
  const folder = filter.type === 'folder' && folders.find(({ id }) => id === filter.folderId)
  let kept = folder
    ? chatsInFolder(folder, chats, ownId, folders)
    : chatsOfClass('normal', chats, folders)
  if (filter.type === 'pool') kept = kept.filter((chat) => isInPool(chat, filter.poolSlug))
  return chatsWithTitle(kept, query)
}

/** Returns the chats whose title contains the query. */
export function chatsWithTitle<Chats extends readonly ChatRow[]>(chats: Chats, query: string) {
  if (!query.trim()) return chats
  const isWanted = textFilter(query)
  return chats.filter(({ title, name }) => isWanted(title || name))
}

/** Resets the filter to "all" if its pool or folder is not listed. Null means "not known yet". */
function validateFilter(
  pools: readonly { slug: string }[] | null,
  folders: readonly { id: string }[] | null,
): void {
  const filter = state.value
  const isGone =
    (filter.type === 'pool' && pools?.every(({ slug }) => slug !== filter.poolSlug)) ||
    (filter.type === 'folder' && folders?.every(({ id }) => id !== filter.folderId))
  if (isGone) setFilter(ALL)
}

const shouldShowFilterSidebar = (pools: readonly unknown[], folders: readonly FolderRow[]) =>
  pools.length > 1 || folders.some(({ isSystem }) => !isSystem)
