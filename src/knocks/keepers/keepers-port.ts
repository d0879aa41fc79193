/*
 * Binds a chat context to the keeper functions and loads their module on demand.
 */
import type { ChatContext } from '@/chat/chat-context'
import type { KeepersPort } from '@/chat/ports'

/**
 * Repeated calls are cheap, since an imported module is evaluated once.
 */
const load = () => import('./invite-keeper')

/** Connects a chat service to the user's keepers. */
export const createKeepersPort = (context: ChatContext): KeepersPort => ({
  inviteIntoNewChat: async (chatId) => (await load()).inviteIntoNewChat(context, chatId),
  onBotJoined: async (...joined) => (await load()).onBotJoined(context, ...joined),
  onAccessGiven: async (grant) => (await load()).onAccessGiven(context, grant),
})
