import { defineStore } from 'pinia'
import type { ChatStore, ChatStoreParts } from './context'

export type * from './context'

/** All that screens do with chats. */
export const useChatStore = defineStore('chat', (): ChatStore => {
  throw new Error('The chat store has no parts yet')
})

export function setUpChatStore(_parts: ChatStoreParts): ChatStore {
  throw new Error('The chat store has no parts yet')
}
