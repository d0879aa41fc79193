import { useChatStore } from '@/stores/chat'
import { ChatPanes } from '@/stores/panes'
import { bidiIsolated } from '@/text/bidi-isolated'
import { NAME_MAX_CHARS, shortLabel } from '@/text/short-label'

/** Puts the chat's name before a text about it, if the user has gone to another chat since. */
export function aboutChat(chatId: string, text: string): string {
  const { activeChatId } = ChatPanes
  if (!activeChatId || activeChatId === chatId) return text
  const title = shortLabel(useChatStore().rowOf(chatId)?.title ?? '', NAME_MAX_CHARS)
  return title ? `${bidiIsolated(title)}: ${text}` : text
}
