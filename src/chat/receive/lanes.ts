import type { EventContent } from '../../protocol/envelope'
import type { ProtocolEvent, TransportEnvelope } from '../../protocol/types'
import { notBuilt } from '../not-built'
import type { Arrival } from './outcomes'

export interface DecodedEnvelope {
  transport: TransportEnvelope
  metadata: ProtocolEvent
  content: EventContent | null
  arrival: Arrival
  needsDecryption: boolean
}

export interface IntakeDependencies {
  decode(transport: TransportEnvelope, arrival: Arrival): Promise<DecodedEnvelope | undefined>
  handleBytes(decoded: DecodedEnvelope): Promise<unknown>
  route(decoded: DecodedEnvelope): Promise<unknown>
}

export type ReceiveLane = 'bytes' | 'blob' | 'sync' | 'default'

export const receiveLaneOf: (code: string) => ReceiveLane = notBuilt

/** The one door for envelopes. */
export class ReceiveIntake {
  readonly decoding: number = 0
  readonly peakDecoding: number = 0
  readonly decodeWaiting: number = 0
  readonly bytesPending: number = 0

  constructor(protected readonly dependencies: IntakeDependencies) {}

  admit: (transport: TransportEnvelope, arrival: Arrival) => Promise<void> = notBuilt
}

/** A lane that handles one envelope after the other. */
export class EnvelopeDispatcher {
  readonly pending: number = 0

  constructor(
    readonly name: 'blob' | 'sync',
    protected readonly handler: (item: DecodedEnvelope) => Promise<unknown>,
  ) {}

  push: (item: DecodedEnvelope) => void = notBuilt
  pendingByChat: () => Map<string, number> = notBuilt
}
