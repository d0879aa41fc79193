import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

/** Keeps the chat's row in line with its genesis, and fetches what is missing of the chat. */
export const ensureChatAssembled: (context: ChatContext, chatId: string) => Promise<void> = notBuilt

export interface BootstrapItem {
  type: 'G' | 'J'
  /** JSON text of the envelope. */
  envelope: string
}

/** Takes the first events of a chat from an invite or an account file. Answers how many it took. */
export const ingestBootstrapEnvelopes: (
  context: ChatContext,
  chatId: string,
  items: readonly BootstrapItem[],
) => Promise<number> = notBuilt
