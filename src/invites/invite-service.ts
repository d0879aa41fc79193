/*
 * Binds the functions that issue, parse and join invites to one `ChatContext`, so that callers
 * need not pass it. A link goes out through one of the issuing methods, comes back through
 * `parseInviteLink`, and the resulting `InviteData` goes to `joinChatWithInvite`. The class keeps
 * no other state.
 */
import type { ChatContext } from '@/chat/chat-context'
import type { OwnIdentity } from '@/chat/ports'
import {
  generateBuddyInviteLink,
  generateInviteLink,
  type InviteOptions,
  type IssuedInvite,
  issuePersonalInvite,
  type PersonalInviteOptions,
} from './issue-invite'
import { joinChatWithInvite, type JoinOptions } from './join'
import type { InviteData } from './link'
import { parseInviteLink } from './parse-invite'

/** Issues invite links, parses received ones and joins their chats. */
export class InviteService {
  constructor(private readonly chats: ChatContext) {}

  /**
   * An arrow function in a field keeps its `this` when it is passed on as a callback.
   */
  generateInviteLink = (chatId: string, options?: InviteOptions): Promise<IssuedInvite> =>
    generateInviteLink(this.chats, chatId, options)

  /** Like `generateInviteLink`, but returns a /join/ link, which opens the app directly. */
  async generateJoinUrl(chatId: string, options?: InviteOptions): Promise<IssuedInvite> {
    const issued = await this.generateInviteLink(chatId, options)
    // Only the first "/invite/" is replaced, which is the one in the path. The copy leaves
    // `inviteData` and the stored code as they were.
    return { ...issued, url: issued.url.replace('/invite/', '/join/') }
  }

  issuePersonalInvite = (
    chatId: string,
    inviteeDid: string,
    options?: PersonalInviteOptions,
  ): Promise<IssuedInvite> => issuePersonalInvite(this.chats, chatId, inviteeDid, options)

  generateBuddyInviteLink = (
    chatId: string,
    options?: Pick<InviteOptions, 'poolHints' | 'confirmed'>,
  ): Promise<IssuedInvite> => generateBuddyInviteLink(this.chats, chatId, options)

  parseInviteLink = (link: string, password?: string, readerDid?: string): Promise<InviteData> =>
    parseInviteLink(this.chats, link, password, readerDid)

  joinChatWithInvite = (
    invite: InviteData,
    identity: OwnIdentity,
    options?: JoinOptions,
  ): Promise<void> => joinChatWithInvite(this.chats, invite, identity, options)
}
