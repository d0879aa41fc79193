import type { ContentRecipient } from '../../keys/envelope-encryption'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

/** The own identities that may open a chat's content, the chat's own first. */
export const contentOpeners: (context: ChatContext, chatId: string) => Promise<ContentRecipient[]> =
  notBuilt
