/*
 * Waits for the page's file service, then builds the chat access of folder sync on the page's own
 * chat contract, with downloads through that service and the user's standing read from the page's
 * database. The same service is handed on as the source of file events.
 */
import { getAvatarForChat } from '@/account/identity/chat-avatars'
import { readOwnStanding } from '@/chat/membership/read-own-standing'
import { db } from '@/storage/database'
import { chatContract } from '../chat/chat-contract'
import { chatFileDescriptions } from '../files/file-descriptions'
import { whenFileService } from '../files/ports'
import { folderSyncDeps } from './folder-sync-deps'
import type { ChatsOfFolderSync } from './ports'

/** Gives folder sync access to the chats of this page. */
export async function loadPageChats(): Promise<ChatsOfFolderSync> {
  const files = await whenFileService()
  const deps = folderSyncDeps({
    client: chatContract,
    chatFiles: chatFileDescriptions,
    downloadFile: (fileId, chatId) =>
      files.downloadFile(fileId, chatId, undefined, { background: true }),
    ownStanding: async (chatId) =>
      readOwnStanding({ db }, chatId, (await getAvatarForChat(chatId))?.did),
  })
  return { deps, fileEvents: files }
}
