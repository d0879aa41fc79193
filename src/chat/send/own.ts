import type { MessageView, ProtocolEvent, TransportEnvelope } from '../../protocol/types'
import type { ChatContext, OwnLogged, OwnStep } from '../context'
import type { MembershipVerdict } from '../membership/context'
import { notBuilt } from '../not-built'

/** Builds, logs, applies and queues an own event that is given as a message. */
export const publishOwnEvent: (
  context: ChatContext,
  message: MessageView,
  apply?: OwnStep,
) => Promise<MembershipVerdict> = notBuilt

export const publishOwnEnvelope: (
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
  id: string,
  apply?: OwnStep,
) => Promise<{ timestamp: Date; verdict: MembershipVerdict }> = notBuilt

export const applyOwnLogged: (
  context: ChatContext,
  own: OwnLogged,
  apply?: OwnStep,
) => Promise<MembershipVerdict> = notBuilt

/** Hands an envelope to the relay, which acknowledges it later. */
export const queueEnvelope: (context: ChatContext, transport: TransportEnvelope) => void = notBuilt

/** Sends what carries a file's bytes or tells of a file. */
export const sendFileEnvelope: (
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
  apply?: OwnStep,
) => Promise<void> = notBuilt

export const sendReactionEnvelope: (
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
) => Promise<void> = notBuilt

export const sendReadReceiptEnvelope: (
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
) => Promise<void> = notBuilt
