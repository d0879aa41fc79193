/*
 * Declares the shape of the registry that maps chat ids to message lists. Its methods are fields
 * that share one throwing function, while its two counters are plain numbers, so reading those
 * succeeds and calling a method throws.
 */
import type { ChatMessageCache, MessageRow } from './list'

const notBuilt = (): never => {
  throw new Error('[MessageCache] Not built yet')
}

/** The message lists of all chats. */
export class MessageCache {
  /**
   * A plain 0 and not a reactive ref: a computed that reads it gets no dependency from it.
   */
  readonly structureVersion: number = 0
  readonly size: number = 0
  getOrCreate: (chatId: string) => ChatMessageCache = notBuilt
  get: (chatId: string) => ChatMessageCache | undefined = notBuilt
  has: (chatId: string) => boolean = notBuilt
  delete: (chatId: string) => void = notBuilt
  setLoading: (chatId: string, loading: boolean) => void = notBuilt
  isLoading: (chatId: string) => boolean = notBuilt
  getLoadedAt: (chatId: string) => number | undefined = notBuilt
  trackVersions: (chatId?: string) => void = notBuilt
  getListVersion: (chatId: string) => number = notBuilt
  incrementListVersion: (chatId: string) => void = notBuilt
  touch: () => void = notBuilt
  entries: () => IterableIterator<[string, ChatMessageCache]> = notBuilt
  keys: () => IterableIterator<string> = notBuilt
  findMessage: (id: string) => MessageRow | undefined = notBuilt
  /**
   * Answers with a boolean, as an id may belong to no list; findMessage has undefined for that
   * case.
   */
  updateMessage: (id: string, patch: Partial<MessageRow>) => boolean = notBuilt
  hasMessage: (id: string) => boolean = notBuilt
  insertMessage: (row: MessageRow) => boolean = notBuilt
  clear: () => void = notBuilt
  getStats: () => { totalChats: number; totalMessages: number; loadingChats: number } = notBuilt
}
