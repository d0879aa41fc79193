import type { AvatarRow } from '../../keys/ports'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

/** The own identity that a record speaks for: by avatar id, else by DID, else the current one. */
export const senderOf: (
  context: ChatContext,
  senderAvatarId?: string,
) => Promise<AvatarRow | undefined> = notBuilt

/** The present identity's DID, or an empty text while it is not known yet. */
export const currentAvatarDid: (context: ChatContext) => string = notBuilt
