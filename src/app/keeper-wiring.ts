import { knownSyncChat } from '@/account/sync-chat'
import { chatPorts } from '@/chat/ports'
import { sharedChatService } from '@/chat/shared-chat-service'
import type { LocalClientDeps } from '@/client/local/deps'
import { createKeeperEngine } from '@/knocks/keepers/keeper-engine'
import { createKeepersPort } from '@/knocks/keepers/keepers-port'
import { useBuddyBotStore } from '@/stores/buddy-bots'

// Part of the engine's wiring. Importing this module fills the chat service's port to the keepers.

chatPorts.fill({ keepers: createKeepersPort(sharedChatService) })

export const keeperEngine = createKeeperEngine(sharedChatService)

/** Goes through the store, so that the screens see the steps of every request. */
export const buddySource: NonNullable<LocalClientDeps['buddy']> = {
  async request() {
    await useBuddyBotStore().requestBuddyFromLobby()
    return (await knownSyncChat()) ?? ''
  },
}
