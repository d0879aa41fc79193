import { currentIdentity } from '../../account/current'
import { initialize } from '../../account/identities'
import { bindAvatarToChat, getAvatarForChat, switchToAvatar } from '../../account/speakers'
import type { AvatarRow } from '../../storage/schema'
import { connectToChat } from '../../stores/chat/opening'
import { watchOnce } from '../watch-once'
import { installChatOpening } from './opener'
import { noteChatOpeningStep } from './trace'

/** From now on, the chat that the address names is opened. */
export function openNamedChats(): void {
  const open = ({ id, name }: AvatarRow, chatId: string) => connectToChat(id, chatId, name)
  installChatOpening({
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
    connect: open,
    select: open,
    assignPane() {},
    noteReading: (chatId) => noteChatOpeningStep(chatId, 'store'),
  })
}
