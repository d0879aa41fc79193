import type { ChatContext } from '@/chat/chat-context'
import type { BuddyBotRecord } from '@/storage/schema'
import { inviteBuddyToChat, type KeeperInviteOptions } from './invite-keeper'
import { type KeeperRequestOptions, requestBuddyFromLobby } from './request-keeper'

/** What the screens ask of the engine about keepers. */
export interface KeeperEngine {
  requestBuddyFromLobby(options?: KeeperRequestOptions): Promise<BuddyBotRecord>
  inviteBuddyToChat(keeperId: string, chatId: string, options?: KeeperInviteOptions): Promise<void>
}

export const createKeeperEngine = (context: ChatContext): KeeperEngine => ({
  requestBuddyFromLobby: (options) => requestBuddyFromLobby(context, options),
  inviteBuddyToChat: (...invite) => inviteBuddyToChat(context, ...invite),
})
