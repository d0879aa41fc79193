import { ownIdentities } from '@/account/current-user'
import { publicNameOf } from '@/contacts/contact'
import { translate } from '@/locales'
import { nameInSeat, shortDidLabel } from '@/protocol/crypto/did'
import { useContacts } from '@/stores/contacts'
import { nicknameOf, screenState } from '@/stores/screen-state'

/** Returns a placeholder name, such as "User a1b2", for someone whose name is unknown. */
export const placeholderName = (id: string): string =>
  `${translate('chat_view.user_fallback')} ${id.slice(-4)}`

/** Returns a contact's nickname, or the name of an own identity or member, by DID or avatar id. */
function displayName(id: string | undefined, chatId?: string, fallback?: string): string {
  if (!id) return fallback ?? ''
  const own = ownIdentities().find((identity) => identity.id === id || identity.did === id)
  const nickname = nicknameOf(id)
  return nickname || own?.name || nameInChat(id, chatId) || (fallback ?? shortDidLabel(id))
}

function nameInChat(id: string, chatId: string | undefined): string | undefined {
  if (!chatId) return undefined
  const { membershipCache } = screenState()
  membershipCache.versionOf(chatId) // Re-render when a name changes.
  const member = membershipCache.resolveMember(chatId, id)
  // Until somebody joins, they are called what the inviter wrote, and may have another name by now.
  const source = member && !member.hotPublicKey && chatThatKnows(member.did)
  return membershipCache.resolveName(source || chatId, member?.did ?? id)
}

/**
 * Returns a user's name from any chat that we share with them or from the contacts, or else the fallback or a short DID.
 */
export function nameFromAnyChat(did: string, fallback?: string): string {
  // Behind a local node, only the members of chats that were opened are loaded.
  const contact = useContacts().contactOf(did)
  const knownAs = contact && publicNameOf(contact)
  return displayName(did, chatThatKnows(did), knownAs || fallback)
}

/** Returns the chat in which a person's name and picture are the most recent, if there is any. Reactive. */
export function chatThatKnows(did: string): string | undefined {
  const { membershipCache } = screenState()
  membershipCache.trackVersion()
  const isNamedIn = (chat: string) => {
    const { name = '', hotPublicKey } = membershipCache.get(chat)?.get(did) ?? {}
    // Without a key, the person has not joined yet, and any member may have invited them under any name.
    return hotPublicKey && nameInSeat({ avatarDid: did, avatarName: name })
  }
  const chats = membershipCache.keys().filter(isNamedIn)
  // A new name or picture reaches us only in the chats that both of us are in.
  const people = [did, ...ownIdentities().map((own) => own.did)]
  const isShared = (chat: string) =>
    people.every((each) => !membershipCache.isFormerMember(chat, each))
  return chats.find(isShared) ?? chats[0]
}

export const useDisplayName = () => ({ displayName })
