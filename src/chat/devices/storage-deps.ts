/*
 * Builds the sets of functions through which the account's snapshot exchange and its storage chat
 * use the page's chat service, so that those modules do not depend on the service itself.
 * `vaultDeps` covers keys, connections and files, while `syncChatDeps` covers finding, filling and
 * creating the storage chat. Calls that need the file service or the other services wait until
 * these are up.
 */
import type { VaultServiceDeps } from '@/account/snapshot/deps'
import { STORAGE_CHAT_NAME } from '@/account/storage-chat-name'
import type { SyncChatDeps } from '@/account/sync-chat'
import { getColdKeySource } from '@/keys/identity/key-source'
import { openPoolKey } from '@/keys/sealed/sealed-keys'
import type { ChatService } from '../chat-service'
import type { AccountPort } from '../ports'
import { importKeysOfOwnDevice } from '../rotation/epochs'
import { connectRestoredChat } from './chat-list-sync'

/** Connects the exchange of snapshots to the page's engine. */
export function vaultDeps(
  chats: ChatService,
  account: Pick<AccountPort, 'isCaughtUp' | 'syncEnabled'> & Pick<VaultServiceDeps, 'droppedChats'>,
): VaultServiceDeps {
  const { db, keys, wsAdapter, connectForSync } = chats
  return {
    db,
    importChatKeys: (...exported) => importKeysOfOwnDevice(chats, ...exported),
    // Read at each call, so the exchange gets the hot keys that the service holds at that moment.
    hotKeys: () => keys.hotKeys,
    openPoolKey: (pool) => openPoolKey(pool, keys.keyStore),
    pools: wsAdapter.getPoolRouter(),
    syncEnabled: account.syncEnabled,
    isCaughtUp: account.isCaughtUp,
    droppedChats: account.droppedChats,
    // An open socket is not enough: without the file service nothing can be sent, and without a
    // subscription nothing from this chat would arrive. Any one of the three being absent gives
    // false.
    isConnected: (chatId) =>
      Boolean(chats.fileService) && wsAdapter.isConnected() && wsAdapter.isSubscribed(chatId),
    connectForSync,
    connectRestoredChat: (chatId) => connectRestoredChat(chats, chatId),
    sendFile: (chatId, file) => chats.sendFile(file, { chatId }),
    async downloadFile(chatId, fileId) {
      const files = await chats.whenFileService()
      return files.downloadFile(fileId, chatId, undefined, { background: true })
    },
    async dropFileBody(fileId) {
      const files = await chats.whenFileService()
      await files.deleteFileBlobs(fileId)
    },
  }
}

/** Tells how the page's engine finds and creates the storage chat. */
export const syncChatDeps = (chats: ChatService): SyncChatDeps => ({
  db: chats.db,
  // With any other key source this answers false before the import, so the module is loaded only
  // where it is needed.
  async pullFromKeyHolder() {
    if (getColdKeySource() !== 'lockhold') return false
    const { syncIfConnected } = await import('@/account/lockhold/account-sync')
    return Boolean(await syncIfConnected())
  },
  // The mailbox port is read after the wait for the services. A port that is absent and one that
  // returns no pool both end in the error, so the caller never gets an undefined pool.
  async ensureMailboxPool() {
    await chats.whenServicesUp()
    const pool = await chats.ports.mailbox?.ensureMailboxPool()
    if (pool) return pool
    throw new Error('[SyncChat] The account has no vault pool')
  },
  applyLogged: (chatId) => chats.materializeBacklog(chatId, { whenBusy: 'rerun' }),
  async createChat(poolSlug, owner) {
    const { chatId } = await chats.createChatWithGenesis({
      chatName: STORAGE_CHAT_NAME,
      chatType: 'group',
      poolSlug,
      encryptionMode: 'basic',
      inviteMode: 'open',
      creatorAvatarId: owner.id,
      isSystem: true,
    })
    return chatId
  },
})
