// Wires the account's storage and personal state to the page's engine.

import { lockholdPorts } from '@/account/lockhold/lockhold-ports'
import { sharedPicture } from '@/account/identity/shared-picture'
import { AccountStorage } from '@/chat/devices/account-storage'
import { engineThings } from '@/chat/devices/engine-things'
import { describeThisDevice } from '@/chat/devices/this-device'
import { chatPorts } from '@/chat/ports'
import { sharedChatService } from '@/chat/shared-chat-service'
import { pageIdentitySource } from '@/client/local/backends/sources'
import { accountRecords } from '@/collections/personal/account-records'
import { getPersonalState, initPersonalState } from '@/collections/personal/personal-state'
import { publishSettingsChange } from '@/collections/personal/shared-settings'
import { keyPorts } from '@/keys/ports'
import { storagePorts } from '@/storage/ports'
import { HotKeyFollower } from '@/stores/chat/account/hot-key-follower'
import { sharedThings } from './shared-things'

export const pageAccount = new AccountStorage(
  sharedChatService,
  accountRecords,
  getPersonalState,
  (listener) => pageIdentitySource.onChanged(listener),
)

chatPorts.fill({ account: pageAccount })
keyPorts.fill({ personalState: getPersonalState })

const { db, keys, connectForSync } = sharedChatService
const { chatKeys, avatarKeys, keyStore } = keys
const { droppedChats } = pageAccount
lockholdPorts.fill({ db, chatKeys, avatarKeys, keyStore, droppedChats, connectForSync })
storagePorts.fill({
  settingsSync: { publishSettingsChange, saveVaultLater: async () => pageAccount.saveVaultLater() },
})

/** Starts sharing personal state with the account's other devices. */
export async function startAccount(): Promise<void> {
  await pageAccount.start()
  const hotKeys = new HotKeyFollower(sharedChatService)
  hotKeys.start()
  accountRecords.connect(pageAccount.collections, pageAccount.watchAccount)
  initPersonalState(accountRecords, () => describeThisDevice(db), [
    ...sharedThings(),
    ...engineThings(sharedChatService, accountRecords, hotKeys.adopt),
    sharedPicture,
  ])
}
