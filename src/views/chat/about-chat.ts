import { useChatStore } from '@/stores/chat'
import { ChatPanes } from '@/stores/panes'
import { bidiIsolated } from '@/text/bidi-isolated'
import { NAME_MAX_CHARS, shortLabel } from '@/text/short-label'

/** Puts the chat's name before a text about it, if the user has gone to another chat since. */
export function aboutChat(chatId: string, text: string): string {
  const { activeChatId } = ChatPanes
  if (!activeChatId || activeChatId === chatId) return text
  return underTitle(useChatStore().rowOf(chatId)?.title, text)
}

/** Puts the title of a chat, if it is known, before a text about the chat. */
export function underTitle(title = '', text: string): string {
  const label = shortLabel(title, NAME_MAX_CHARS)
  return label ? `${bidiIsolated(label)}: ${text}` : text
}
