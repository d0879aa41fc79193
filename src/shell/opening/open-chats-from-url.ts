import { watch } from 'vue'
import { currentIdentity } from '@/account/current-user'
import { initialize } from '@/account/identity/identities'
import { bindAvatarToChat, getAvatarForChat, switchToAvatar } from '@/account/identity/chat-avatars'
import { useChatOpenStatus } from '@/chat/chat-state'
import { useChatStore } from '@/stores/chat'
import { ChatPanes } from '@/stores/panes'
import { watchOnce } from '../watch-once'
import { installChatOpening } from './chat-opener'
import { noteChatOpeningStep } from './opening-trace'

/** Starts opening whichever chat the URL points to. */
export function openChatsFromUrl(): void {
  const store = useChatStore()
  const opener = installChatOpening({
    async boundAvatar(chatId) {
      await initialize()
      return getAvatarForChat(chatId)
    },
    currentAvatar: currentIdentity,
    whenAvatar: (callback) => watchOnce(currentIdentity, callback),
    async adoptBound({ id }, chatId) {
      await switchToAvatar(id, chatId)
      await bindAvatarToChat(id, chatId)
    },
    async connect({ id, name }, chatId) {
      // After a join, the chat is already open.
      if (store.currentChat?.id !== chatId) await store.connectToChat(id, chatId, name)
    },
    select: ({ id, name }, chatId) => store.selectChat(chatId, id, name),
    isListed: (chatId) => store.rowOf(chatId) !== undefined,
    assignPane: ChatPanes.assign,
    noteReading: (chatId) => noteChatOpeningStep(chatId, 'store'),
  })
  // The store does not rethrow errors from opening a chat, so take them from its status.
  watch(useChatOpenStatus().state, ({ status, chatId, error }) => {
    if (status === 'error' && chatId) opener.noteFailure(chatId, error)
  })
}
