import { omitNullish } from '@/base/values'
import type { ChatService } from '@/chat/chat-service'
import type { InviteDescription } from '../../contract/types'
import { CommandError } from '../refusals'
import type { CommandBackends } from '../deps'
import { requireRight } from './require-right'
import { inviteCarriesChatKeys } from '@/invites/link'
import { InviteService } from '@/invites/invite-service'

/** Implements the chat and invite commands on top of the in-page engine. */
export function chatCommands(
  chats: ChatService,
): Pick<CommandBackends, 'createChat' | 'createInvite' | 'describeInvite' | 'joinChat'> {
  const invites = new InviteService(chats)
  return {
    async createChat({ name, type = 'group', creatorAvatarId, poolSlug, ...more }) {
      const { avatar, encryptionMode = 'enhanced', inviteMode, slug, targetDid } = more
      const { readReceipts, reactions } = more
      const features = omitNullish({ readReceipts, reactions })
      const { chatId } = await chats.createChatWithGenesis({
        chatName: name,
        chatType: type,
        creatorAvatarId,
        poolSlug,
        encryptionMode,
        ...omitNullish({ chatSlug: slug, chatAvatar: avatar, inviteMode, targetDid }),
        ...(Object.keys(features).length && { features }),
      })
      return chatId
    },

    async createInvite({ chat, personalFor, password, expiresInHours: expiresIn, confirmed }) {
      // Falling back to an open link would let anyone join.
      if (personalFor)
        throw new CommandError('unsupported', 'Личных приглашений это окно не выпускает')
      await requireRight(chats, chat, 'mayInvite')
      const options = omitNullish({ password, expiresIn, confirmed })
      return (await invites.generateInviteLink(chat, options)).url
    },

    async describeInvite({ link, password }): Promise<InviteDescription> {
      try {
        const invite = await invites.parseInviteLink(link, password)
        const { chatId, chatName, createdBy: inviterDid } = invite
        const { chatType, encryptionMode, expiresAt } = invite
        return {
          personal: false,
          needsPassword: false,
          carriesKeys: inviteCarriesChatKeys(invite),
          chatId,
          chatName,
          inviterDid,
          ...omitNullish({ chatType, encryptionMode, expiresAt }),
        }
      } catch (error) {
        if (!(error instanceof Error) || error.message !== 'Password required') throw error
        return { personal: false, needsPassword: true, carriesKeys: false }
      }
    },

    async joinChat({ link, password, avatarId }) {
      const invite = await invites.parseInviteLink(link, password)
      const avatar = await chats.db.avatars.get(avatarId)
      if (!avatar) throw new Error(`Аватар ${avatarId} не найден`)
      await invites.joinChatWithInvite(invite, avatar)
      return invite.chatId
    },
  }
}
