import { watch } from 'vue'
import { currentIdentity } from '@/account/current'
import { initialize } from '@/account/identities'
import { bindAvatarToChat, getAvatarForChat, switchToAvatar } from '@/account/speakers'
import { useChatOpenStatus } from '@/chat/state'
import { useChatStore } from '@/stores/chat'
import { ChatPanes } from '@/stores/panes'
import { watchOnce } from '../watch-once'
import { installChatOpening } from './opener'
import { noteChatOpeningStep } from './trace'

/** From now on, the chat that the address names is opened. */
export function openNamedChats(): void {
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
      const store = useChatStore()
      // A join has opened its chat already.
      if (store.currentChat?.id !== chatId) await store.connectToChat(id, chatId, name)
    },
    select: ({ id, name }, chatId) => useChatStore().selectChat(chatId, id, name),
    assignPane: ChatPanes.assign,
    noteReading: (chatId) => noteChatOpeningStep(chatId, 'store'),
  })
  // The store keeps the failure of an opening to itself, but its status tells the reason.
  watch(useChatOpenStatus().state, ({ status, chatId, error }) => {
    if (status === 'error' && chatId) opener.noteFailure(chatId, error)
  })
}
