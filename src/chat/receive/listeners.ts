import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'
import type { DecodedEnvelope } from './lanes'

/** Hands an opened envelope to its lane. */
export const routeDecoded: (context: ChatContext, decoded: DecodedEnvelope) => Promise<unknown> =
  notBuilt

/** Takes in what the relays deliver and acknowledge. The answer stops that. */
export const setupEventHandlers: (context: ChatContext) => () => void = notBuilt

/** Follows connections, pools and peers. The answer stops that. */
export const setupConnectionHandler: (context: ChatContext) => () => void = notBuilt

export interface ReceiveLanes {
  blob: number
  bytes: number
  decodeWaiting: number
  decoding: number
  peakDecoding: number
  /** The busiest chats, at most ten. */
  lanes: { chat: string; queued: number }[]
}

export const receiveQueueDepth: (context: ChatContext) => number = notBuilt
export const receiveQueueLanes: (context: ChatContext) => ReceiveLanes = notBuilt
