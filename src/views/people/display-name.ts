import { ownIdentities } from '../../account/current'

export function shortDid(did: string): string {
  return did.length > 12 ? `…${did.slice(-8)}` : did
}

/** `id` is a DID or an avatar id. */
export const useDisplayName = () => ({
  displayName(id: string | undefined, _chatId?: string, fallback?: string): string {
    const own = ownIdentities().find((each) => each.id === id || each.did === id)
    return own?.name || (fallback ?? shortDid(id ?? ''))
  },
})
