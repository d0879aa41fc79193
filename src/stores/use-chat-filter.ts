import type { ChatRow } from '@/client/contract/types'
import type { FolderRow } from '@/storage/schema'
import { chatVisibility } from './folders/chat-visibility'

/** Returns the ordinary chats whose title matches the query, in their original order. */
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
