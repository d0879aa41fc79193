/*
 * Mirrors the database's chat folders in memory and sends each edit of a user folder to the
 * account's other devices. Edits go to the database and not to the refs; the live query then
 * delivers the new rows, from which the user and system lists are computed. shareChange is the
 * common path of every edit: store, publish, schedule a save of the vault. Until initialize has
 * subscribed and the first rows have arrived, the list is empty and lookups find no folder.
 */
import { defineStore } from 'pinia'
import { computed, shallowRef } from 'vue'
import { saveVaultLater } from '@/account/save-vault-later'
import { logError } from '@/base/errors'
import { plainCopy } from '@/base/plain-copy'
import type { ChatRow } from '@/client/contract/types'
import { publishFolderChange } from '@/collections/personal/shared-folders'
import { secureId } from '@/protocol/encoding'
import { type ChatDatabase, db as pageDatabase } from '@/storage/database'
import { liveQuery } from '@/storage/db/live-query'
import type { FolderRow } from '@/storage/schema'
import type { FolderPatch } from '@/storage/user/folders'
import { AccountFolders, type FolderPublisher } from './account-folders'
import { chatsInFolder, unreadChatsInFolder } from './folder-rules'
import { ensureSystemFolders } from './system-folders'

const ORDER_STEP = 10

export type FolderFields = Pick<
  FolderRow,
  'name' | 'icon' | 'conditions' | 'includedChatIds' | 'excludedChatIds'
>

/** The folders of the chat list, kept in step with the account's other devices. */
export const useFolderStore = defineStore('folders', () =>
  setUpFolderStore(pageDatabase, publishFolderChange),
)

export function setUpFolderStore(db: ChatDatabase, publish: FolderPublisher) {
  const account = new AccountFolders(db, publish)
  const folders = shallowRef<readonly FolderRow[]>([])
  const userFolders = computed(() => folders.value.filter(({ isSystem }) => !isSystem))
  const isLoaded = shallowRef(false)
  let subscription: { unsubscribe(): void } | undefined

  function initialize(): void {
    // A second call does nothing, so there is one live query at a time until dispose clears the
    // variable.
    if (subscription) return
    // Not awaited: it handles its own errors, and the folders that it adds reach the list through
    // the live query.
    void ensureSystemFolders(db)
    subscription = liveQuery(() => db.chatFolders.orderBy('order').toArray()).subscribe({
      next(rows) {
        folders.value = rows
        isLoaded.value = true
      },
      error: logError('[FolderStore] liveQuery error:'),
    })
  }

  async function shareChange(id: string, change: Promise<void>): Promise<void> {
    // The caller has already started the write. Publishing gets only the id, so the row must be
    // stored first; if the write fails, nothing is published or saved.
    await change
    await account.publishStored(id)
    saveVaultLater()
  }

  async function createFolder(fields: FolderFields): Promise<FolderRow> {
    // User folders at 10 and 30 give 40; with none, the leading 0 gives 10. System folders are
    // left out, because their orders start at 9000 and would push new folders behind them.
    const order = Math.max(0, ...userFolders.value.map((each) => each.order)) + ORDER_STEP
    // The id and the order come after the spread, so fields of the same name can't replace them.
    const folder = { ...folderFields(fields), id: secureId('folder'), order }
    await shareChange(folder.id, db.putUserFolder(folder))
    return folder
  }

  const changeFolder = (id: string, patch: FolderPatch) =>
    shareChange(id, db.updateUserFolder(id, patch))

  // The patch is computed from the stored lists. It also lifts an earlier exclusion, so the chat
  // doesn't end up in both lists.
  const addChatToFolder = (folderId: string, chatId: string) =>
    changeFolder(folderId, ({ includedChatIds = [], excludedChatIds = [] }) =>
      includedChatIds.includes(chatId)
        ? undefined
        : {
            includedChatIds: [...includedChatIds, chatId],
            excludedChatIds: excludedChatIds.filter((id) => id !== chatId),
          },
    )

  // Excludes the chat even if it was never included by hand.
  const removeChatFromFolder = (folderId: string, chatId: string) =>
    changeFolder(folderId, ({ includedChatIds = [], excludedChatIds = [] }) => ({
      includedChatIds: includedChatIds.filter((id) => id !== chatId),
      excludedChatIds: [...excludedChatIds, chatId],
    }))

  const folderOf = (folderId: string) => folders.value.find(({ id }) => id === folderId)

  return {
    folders: computed(() => folders.value),
    userFolders,
    systemFolders: computed(() => folders.value.filter(({ isSystem }) => isSystem)),
    isLoaded: computed(() => isLoaded.value),
    initialize,
    createFolder,
    updateFolder: (id: string, changes: Partial<FolderRow>) =>
      changeFolder(id, folderFields(changes)),
    deleteFolder: (id: string) => shareChange(id, db.deleteUserFolder(id)),
    addChatToFolder,
    removeChatFromFolder,
    getChatsForFolder(folderId: string, chats: readonly ChatRow[], ownId?: string): ChatRow[] {
      const folder = folderOf(folderId)
      return folder ? chatsInFolder(folder, chats, ownId, folders.value) : []
    },
    getFolderUnreadChats(folderId: string, chats: readonly ChatRow[], ownId?: string): number {
      const folder = folderOf(folderId)
      return folder ? unreadChatsInFolder(folder, chats, ownId, folders.value) : 0
    },
    applyRemoteFolders: account.applyRemoteFolders,
    // Clearing the variable lets initialize subscribe again. The last rows stay in the list
    // meanwhile.
    dispose(): void {
      subscription?.unsubscribe()
      subscription = undefined
      isLoaded.value = false
    },
  }
}

/** Copies fields for the database. Undefined ones are kept, since they clear what is stored. */
const folderFields = <Fields extends object>(fields: Fields): Fields => ({
  ...fields,
  ...plainCopy(fields),
})
