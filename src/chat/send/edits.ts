import type { MessageFormat } from '../../protocol/types'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

export const editMessage: (
  context: ChatContext,
  messageId: string,
  content: string,
  format?: MessageFormat,
) => Promise<void> = notBuilt

export const deleteMessage: (context: ChatContext, messageId: string) => Promise<void> = notBuilt
