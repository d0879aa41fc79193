import type { MessageFormat, MessageView } from '../../protocol/types'
import type { ChatContext, OwnLogged } from '../context'
import { notBuilt } from '../not-built'

/** Answers the id of the new message, also when it has to wait. */
export const sendMessage: (
  context: ChatContext,
  content: string,
  chatId?: string,
  replyToId?: string,
  format?: MessageFormat,
  quote?: string,
) => Promise<string> = notBuilt

/** Shows an own message at once and sends it as soon as its chat allows. */
export const sendOwnMessage: (context: ChatContext, message: MessageView) => Promise<void> =
  notBuilt

export const trySendMessage: (context: ChatContext, message: MessageView) => Promise<boolean> =
  notBuilt

export const buildTransportAndRawEvent: (
  context: ChatContext,
  message: MessageView,
) => Promise<OwnLogged | undefined> = notBuilt

export const sendMessageWithFiles: (
  context: ChatContext,
  text: string,
  fileIds: readonly string[],
  chatId?: string,
  options?: { type?: string },
) => Promise<string> = notBuilt
