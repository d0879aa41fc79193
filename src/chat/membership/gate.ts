import type { MessageView, ProtocolEvent } from '../../protocol/types'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'
import type { MembershipVerdict } from './context'

export type JoinVerdict =
  | { result: 'accept'; inviterDid?: string }
  | { result: 'reject'; reason: string }
  /** Without a reason, the inviter is not known yet. */
  | { result: 'pending'; reason?: string; inviterDid?: string }

/** What every incoming join has to pass. `ts` is microseconds. */
export const validateJoinEvent: (
  context: ChatContext,
  chatId: string,
  join: ProtocolEvent,
  ts: number,
) => Promise<JoinVerdict> = notBuilt

/** Applies an own membership event, and what follows from it once the lock is free. */
export const applyOwnMembershipEvent: (
  context: ChatContext,
  message: MessageView,
) => Promise<MembershipVerdict> = notBuilt

export interface LegacyJoinAudit {
  events: number
  chats: number
  inspected: number
  complete: boolean
}

export const auditLegacyJoins: (context: ChatContext) => Promise<LegacyJoinAudit> = notBuilt
