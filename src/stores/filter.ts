import type { ChatRow } from '@/client/contract/types'
import type { FolderRow } from '@/storage/schema'
import { chatVisibility } from './folders/rules'

/** The chats that the list shows, in their order. `ownId` is the identity that folders ask for. */
function filterChats(
  chats: readonly ChatRow[],
  folders: readonly FolderRow[],
  _ownId: string | undefined,
  query = '',
): ChatRow[] {
  const trash = folders.find(({ systemType }) => systemType === 'trash')
  const wanted = query.trim().toLowerCase()
  return chats.filter(
    (chat) =>
      chatVisibility(chat, trash) === 'normal' &&
      (!wanted || (chat.title || chat.name || '').toLowerCase().includes(wanted)),
  )
}

export const useChatFilter = () => ({ filterChats })
