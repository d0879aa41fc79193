import type { TransportEnvelope } from '../protocol/types'
import type { ServerFrames } from './frames'
import type { RelayConnection, RouterState } from './state'

export type KnockPrice = ServerFrames['knock_terms']

export type KnockVerdict =
  | { outcome: 'accepted' }
  | { outcome: 'refused'; code: string }
  | { outcome: 'unknown' }

/** What questions ask of their siblings. */
export interface QuestionCalls {
  getConnectionForChat(chatId: string): RelayConnection | undefined
  sendTransportEnvelope(envelope: TransportEnvelope): void
}

/** Questions that a relay answers: the price and verdict of a knock, servers for calls. */
export class RelayQuestions {
  constructor(
    private readonly state: RouterState,
    private readonly calls: QuestionCalls,
  ) {}

  askKnockPrice(_chatId: string, _withinMs = 10_000): Promise<KnockPrice> {
    throw new Error('not built yet')
  }
  sendKnockAwaitingVerdict(
    _envelope: TransportEnvelope,
    _withinMs = 10_000,
  ): Promise<KnockVerdict> {
    throw new Error('not built yet')
  }
  requestIceServers(_chatId: string, _withinMs = 5000): Promise<ServerFrames['ice_servers']> {
    throw new Error('not built yet')
  }

  takeKnockPrice(_price: KnockPrice): void {
    throw new Error('not built yet')
  }
  takeIceServers(_connection: RelayConnection, _answer: ServerFrames['ice_servers']): void {
    throw new Error('not built yet')
  }
  /** An "error" frame with one of the knock codes. */
  takeKnockRefusal(_error: ServerFrames['error']): void {
    throw new Error('not built yet')
  }
}
