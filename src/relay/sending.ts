import type { TransportEnvelope } from '../protocol/types'
import type { AckPayload } from './frames'
import type { RelayConnection, RouterState } from './state'

/** What sending asks of its siblings. */
export interface SendingCalls {
  getPoolIdForChat(chatId: string): string | undefined
  getConnectionForChat(chatId: string): RelayConnection | undefined
  /** Closes a socket that no longer answers, and reconnects. */
  dropLostSocket(connection: RelayConnection): void
}

/** Takes envelopes to their pools and follows them until they are acknowledged. */
export class EnvelopeSender {
  constructor(
    private readonly state: RouterState,
    private readonly calls: SendingCalls,
  ) {}

  sendTransportEnvelopeTracked(_envelope: TransportEnvelope): Promise<void> {
    throw new Error('not built yet')
  }
  sendTransportEnvelope(_envelope: TransportEnvelope): void {
    throw new Error('not built yet')
  }
  sendTransportEnvelopeEphemeral(_envelope: TransportEnvelope): boolean {
    throw new Error('not built yet')
  }
  bufferedAmountForChat(_chatId: string): number | null {
    throw new Error('not built yet')
  }
  whenChatRoutable(_chatId: string, _signal?: AbortSignal): Promise<void> {
    throw new Error('not built yet')
  }

  /** Sends what waits for the pool, once it is ready and has a connection. */
  flush(_poolId: string): void {
    throw new Error('not built yet')
  }
  /** When (µs) an envelope was last sent; nothing when it is not tracked. */
  sentAt(_envelopeId: string): number | undefined {
    throw new Error('not built yet')
  }
  /** Counts the envelope as acknowledged, and tells the listeners. */
  takeAck(_connection: RelayConnection, _ack: AckPayload): void {
    throw new Error('not built yet')
  }
  /** What was in flight on a lost connection waits for its pool again. */
  requeue(_connection: RelayConnection): void {
    throw new Error('not built yet')
  }
  /** Tells those who wait for a pool that no relay takes it; what they sent stays queued. */
  rejectWaiters(_poolId: string, _reason: string): void {
    throw new Error('not built yet')
  }
  moveEnvelopes(_oldPoolId: string, _newPoolId: string): void {
    throw new Error('not built yet')
  }
}
