import type { EventContent } from '../../protocol/envelope'
import type { ProtocolEvent } from '../../protocol/types'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

export type ChatFormRule = (event: ProtocolEvent) => Promise<boolean>

/** Keeps a channel to its authors. One rule serves a whole batch. */
export const chatFormRule: (context: ChatContext, chatId: string) => ChatFormRule = notBuilt

export const acceptByChatForm: (
  context: ChatContext,
  chatId: string,
  event: ProtocolEvent,
) => Promise<boolean> = notBuilt

/** The same for events that arrive without encryption. */
export const acceptOpenChannelEnvelope: (
  context: ChatContext,
  chatId: string,
  event: ProtocolEvent,
  content: EventContent | null,
  contentPayload?: string,
) => Promise<boolean> = notBuilt
