/*
 * Wires folder sync to one chat service. `chatsOf` builds the chat side, and `folderPasses` joins
 * such a side to a desktop bridge and to link and item tables in the service's database.
 */
import type { ChatService } from '@/chat/chat-service'
import { readOwnStanding } from '@/chat/membership/read-own-standing'
import { LocalClient } from '@/client/local/local-client'
import {
  DesktopFolderAdapter,
  type FolderSyncBridge,
} from '@/folder-sync/access/desktop-folder-access'
import { FolderItemIndex } from '@/folder-sync/links/folder-item-index'
import { FolderLinkTable } from '@/folder-sync/links/folder-link-table'
import { FolderSyncEngine } from '@/folder-sync/pass/folder-sync-engine'
import type { FolderSyncDeps } from '@/folder-sync/ports'
import type { AvatarRow } from '@/storage/schema'
import { folderSyncDeps } from '@/stores/folder-sync/folder-sync-deps'
import { contractDeps } from '../chat/contract'

/** The chats of one engine as folder sync sees them. */
export function chatsOf(service: ChatService, me: () => AvatarRow | null): FolderSyncDeps {
  const client = new LocalClient(contractDeps(service, me))
  return folderSyncDeps({
    client: () => client,
    // Awaits the file service on each call, so these dependencies can be built before it is ready.
    chatFiles: async (chatId) => (await service.whenFileService()).getChatFiles(chatId),
    downloadFile: async (fileId, chatId) =>
      (await service.whenFileService()).downloadFile(fileId, chatId, undefined, {
        background: true,
      }),
    // Reads `me` at call time, so a later change of avatar counts.
    ownStanding: (chatId) => readOwnStanding(service, chatId, me()?.did),
  })
}

/** Returns a function that runs one pass over a link. */
export function folderPasses(service: ChatService, chat: FolderSyncDeps, bridge: FolderSyncBridge) {
  const links = new FolderLinkTable(service.db)
  const engine = new FolderSyncEngine({
    adapter: new DesktopFolderAdapter(bridge),
    chat,
    links,
    index: new FolderItemIndex(service.db),
    // Grants the lock at once, with a release that does nothing.
    lockWrites: async () => () => {},
  })
  // Loads the link anew for each pass, so changes stored in between take effect. The id must name
  // an existing link.
  return async (linkId: string) => engine.runOnce((await links.get(linkId))!)
}
