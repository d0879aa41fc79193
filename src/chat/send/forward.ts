import type { MessageView } from '../../protocol/types'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

export interface ForwardOptions {
  senderName?: string
  sourceChat?: { chatId: string; chatName?: string }
}

export const sendForwardedMessage: (
  context: ChatContext,
  message: MessageView,
  targetChatId: string,
  options?: ForwardOptions,
) => Promise<string> = notBuilt
