import type { ChatType, EncryptionMode, InviteMode, ProtocolEvent } from '../../protocol/types'
import type { ChatRow } from '../../storage/schema'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

export interface ChatCreation {
  chatName: string
  chatType: ChatType
  chatAvatar?: string
  poolSlug?: string
  encryptionMode: EncryptionMode
  creatorAvatarId: string
  chatSlug?: string
  /** The other person of a direct chat. */
  targetDid?: string
  inviteMode?: InviteMode
  isSystem?: boolean
  features?: { readReceipts?: boolean; reactions?: boolean }
}

export interface CreatedChat {
  chatId: string
  chat: ChatRow
  genesis: ProtocolEvent
}

export const createChatWithGenesis: (
  context: ChatContext,
  creation: ChatCreation,
) => Promise<CreatedChat> = notBuilt

export const ensureChatExists: (context: ChatContext, chatId: string) => Promise<void> = notBuilt

export const resolveDirectChatTitles: (
  context: ChatContext,
  chatIds: readonly string[],
  ownDid: string,
  nicknames?: ReadonlyMap<string, string>,
) => Promise<Map<string, string>> = notBuilt
