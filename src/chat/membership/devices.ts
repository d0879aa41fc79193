import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

/** Tells the account's other devices of a chat and its keys. */
export const announceChatMembership: (context: ChatContext, chatId: string) => Promise<void> =
  notBuilt
export const dropChatMembership: (context: ChatContext, chatId: string) => Promise<void> = notBuilt

/** Follows the chats and the block list of the account's other devices, while the account allows. */
export const followChatMembershipPull: (context: ChatContext, ownDid: string) => Promise<void> =
  notBuilt

export const handleServiceFile: (
  context: ChatContext,
  chatId: string,
  fileId: string,
  name: string,
) => Promise<void> = notBuilt
