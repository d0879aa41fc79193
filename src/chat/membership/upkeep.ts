import type { ParticipationState } from '../../sync/participation'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

/** What became of the own part in a chat. "gone": the chat was erased just now. */
export const evaluateParticipation: (
  context: ChatContext,
  chatId: string,
) => Promise<ParticipationState | 'gone'> = notBuilt

export const evaluateAllParticipation: (context: ChatContext) => Promise<void> = notBuilt

export type ReturnRefusal = 'not-left' | 'key-rotated' | 'no-key' | 'no-right'

/** Nothing when the identity may return to a chat that it left. */
export const returnCheck: (
  context: ChatContext,
  chatId: string,
  identity: { did: string; hotPublicKey: string },
) => Promise<ReturnRefusal | undefined> = notBuilt

export const retireLocalChatData: (context: ChatContext, chatId: string) => Promise<void> = notBuilt
export const purgeChatData: (context: ChatContext, chatId: string) => Promise<void> = notBuilt

export interface RebuiltChat {
  chatId: string
  title: string
  /** Events that were applied again. */
  events: number
}

export const rematerializeAllChats: (context: ChatContext) => Promise<RebuiltChat[]> = notBuilt
