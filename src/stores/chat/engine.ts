import { sharedChatService } from '@/chat/shared'
import type { ContractClient } from '@/client/contract/types'
import { LocalClient } from '@/client/local/client'
import type { CommandBackends } from '@/client/local/deps'
import { chatCommands } from '@/client/local/backends/chats'
import { messageCommands } from '@/client/local/backends/messages'
import { engineFor } from './service'
import { engineSources, readerOfPage } from '@/client/local/backends/sources'

// Imported on demand only: with it comes all that sends, receives and syncs.

/** Answers the contract with the engine of this page. */
export const createPageClient = (): ContractClient =>
  new LocalClient({
    ...engineSources(sharedChatService, readerOfPage),
    // Whoever asks for a command that is not here is told that something broke.
    commands: {
      ...chatCommands(sharedChatService),
      ...messageCommands(sharedChatService),
    } as CommandBackends,
  })

export const pageEngine = engineFor(sharedChatService)
