import { isInviteMode } from '@/protocol/trust/rules'

/** How an invite link protects the chat's key. */
export type InviteKind = 'open' | 'password' | 'personal'

interface InvitedChat {
  chatType?: string | undefined
  encryptionMode?: string | undefined
  inviteMode?: string | undefined
}

export const isClosedBasicChat = ({ encryptionMode, inviteMode }: InvitedChat): boolean =>
  encryptionMode === 'basic' && inviteMode === 'closed'

/** Returns the kinds of link that a chat allows. Empty until the chat's class is known. */
export function offeredKinds(chat: InvitedChat, hasPasswords: boolean): InviteKind[] {
  const { chatType, encryptionMode, inviteMode } = chat
  if (!isInviteMode(inviteMode) || !encryptionMode) return []
  if (chatType === 'direct') return ['personal']
  if (encryptionMode === 'none') return ['open']
  if (encryptionMode === 'enhanced' || isClosedBasicChat(chat)) return ['personal']
  return hasPasswords ? ['open', 'password', 'personal'] : ['open', 'personal']
}
