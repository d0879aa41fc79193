import { useFolderStore } from '@/stores/folders'
import type { ChatFilter } from '@/stores/use-chat-filter'

/** Adds a new chat to the user's folder that the chat list showed with this filter, so that it appears there. */
export async function addToShownFolder(chatId: string, filter: ChatFilter): Promise<void> {
  if (filter.type !== 'folder') return
  const { userFolders, addChatToFolder } = useFolderStore()
  const folder = userFolders.find(({ id }) => id === filter.folderId)
  if (folder && !folder.systemType) await addChatToFolder(folder.id, chatId)
}
