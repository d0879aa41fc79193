import { useChatStore } from '@/stores/chat'
import { awaitsHistory } from '@/stores/chat/open-chat-row'

/** Returns the text key for an empty list of what a chat holds. The chat's history may not have arrived yet. */
export const emptyListKey = (chatId: string, key: string): string =>
  awaitsHistory(useChatStore().rowOf(chatId)) ? 'chat.assembly.history' : key
