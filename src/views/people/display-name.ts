import { ownIdentities } from '@/account/current'
import { chatState } from '@/chat/state'
import { translate } from '@/locales'

export function shortDid(did: string): string {
  return did.length > 12 ? `…${did.slice(-8)}` : did
}

/** Stands for somebody who has not told a name. */
export const strangerName = (id: string): string =>
  `${translate('chat_view.user_fallback')} ${id.slice(-4)}`

/** `id` is a DID or an avatar id. */
function displayName(id: string | undefined, chatId?: string, fallback?: string): string {
  if (!id) return fallback ?? ''
  const own = ownIdentities().find((identity) => identity.id === id || identity.did === id)
  return own?.name || nameInChat(id, chatId) || (fallback ?? shortDid(id))
}

function nameInChat(id: string, chatId: string | undefined): string | undefined {
  if (!chatId) return undefined
  const { membershipCache } = chatState()
  membershipCache.versionOf(chatId) // so that screens follow a new name
  return membershipCache.resolveName(chatId, id)
}

/** For somebody who is met outside of chats, and may yet be known from one. */
export function nameAnywhere(did: string): string {
  const { membershipCache } = chatState()
  membershipCache.trackVersion()
  const chatId = membershipCache.keys().find((chat) => membershipCache.resolveName(chat, did))
  return displayName(did, chatId, strangerName(did))
}

export const useDisplayName = () => ({ displayName })
