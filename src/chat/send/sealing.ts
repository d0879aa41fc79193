import type { EnvelopeBinding, PackedEvent } from '../../protocol/envelope'
import type { ProtocolEvent, TransportEnvelope } from '../../protocol/types'
import type { ChatContext, OwnLogged } from '../context'
import { notBuilt } from '../not-built'

/** Seals an own event for its chat. `ts` is microseconds. */
export const sealOwnTransport: (
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
  id: string,
  ts: number,
) => Promise<TransportEnvelope> = notBuilt

/** Seals an own event and logs it unapplied. */
export const buildOwnEnvelope: (
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
  id: string,
) => Promise<OwnLogged> = notBuilt

/** Packs and signs an event for a chat without encryption. */
export const sealOpen: (
  context: ChatContext,
  event: ProtocolEvent,
  binding: EnvelopeBinding,
  avatarId?: string,
) => Promise<PackedEvent> = notBuilt

export interface EphemeralOptions {
  /** DIDs; all members unless given. */
  recipients?: readonly string[]
}

/** Sends a signal that is never kept; nothing happens while it cannot be sent. */
export const sendEphemeralEnvelope: (
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
  options?: EphemeralOptions,
) => Promise<void> = notBuilt
