// Wires the account's storage and personal state to the page's engine.

import { lockholdPorts } from '@/account/lockhold/lockhold-ports'
import { accountPorts } from '@/account/ports'
import { AccountStorage } from '@/chat/devices/account-storage'
import { chatPorts } from '@/chat/ports'
import { sharedChatService } from '@/chat/shared-chat-service'
import { nodeFacade } from '@/client/node/current-node'
import { changeQueues, publishSettingsChange } from '@/collections/personal/change-queues'
import { getPersonalState, initPersonalState } from '@/collections/personal/personal-state'
import { keyPorts } from '@/keys/ports'
import { storagePorts } from '@/storage/ports'
import { HotKeyFollower } from '@/stores/chat/account/hot-key-follower'
import { personalFacade } from '@/stores/chat/account/personal-facade'
import { engineHooks } from '@/stores/chat/account/personal-state-hooks'
import { chatContract } from '@/stores/chat/chat-contract'
import { pageHooks } from './page-hooks'

export const pageAccount = new AccountStorage(sharedChatService, getPersonalState)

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
  if (nodeFacade()) return
  await pageAccount.start()
  const hotKeys = new HotKeyFollower(sharedChatService)
  hotKeys.start()
  initPersonalState({
    ...engineHooks(sharedChatService, changeQueues),
    ...pageHooks,
    facade: personalFacade(chatContract(), pageAccount),
    adoptHotKeys: hotKeys.adopt,
    announceAvatarImageFile: async (...args) =>
      accountPorts.get().announceAvatarImageFile?.(...args),
    applyRemoteAvatarImage: async (...args) =>
      (await accountPorts.get().applyRemoteAvatarImage?.(...args)) ?? false,
  })
}
