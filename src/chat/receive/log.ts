import type { ProtocolEvent, TransportEnvelope } from '../../protocol/types'
import type { RawEventRow } from '../../storage/schema'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

export interface LogOptions {
  wallClockTime?: Date | undefined
  targetMessageId?: string | undefined
}

/** Logs a received event. "terminal": it was applied before. */
export const logLiveEvent: (
  context: ChatContext,
  transport: TransportEnvelope,
  metadata: ProtocolEvent,
  options?: LogOptions,
) => Promise<'new' | 'pending' | 'terminal'> = notBuilt

/** Logs a received event that waits there until it can be applied. */
export const logUnappliedEnvelope: (
  context: ChatContext,
  transport: TransportEnvelope,
  metadata: ProtocolEvent,
) => Promise<void> = notBuilt

export const logOwnRawEvent: (context: ChatContext, row: RawEventRow) => Promise<void> = notBuilt

export const markApplied: (context: ChatContext, eventId: string) => Promise<void> = notBuilt
