import { chatPorts } from '@/chat/ports'
import { sharedChatService } from '@/chat/shared-chat-service'
import { createKeeperEngine } from '@/knocks/keepers/keeper-engine'
import { createKeepersPort } from '@/knocks/keepers/keepers-port'

// Part of the engine's wiring. Importing this module fills the chat service's port to the keepers.

chatPorts.fill({ keepers: createKeepersPort(sharedChatService) })

export const keeperEngine = createKeeperEngine(sharedChatService)
