import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

/** Who can read what is sealed for each member. */
export const enhancedRecipients: (context: ChatContext, chatId: string) => Promise<string[]> =
  notBuilt

/** The other person of a direct chat, while nothing can be sealed for them. */
export const directPeerWithoutWrapKey: (
  context: ChatContext,
  chatId: string,
  recipients: readonly string[],
) => Promise<string | undefined> = notBuilt
