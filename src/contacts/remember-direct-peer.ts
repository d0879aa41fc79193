import { abbreviateDid } from '@/protocol/crypto/did'
import type { ContactsService } from './contacts-service'

/**
 * Adds the other person of a direct chat to the address book, unless they are in it. Returns whether
 * they were added.
 */
export async function rememberDirectPeer(
  contacts: Pick<ContactsService, 'isContact' | 'addToContacts' | 'addCommonChat'>,
  localUserId: string,
  {
    avatarDid,
    chatId,
    name,
  }: { avatarDid: string; chatId?: string | undefined; name?: string | undefined },
): Promise<boolean> {
  if (await contacts.isContact(localUserId, avatarDid)) {
    if (chatId) await contacts.addCommonChat(localUserId, avatarDid, chatId)
    return false
  }
  await contacts.addToContacts(localUserId, {
    avatarDid,
    avatarId: avatarDid,
    chatId,
    currentName: name || abbreviateDid(avatarDid),
  })
  return true
}
