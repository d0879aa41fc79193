/*
 * Creates a chat by handing the contract's parameters, renamed, to the shared chat service, and
 * answers with the new chat's id alone.
 */
import { sharedChatService } from '../../chat/shared'
import type { CommandBackends } from '../../client/local/deps'
import { withoutGaps } from '../../protocol/encoding'

/** What the contract's commands on chats and invites do in this page. */
export const chatCommands: Partial<CommandBackends> = {
  async createChat({ name, type = 'group', creatorAvatarId, poolSlug, ...more }) {
    // Defaults replace only undefined: a call without `type` and `encryptionMode` makes a 'group'
    // chat with 'enhanced' encryption.
    const { avatar, encryptionMode = 'enhanced', inviteMode, slug, targetDid } = more
    const { chatId } = await sharedChatService.createChatWithGenesis({
      chatName: name,
      chatType: type,
      creatorAvatarId,
      poolSlug,
      encryptionMode,
      ...withoutGaps({ chatSlug: slug, chatAvatar: avatar, inviteMode, targetDid }),
    })
    return chatId
  },
}
