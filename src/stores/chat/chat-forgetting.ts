import { logError } from '@/base/errors'
import { Listeners } from '@/base/listeners'
import type { ChatRow } from '@/client/contract/types'
import { ComposerDrafts } from '../drafts'
import { ChatPanes } from '../panes'
import type { ChatStoreDeps } from './types'

export interface ChatForgettingDeps extends Pick<ChatStoreDeps, 'engine' | 'state'> {
  /** Closes the chat if it is the open one. */
  closeChat: (chatId: string) => void
}

/** Drops what this page holds of a chat that was left or erased, here or anywhere else. */
export function setUpChatForgetting({ engine, state, closeChat }: ChatForgettingDeps) {
  const forgotten = new Listeners<[chatId: string]>('[ChatStore] Forgotten chat listener:')

  /** Closes a chat that was left or erased, and drops its pane, draft and cached data. */
  function forgetChatLocally(chatId: string): void {
    closeChat(chatId)
    state.renderedChats.forget(chatId)
    ChatPanes.drop(chatId)
    ComposerDrafts.clear(chatId)
    state.messageListRegistry.delete(chatId)
    state.membershipCache.delete(chatId)
    state.reactionCache.clearChat(chatId)
    state.receiptCache.clearChat(chatId)
    engine()
      .then((ready) => ready.forget(chatId))
      .catch(logError('[ChatStore] The engine did not forget the chat:'))
    forgotten.emit(chatId)
  }

  /** Forgets the chats that were left or erased between two versions of the chat list. */
  function forgetDeparted(rows: readonly ChatRow[], before: readonly ChatRow[]): void {
    const now = new Map(rows.map((row) => [row.id, row]))
    for (const { id, leftAt } of before) {
      const row = now.get(id)
      if (!row || (row.leftAt && !leftAt)) forgetChatLocally(id)
    }
  }

  return {
    forgetChatLocally,
    forgetDeparted,
    /** Returns an unsubscribe function. */
    onChatForgotten: (listener: (chatId: string) => void) => forgotten.add(listener),
  }
}
