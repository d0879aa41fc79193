import type { MessageView } from '../../protocol/types'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

/** Tries to send; when that fails, the chat's messages wait until the chat has changed. */
export const sendOrWaitForChat: (
  context: ChatContext,
  chatId: string,
  attempt: () => Promise<boolean>,
) => Promise<boolean> = notBuilt

export const sendPendingMessage: (context: ChatContext, message: MessageView) => Promise<boolean> =
  notBuilt

export const resendPendingForPool: (context: ChatContext, poolId: string) => Promise<void> =
  notBuilt

/** Tries the waiting chats again when own keys open or arrive. The answer stops that. */
export const followOwnKeys: (context: ChatContext) => () => void = notBuilt
