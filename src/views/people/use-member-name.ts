import { abbreviateDid, nameInSeat } from '@/protocol/crypto/did'
import { shortLabel } from '@/text/short-label'
import { nameFromAnyChat, useDisplayName } from './display-name'

/** Members choose their own names, so a name is cut before it is placed in a sentence or dialog. */
const MAX_NAME_LENGTH = 64

/** Returns a reactive function that names a member of the chat, or else shortens their DID. */
export function useMemberName(chatId: () => string) {
  const { displayName } = useDisplayName()
  return (did: string, knownName = ''): string => {
    const avatarName = displayName(did, chatId(), knownName)
    // Another chat may know the name of somebody who was invited by their DID alone.
    const name = nameInSeat({ avatarDid: did, avatarName })
    return shortLabel(name || nameFromAnyChat(did, abbreviateDid(did)), MAX_NAME_LENGTH)
  }
}
