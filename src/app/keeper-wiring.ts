import { chatPorts } from '@/chat/ports'
import { sharedChatService } from '@/chat/shared-chat-service'
import { keeperDids } from '@/knocks/keepers/keeper-dids'
import { createKeeperEngine } from '@/knocks/keepers/keeper-engine'
import { createKeepersPort } from '@/knocks/keepers/keepers-port'
import { db } from '@/storage/database'
import { liveQuery } from '@/storage/db/live-query'

// Part of the engine's wiring. Importing this module fills the chat service's port to the keepers.

chatPorts.fill({ keepers: createKeepersPort(sharedChatService) })

export const keeperEngine = createKeeperEngine(sharedChatService)

liveQuery(() => db.buddyBots.toArray()).subscribe((keepers) => {
  keeperDids.value = new Set(keepers.map(({ buddyDid }) => buddyDid))
})
