import type { EventContent } from '../../protocol/envelope'
import type { ProtocolEvent, TransportEnvelope } from '../../protocol/types'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'
import type { Arrival, RouteOutcome } from './outcomes'

/** Judges an opened envelope, and logs and applies it or says what stopped it. */
export const verifyAndRouteEnvelope: (
  context: ChatContext,
  transport: TransportEnvelope,
  metadata: ProtocolEvent,
  content: EventContent | null,
  arrival: Arrival,
  needsDecryption?: boolean,
) => Promise<RouteOutcome> = notBuilt

export const routeUnlogged: (
  context: ChatContext,
  transport: TransportEnvelope,
  metadata: ProtocolEvent,
  content: EventContent | null,
  arrival: Arrival,
) => Promise<void> = notBuilt

export const violatesStrictBinding: (
  context: ChatContext,
  chatId: string,
  metadata: ProtocolEvent,
) => Promise<boolean> = notBuilt

export const verifyGenesis: (
  context: ChatContext,
  metadata: ProtocolEvent,
  chatId: string,
) => Promise<boolean> = notBuilt
