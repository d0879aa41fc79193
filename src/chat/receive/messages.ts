import type { MessageView } from '../../protocol/types'
import type { ChatContext } from '../context'
import type { MembershipVerdict } from '../membership/context'
import { notBuilt } from '../not-built'
import type { Arrival } from './outcomes'

export const handleIncomingMessage: (
  context: ChatContext,
  message: MessageView,
  arrival?: Arrival,
) => Promise<'applied' | 'waiting' | 'rejected'> = notBuilt

export const afterLiveMembership: (
  context: ChatContext,
  chatId: string,
  eventId: string,
  verdict: MembershipVerdict,
) => void = notBuilt

/** Whether the message is here already, as an own one is that comes back. */
export const reconcileKnownMessage: (
  context: ChatContext,
  message: MessageView,
) => Promise<boolean> = notBuilt

export const insertMaterializedToCache: (context: ChatContext, row: MessageView) => void = notBuilt

export const hasJoinMessage: (
  context: ChatContext,
  chatId: string,
  did: string,
) => Promise<boolean> = notBuilt
