import type { TransportEnvelope } from '../../protocol/types'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'
import type { DecodedEnvelope } from './lanes'
import type { Arrival } from './outcomes'

/** Opens an envelope. Nothing for one that is dropped, handed on or held. */
export const decodeTransport: (
  context: ChatContext,
  transport: TransportEnvelope,
  arrival: Arrival,
) => Promise<DecodedEnvelope | undefined> = notBuilt
