/*
 * Merges the command groups into one flat object, which callers can use without knowing the group
 * a command comes from. Most groups share the same chat service, while pools and calls get
 * narrower dependencies. The spreads run in order, so a name used by two groups would silently
 * resolve to the later one.
 */
import type { ChatService } from '@/chat/chat-service'
import type { AccountStorage } from '@/chat/devices/account-storage'
import type { ChatDatabase } from '@/storage/database'
import { accountCommands } from './account'
import { accountExport } from './account-export'
import { callCommands } from './calls'
import { chatCommands } from './chats'
import { collectionCommands } from './collections'
import { fileCommands } from './files'
import { membershipCommands } from './membership'
import { messageCommands } from './messages'
import { poolBackends } from './pools'

export interface Engine {
  chats: ChatService
  account: AccountStorage
  calls: Parameters<typeof callCommands>[0]
  db: ChatDatabase
}

/** Returns the functions that carry out commands once their parameters have been validated. */
export const commandBackends = ({ chats, account, calls, db }: Engine) => ({
  ...accountCommands(chats, account),
  ...accountExport(chats),
  ...poolBackends({ db, router: chats.wsAdapter.getPoolRouter() }),
  ...chatCommands(chats),
  ...membershipCommands(chats),
  ...messageCommands(chats),
  ...fileCommands(chats),
  ...collectionCommands(chats),
  ...callCommands(calls),
})

/**
 * Derived from the factory, so a command added to a group appears here too.
 */
export type CommandBackends = ReturnType<typeof commandBackends>
