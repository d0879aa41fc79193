import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

export const removeParticipant: (
  context: ChatContext,
  chatId: string,
  did: string,
) => Promise<void> = notBuilt

export const rotateChatKey: (
  context: ChatContext,
  chatId: string,
  reason: string,
) => Promise<void> = notBuilt
