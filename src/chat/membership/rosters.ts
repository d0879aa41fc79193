import type { ChatDatabase } from '../../storage/database'
import type { EventStore } from '../events'
import type { ChatRoster, RosterMember } from './roster'

const notBuilt = (): never => {
  throw new Error('[MembershipCache] Not built yet')
}

/** The rosters of all chats. */
export class MembershipCache {
  /** Follows the participant events of the store. */
  constructor(protected readonly eventStore: EventStore) {}

  setDatabase: (database: ChatDatabase) => void = notBuilt
  getOrCreate: (chatId: string) => ChatRoster = notBuilt
  get: (chatId: string) => ChatRoster | undefined = notBuilt
  has: (chatId: string) => boolean = notBuilt
  isLoaded: (chatId: string) => boolean = notBuilt
  loadFromDB: (chatId: string, database: ChatDatabase) => Promise<ChatRoster> = notBuilt
  ensureLoaded: (chatId: string, database?: ChatDatabase) => Promise<ChatRoster> = notBuilt
  /** Loads every chat that is not loaded yet, and says how many. */
  warmAll: (database: ChatDatabase) => Promise<number> = notBuilt
  resolveName: (chatId: string, id: string) => string | undefined = notBuilt
  resolveMember: (chatId: string, id: string) => RosterMember | undefined = notBuilt
  isFormerMember: (chatId: string, id: string) => boolean = notBuilt
  resolveImage: (chatId: string, id: string) => string | undefined = notBuilt
  delete: (chatId: string) => boolean = notBuilt
  /** Hears the chat that changed, or nothing when any may have changed. */
  onChanged: (listener: (chatId?: string) => void) => () => void = notBuilt
  touch: (chatId?: string) => void = notBuilt
  version: () => number = notBuilt
  versionOf: (chatId: string) => number = notBuilt
  trackVersion: () => void = notBuilt
  keys: () => string[] = notBuilt
}
