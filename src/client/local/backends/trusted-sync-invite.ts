import type { OpenedAccountFile } from '@/account/file/open-account-file'
import { logError } from '@/base/errors'
import { type InviteData, readLink } from '@/invites/link'
import { verifyInviteToken } from '@/protocol/contact/invites'

/**
 * Returns the link into the account's storage chat, or undefined if the file has none to trust. The
 * device writes all its keys and contacts into that chat, so an unencrypted link counts only if an
 * identity of the file has signed it, and the encrypted part of the file holds the chat's keys: those in
 * the link could be somebody else's.
 */
export async function trustedSyncInvite({
  avatars,
  chats,
  syncChatInvite,
  unsealedSyncChatInvite: unsealed,
}: Pick<
  OpenedAccountFile,
  'avatars' | 'chats' | 'syncChatInvite' | 'unsealedSyncChatInvite'
>): Promise<string | undefined> {
  if (syncChatInvite || !unsealed) return syncChatInvite
  try {
    const { chatId, inviteToken = '' } = inviteIn(unsealed)
    const hasKeys = chats.some((chat) => chat.chatId === chatId)
    for (const { hotKey } of hasKeys ? avatars : []) {
      // The device's own link never expires.
      const { valid } = await verifyInviteToken(inviteToken, chatId, hotKey.publicKey, 0)
      if (valid) return unsealed
    }
    console.warn('[AccountImport] The link to the storage chat is not from this account')
  } catch (error) {
    logError('[AccountImport] The link to the storage chat is malformed:')(error)
  }
  return undefined
}

export function inviteIn(link: string): InviteData {
  const content = readLink(link)
  if ('invite' in content) return content.invite
  throw new Error('Invalid invite link')
}
