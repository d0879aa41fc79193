import { omitNullish } from '@/base/values'
import type { ChatService } from '@/chat/chat-service'
import type { CommandParams, InviteDescription } from '../../contract/types'
import { requireRight } from './require-right'
import { findInviter } from '@/invites/find-inviter'
import { inviteCarriesChatKeys } from '@/invites/link'
import { InviteService } from '@/invites/invite-service'
import { findNamedSeats } from '@/storage/user/identities'

/** Implements the chat and invite commands on top of the in-page engine. */
export function chatCommands(chats: ChatService) {
  const invites = new InviteService(chats)
  return {
    /** Returns the chat id, as does `joinChat`. */
    async createChat({
      name,
      type = 'group',
      creatorAvatarId,
      poolSlug,
      ...more
    }: CommandParams['chat.create']) {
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

    /** Returns the invite link. */
    async createInvite({
      chat,
      personalFor,
      personalName: inviteeName,
      password,
      ...more
    }: CommandParams['invite.create']) {
      await requireRight(chats, chat, 'mayInvite')
      const { expiresInHours: expiresIn, confirmed, poolHints } = more
      const options = omitNullish({ expiresIn, confirmed, poolHints, password, inviteeName })
      // An empty DID is refused too. Falling back to an open link would let anyone join.
      const { url } = await (personalFor === undefined
        ? invites.generateInviteLink(chat, options)
        : invites.issuePersonalInvite(chat, personalFor, options))
      return url
    },

    async describeInvite({
      link,
      password,
      asAvatarDid,
    }: CommandParams['invite.describe']): Promise<InviteDescription> {
      try {
        const invite = await invites.parseInviteLink(link, password, asAvatarDid)
        const { chatId, chatName } = invite
        const { chatType, encryptionMode, expiresAt } = invite
        const inviterDid = await findInviter(chats, invite)
        if (inviterDid) await loadNameOf(chats, inviterDid)
        return {
          personal: invite.personalFor !== undefined,
          needsPassword: false,
          carriesKeys: inviteCarriesChatKeys(invite),
          chatId,
          chatName,
          ...omitNullish({ inviterDid, chatType, encryptionMode, expiresAt }),
        }
      } catch (error) {
        if (!(error instanceof Error) || error.message !== 'Password required') throw error
        return { personal: false, needsPassword: true, carriesKeys: false }
      }
    },

    /** Resolves once the chat is stored, without waiting for a relay. */
    async joinChat({
      link,
      password,
      avatarId,
    }: Extract<CommandParams['chat.join'], { link: string }>) {
      const avatar = await chats.db.avatars.get(avatarId)
      if (!avatar) throw new Error(`Аватар ${avatarId} не найден`)
      const invite = await invites.parseInviteLink(link, password, avatar.did)
      await invites.joinChatWithInvite(invite, avatar)
      return invite.chatId
    },
  }
}

/**
 * Loads the members of a chat in which the person has joined. Screens look up names in the loaded rosters, and right
 * after the start there are none yet.
 */
async function loadNameOf(
  { db, state }: Pick<ChatService, 'db' | 'state'>,
  did: string,
): Promise<void> {
  const named = (await findNamedSeats(db, [did])).get(did)
  if (named) await state.membershipCache.ensureLoaded(named.seat.chatId, db)
}
