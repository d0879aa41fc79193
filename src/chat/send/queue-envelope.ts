import { errorMessageOf } from '@/base/errors'
import type { TransportEnvelope } from '@/protocol/types'
import type { ChatContext } from '../chat-context'

/** Queues an envelope for the relay without waiting for the acknowledgement. */
export function queueEnvelope({ wsAdapter }: ChatContext, transport: TransportEnvelope): void {
  wsAdapter.sendTransportEnvelope(transport).catch((error: unknown) => {
    console.warn(`[ChatService] Envelope ${transport.id} not confirmed yet:`, errorMessageOf(error))
  })
}
