// Wires the account's storage and personal state to the page's engine.

import { lockholdPorts } from '@/account/lockhold/lockhold-ports'
import { AccountStorage } from '@/chat/devices/account-storage'
import { chatPorts } from '@/chat/ports'
import { sharedChatService } from '@/chat/shared-chat-service'
import { pageIdentitySource } from '@/client/local/backends/sources'
import { accountRecords } from '@/collections/personal/account-records'
import { getPersonalState } from '@/collections/personal/personal-state'
import { publishSettingsChange } from '@/collections/personal/shared-settings'
import { keyPorts } from '@/keys/ports'
import { storagePorts } from '@/storage/ports'

/**
 * The personal state and the identity changes are passed as functions, so `AccountStorage` decides
 * when to ask for them.
 */
export const pageAccount = new AccountStorage(
  sharedChatService,
  accountRecords,
  getPersonalState,
  (listener) => pageIdentitySource.onChanged(listener),
)

chatPorts.fill({ account: pageAccount })
keyPorts.fill({ personalState: getPersonalState })

/**
 * `connectForSync` is taken off the service here, so it must work without the service as its
 * `this`.
 */
const { db, keys, connectForSync } = sharedChatService
const { chatKeys, avatarKeys, keyStore } = keys
const { droppedChats } = pageAccount
lockholdPorts.fill({ db, chatKeys, avatarKeys, keyStore, droppedChats, connectForSync })
// The `async` wrapper makes `saveVaultLater` return a promise, and turns anything it throws into a
// rejection.
storagePorts.fill({
  settingsSync: { publishSettingsChange, saveVaultLater: async () => pageAccount.saveVaultLater() },
})
