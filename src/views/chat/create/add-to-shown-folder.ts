import { useFolderStore } from '@/stores/folders'
import { useChatFilter } from '@/stores/use-chat-filter'

/** Adds a new chat to the user's folder that the chat list is showing, so that it appears there. */
export async function addToShownFolder(chatId: string): Promise<void> {
  const filter = useChatFilter().filterState.value
  if (filter.type !== 'folder') return
  const { userFolders, addChatToFolder } = useFolderStore()
  const folder = userFolders.find(({ id }) => id === filter.folderId)
  if (folder && !folder.systemType) await addChatToFolder(folder.id, chatId)
}
