import type { ChatContext } from '@/chat/chat-context'
import type { KeepersPort } from '@/chat/ports'
import { inviteIntoNewChat, onBotJoined } from './invite-keeper'

/** Connects a chat service to the user's keepers. */
export const createKeepersPort = (context: ChatContext): KeepersPort => ({
  inviteIntoNewChat: (chatId) => inviteIntoNewChat(context, chatId),
  onBotJoined: (...joined) => onBotJoined(context, ...joined),
})
