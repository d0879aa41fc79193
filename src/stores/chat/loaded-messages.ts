import { chatState } from '@/chat/chat-state'
import type { ListBounds, MessageRow } from '@/chat/lists/chat-message-cache'

// Screens read a chat's loaded messages here and never write them: the list is what the chat's
// window has delivered, with the user's own changes on top. All functions are reactive.

export interface LoadedMessages {
  items: readonly MessageRow[]
  /** Undefined until the chat's first window has arrived. */
  bounds: Readonly<ListBounds> | undefined
}

const NO_ROWS: readonly MessageRow[] = []

export function loadedMessages(chatId: string): LoadedMessages {
  const { items = NO_ROWS, bounds } = listOf(chatId) ?? {}
  return { items, bounds }
}

export const loadedMessage = (chatId: string, messageId: string): MessageRow | undefined =>
  listOf(chatId)?.get(messageId)

/** Returns a number that increases whenever the chat's loaded messages change. */
export const loadedVersion = (chatId: string): number =>
  chatState().messageListRegistry.getListVersion(chatId)

export function isLoadingMessages(chatId: string): boolean {
  const { messageListRegistry: lists } = chatState()
  return lists.trackVersions() > 0 && lists.isLoading(chatId)
}

function listOf(chatId: string) {
  const { messageListRegistry: lists } = chatState()
  lists.trackVersions(chatId)
  return lists.get(chatId)
}
