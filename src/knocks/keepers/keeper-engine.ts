/*
 * Binds the keeper actions to one chat context and loads the module behind each action when it is
 * called. The imports here are types only, so they load nothing. If a module fails to load, the
 * action's promise rejects.
 */
import type { ChatContext } from '@/chat/chat-context'
import type { BuddyBotRecord } from '@/storage/schema'
import type { KeeperInviteOptions } from './invite-keeper'
import type { KeeperRequestOptions } from './request-keeper'

/** What the screens ask of the engine about keepers. */
export interface KeeperEngine {
  requestBuddyFromLobby(options?: KeeperRequestOptions): Promise<BuddyBotRecord>
  inviteBuddyToChat(keeperId: string, chatId: string, options?: KeeperInviteOptions): Promise<void>
}

export const createKeeperEngine = (context: ChatContext): KeeperEngine => ({
  requestBuddyFromLobby: async (options) =>
    (await import('./request-keeper')).requestBuddyFromLobby(context, options),
  inviteBuddyToChat: async (...invite) =>
    (await import('./invite-keeper')).inviteBuddyToChat(context, ...invite),
})
