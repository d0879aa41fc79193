import type { ChatKeyAsk } from '../../keys/chat-key-ask'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

/** Null while nobody is there who could ask. */
export const chatKeyAsk: (context: ChatContext) => ChatKeyAsk | null = notBuilt

/** Asks the members of a chat for missing keys; nobody waits for it. */
export const askForChatKey: (context: ChatContext, chatId: string) => void = notBuilt
