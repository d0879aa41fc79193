import { abbreviateDid } from '@/protocol/crypto/did'
import { shortLabel } from '@/text/short-label'
import { useDisplayName } from './display-name'

/** Members choose their own names, so a name is cut before it is placed in a sentence or dialog. */
const MAX_NAME_LENGTH = 64

/** Returns a reactive function that names a member of the chat, or else shortens their DID. */
export function useMemberName(chatId: () => string) {
  const { displayName } = useDisplayName()
  return (did: string, knownName?: string): string =>
    shortLabel(displayName(did, chatId(), knownName || abbreviateDid(did)), MAX_NAME_LENGTH)
}
