import { ownIdentities } from '../../account/current'
import { chatState } from '../../chat/state'

export function shortDid(did: string): string {
  return did.length > 12 ? `…${did.slice(-8)}` : did
}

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

export const useDisplayName = () => ({ displayName })
