import type { EventContent } from '../../protocol/envelope'
import type { ProtocolEvent, TransportEnvelope } from '../../protocol/types'
import type { ChatContext } from '../context'
import type { MembershipVerdict } from '../membership/context'
import { notBuilt } from '../not-built'

/** Logs and applies one event, under the chat's lock. */
export const applyLiveLogged: (
  context: ChatContext,
  transport: TransportEnvelope,
  metadata: ProtocolEvent,
  content: EventContent | null,
) => Promise<void> = notBuilt

export const applyChatMetadata: (
  context: ChatContext,
  transport: TransportEnvelope,
  metadata: ProtocolEvent,
  content: EventContent | null,
) => Promise<MembershipVerdict> = notBuilt

export const showChatMetaRow: (
  context: ChatContext,
  transport: TransportEnvelope,
  metadata: ProtocolEvent,
  content: EventContent | null,
) => Promise<void> = notBuilt
