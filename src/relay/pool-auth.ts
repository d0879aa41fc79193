import type { ServerFrames } from './frames'
import type { RelayConnection, RouterState } from './state'

/** What pool proofs ask of their siblings. */
export interface AuthCalls {
  getPoolIdForChat(chatId: string): string | undefined
  /** The pool was accepted: its chats are subscribed there. */
  subscribePool(connection: RelayConnection, poolId: string): void
  subscribeChat(connection: RelayConnection, chatId: string): void
  /** A refusal is an answer too: nobody waits for this subscription any more. */
  takeRefused(connection: RelayConnection, chatId: string): void
  rejectWaiters(poolId: string, reason: string): void
}

export class PoolAuth {
  constructor(
    private readonly state: RouterState,
    private readonly calls: AuthCalls,
  ) {}

  authenticatePools(_serverId: string, _poolIds: string[]): Promise<string[]> {
    throw new Error('not built yet')
  }
  takeChallenge(_connection: RelayConnection, _frame: ServerFrames['pool_challenge']): void {
    throw new Error('not built yet')
  }
  takeResults(_connection: RelayConnection, _frame: ServerFrames['pool_authorized']): void {
    throw new Error('not built yet')
  }
  takeRefusal(_connection: RelayConnection, _error: ServerFrames['error']): void {
    throw new Error('not built yet')
  }
  isRejected(_connection: RelayConnection, _chatId: string): boolean {
    throw new Error('not built yet')
  }
  clearRefusal(_connection: RelayConnection, _chatId: string): void {
    throw new Error('not built yet')
  }
  forget(_connection: RelayConnection): void {
    throw new Error('not built yet')
  }
  rejectedSubscriptions(): { chatId: string; poolId: string; reason: string }[] {
    throw new Error('not built yet')
  }
  forgetAllRefusals(): void {
    throw new Error('not built yet')
  }
}
